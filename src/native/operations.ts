/**
 * What the helper program can do. A new operation joins with a line here and one in the table of each
 * platform; the main process calls it by its name through `class/process/native_helper`.
 *
 * An operation fails with one of the program's coded errors, or with the system's own, whose code (such as
 * "EEXIST") the caller reads. It makes synchronous calls: it has its process for itself.
 */
import type { Locale } from '../rules/settings';
import type { FileBeside } from '../types/file_beside';
import type { LocalFileEntry, LocalFileWarning } from '../types/local_file';
import type { LocalFileNativeIdentity } from '../types/local_file_identity';
import type { LocalFileSearchParams, LocalFileSearchProgress } from '../types/local_file_search';
import type { LocalFolder, LocalNode } from '../types/local_node';
import type { LocalTextInstallReceipt, LocalTextReplaceRequest } from '../types/local_text_replacement';
import type { PackRequest, UnpackRequest } from './archives';
import type { CommandEnd, CommandNews, CommandRequest } from './command/messages';
import type { DigestRequest } from './digest';
import type { FoundNode } from './local_tree';
import type { PutRequest } from './put_in_place';
import type { LocalTransferAnswer, TransferEnd, TransferNews, TransferRequest } from './transfer/messages';
import type { Unfit, UnfitRequest } from './unfit';

export interface CreateRequest {
  folder: LocalFolder;
  name: string;
  kind: 'file' | 'directory';
}

export interface RenameRequest {
  /** Full path of the node. The folder on the way to it may be one that the program holds open. */
  path: string;
  /** Only the last name of this path counts: the node stays in its folder. */
  target: string;
  expected: LocalFileNativeIdentity;
}

export interface RemoveRequest {
  path: string;
  expected: LocalFileNativeIdentity;
}

export interface AttributesRequest extends RemoveRequest {
  /** On Windows always both flags; elsewhere all twelve permission bits. */
  attributes: { readOnly: boolean; hidden: boolean } | { mode: number };
}

export interface TrashRequest extends RemoveRequest {
  /** The folder that the caller may work in; it must lie on the way to the file. */
  root: WorkingRoot;
  /** SHA-256 of the content, in lower-case hexadecimal digits. */
  digest: string;
  /** The person's home folder, and the way to the trash from there. */
  home: string;
  trash: string;
  /** The name that the file gets in the trash. */
  name: string;
}

/** Tells a node from all others. The mode, when it is given, also says what kind of node it is. */
export interface NodeIdentity {
  device: string;
  inode: string;
  mode?: string;
}

/** The folder that somebody may work in. */
export interface WorkingRoot extends NodeIdentity {
  path: string;
}

export interface PinRequest extends NodeIdentity {
  /** The root itself, or a folder below it. */
  path: string;
  root: WorkingRoot;
}

export interface GuardRequest extends NodeIdentity {
  name: string;
  /** SHA-256 of the content, in lower-case hexadecimal digits. */
  digest: string;
}

/** Facts of a node, all as decimal texts. */
export interface NodeInfo {
  dev: string;
  ino: string;
  mode: string;
  size: string;
  mtimeNs: string;
  ctimeNs: string;
}

/**
 * One folder that a process holds from call to call, and the files that are open in it, which are named by
 * numbers.
 */
export interface PinningOperations {
  /** Holds a folder in place of the one before. Gives the number of its volume on Windows. */
  pinFolder(request: PinRequest): string | null;
  releaseFolder(): void;
  /** Gives some more names in the folder; an empty list at the end. */
  readNames(): string[];
  /** After this, `readNames` begins anew with the first names. */
  endNames(): void;
  infoOf(node: { name: string } | { file: number }): NodeInfo;
  openFile(request: { name: string; maxBytes: number }): number;
  /** Base64 of the bytes, which are fewer at the end of the file. */
  readFile(request: { file: number; length: number; position: number; maxBytes: number }): string;
  closeFile(file: number): void;
  /** On Windows: nobody can write to the file until the folder is let go. */
  guardFile(request: GuardRequest): void;
}

export interface ListingRequest {
  path: string;
  /** Only names that contain this text are listed, in any letter case. */
  filter: string;
  showHidden: boolean;
}

export interface ListingPart {
  entries: LocalFileEntry[];
  warnings: LocalFileWarning[];
  /** True when nothing more is to come. */
  done: boolean;
}

/** One folder that a process lists, part by part, and what can be asked about a single node. */
export interface ListingOperations {
  /** Begins a listing in place of the one before, and gives its first part. */
  openListing(request: ListingRequest): Promise<ListingPart>;
  readListing(): Promise<ListingPart>;
  /** False when a call still hangs, so that the process is of no more use. */
  closeListing(): boolean;
  describeNode(path: string): Promise<LocalFileEntry>;
  /** Fails unless the path leads to a folder that can be read. */
  checkFolder(path: string): void;
  /** Describes a folder in which something is to change. */
  lookAtFolder(path: string): LocalFolder;
  /** Describes the file or folder that is to change. */
  lookAtNode(path: string): LocalNode;
}

export interface SearchRequest
  extends Pick<
    LocalFileSearchParams,
    'path' | 'query' | 'mode' | 'caseSensitive' | 'maxDepth' | 'resultLimit' | 'includeHidden'
  > {
  /** The id of each result begins with this. */
  taskId: string;
  /** A name must fit one of these patterns. */
  patterns: string[];
  /** The person's language, from which the encoding of older texts is guessed. */
  language: Locale;
}

/** These operations only read. If the helper is stopped during one, nothing needs repair. */
export interface ReadingOperations extends PinningOperations, ListingOperations {
  /** Tells results on its way, and at the end gives those that it hasn't told yet. */
  search(
    request: SearchRequest,
    progress: Progress<LocalFileSearchProgress>,
  ): Promise<LocalFileSearchProgress>;
  /** The roots of all drives. */
  windowsDrives(): string[];
  /**
   * Lists all that a folder holds, itself first. Tells it in portions, and gives the last one as the answer.
   */
  listTree(root: string, progress: Progress<FoundNode[]>): Promise<FoundNode[]>;
  digestOfStart(request: DigestRequest, progress: Progress<null>): Promise<string>;
  /** Whether there is something at a path, even a link to nowhere. */
  hasPath(path: string): boolean;
}

/**
 * These operations change files. If the helper is stopped during one, nobody can tell whether the change was
 * made.
 */
export interface ChangingOperations {
  /** Creates an empty file or folder, under a name that nothing has yet. */
  create(request: CreateRequest): void;
  /** Gives exactly the expected node a new name that nothing has yet. */
  rename(request: RenameRequest): void;
  /** Changes the attributes of a node that is no link. */
  setAttributes(request: AttributesRequest): void;
  /**
   * Deletes a node for good, with everything below it, or nothing of it. Links are removed themselves. A
   * cancel is heard until the first node has gone.
   */
  remove(request: RemoveRequest, progress: Progress<null>): Promise<void>;
  /** Moves exactly the expected file into the trash, which must be on its own disk. */
  trashFile(request: TrashRequest): void;
  /**
   * Copies or moves files and folders into a folder. A cancel is heard where nothing is half done, and during
   * the copy of a file, which is then deleted.
   */
  transfer(
    request: TransferRequest,
    progress: Progress<TransferNews, LocalTransferAnswer | null>,
  ): Promise<TransferEnd>;
  /** Puts a finished file in a text file's place, or under a name that nothing has yet. */
  replaceText(
    request: LocalTextReplaceRequest,
    progress: Progress<FileBeside[]>,
  ): Promise<LocalTextInstallReceipt | null>;
  /** Finds what a folder's disk can't hold of a tree of files. */
  findUnfit(request: UnfitRequest): [inTree: string, reason: Unfit][];
  /** Packs files into an archive. Gives those that were rewritten meanwhile. */
  packFiles(request: PackRequest): Promise<string[]>;
  /** Unpacks an archive and removes it. */
  unpackFiles(request: UnpackRequest): Promise<void>;
  /** The one way to replace files of this machine by what has arrived beside them, see `native/put_in_place`. */
  putInPlace(request: PutRequest, progress: Progress<FileBeside[]>): Promise<void>;
  /** Deletes what was left beside somebody's files, with all that is in it. */
  removeBeside(path: string): void;
  /** Finishes writing new content into a file. False when the content has to stay beside the file. */
  finishContent(
    content: Extract<FileBeside, { kind: 'content' }>,
    progress: Progress<null>,
  ): Promise<boolean>;
  /**
   * Runs a command, and answers when nothing is left of it. A cancel ends the command, and so does the end of
   * the program.
   */
  runCommand(request: CommandRequest, progress: Progress<CommandNews>): Promise<CommandEnd>;
}

export type NativeOperations = ReadingOperations & ChangingOperations;
export type OperationName = keyof NativeOperations;

/** The connection of a long operation to the program. */
export interface Progress<News = never, Answer = void> {
  /**
   * Tells the program some news. Settles when the program has done with it what it wants, with its answer, or
   * with none when it has gone. A cancel is heard meanwhile.
   */
  tell(news: News): Promise<Answer | undefined>;
  /** Whether it is time for news: often enough for a person and for the limit on silence. */
  readonly isDue: boolean;
  /** Fires when the program would like the operation to stop, or has gone. */
  readonly canceled: AbortSignal;
}
