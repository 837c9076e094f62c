import type { Ref } from 'vue';
import type { RemoteAttributes, RemoteUser } from '../../../types/remote_file';
import type { ServiceResult } from '../../../types/service_result';
import type { OpenPart } from '../../open_parts';
import type { FileColumn, FileRow } from '../file_rows';
import type { FilePair, RemotePane } from '../pair/file_pair';
import type { Question } from '../use_conflict_question';
import type { RemoteWork } from './use_remote_work';

/** A file that something is to be done with. */
export interface RemoteFile {
  path: string;
  kind: FileRow['kind'];
}

/**
 * What a `RemoteFileBrowser` draws and calls: one for each protocol that leads to files. Whatever a protocol can't do
 * is missing here, and then also in the pane.
 */
export interface BrowsedServer {
  /** The pane's settings and the drafts of its texts are stored under this name. */
  protocol: 'sftp' | 'ftp';
  /** The name that the person gave to the server. */
  name(): string;
  /** The pane's entry in `open_parts.ts`, by which it is closed. */
  part: Omit<OpenPart, 'hasUnsaved' | 'prepareClose' | 'finishClose'>;
  session: RemoteSession;
  calls: Readonly<Ref<RemoteCalls>>;
  folder: RemoteFolder;
  columns: Readonly<Ref<FileColumn[]>>;
  work: RemoteWork;
  /** Moves files, and tells the person how it went. */
  move(paths: string[], directory: string): Promise<unknown>;
  clipboard: RemoteClipboard;
  transfers: RemoteTransfers;
  /** The pane with this machine's files, where one stands beside this one. */
  beside?: { pair: FilePair } & Pick<RemotePane, 'upload' | 'download'>;
}

/** A pane's way to its server, one connection after the other. */
interface RemoteSession {
  /** The session's id; empty while there is no connection. */
  id: Readonly<Ref<string>>;
  isConnecting: Readonly<Ref<boolean>>;
  /** Whether files can be worked on. */
  isUsable: Readonly<Ref<boolean>>;
  /**
   * Why there is no connection, and the text of the button that brings it back. Missing while there is one.
   */
  loss: Readonly<Ref<{ reason: string; retry: string } | undefined>>;
  /** Whether there is a connection through which nothing gets at the moment. */
  isSilent?: Readonly<Ref<boolean>>;
  reconnect(): unknown;
}

/** The calls of one session. They stay with it even when another session has taken its place. */
export type RemoteCalls = FileCalls & (WithOwners | WithModes);

interface FileCalls {
  /** The path of the login's home directory. */
  home(): Promise<ServiceResult<string>>;
  list(directory: string): Promise<ServiceResult<FileRow[]>>;
  /** Fails unless the path leads to a directory. */
  requireFolder(path: string): Promise<ServiceResult<unknown>>;
  /** Fails when the name is taken, as does `rename`. */
  create(path: string, kind: 'directory' | 'file'): Promise<ServiceResult<unknown>>;
  rename(path: string, newPath: string): Promise<ServiceResult<unknown>>;
  remove(file: RemoteFile, workId: string): Promise<ServiceResult<unknown>>;
  /** Gives the picture's address, or undefined when it can't be had, which the person has been told. */
  readPicture(path: string): Promise<string | undefined>;
}

/** For servers that tell all about a file, and have accounts that own files. */
interface WithOwners {
  owners: RemoteOwners;
}

interface WithModes {
  owners?: undefined;
  changeMode(path: string, mode: string): Promise<ServiceResult<unknown>>;
}

export interface RemoteOwners {
  attributes(path: string): Promise<ServiceResult<RemoteAttributes>>;
  users(): Promise<ServiceResult<RemoteUser[]>>;
  /** Changes a file's rights and owners. What is null stays as it is. */
  change(
    path: string,
    rights: { mode: string | null; uid: number | null; gid: number | null; isDeep: boolean },
  ): Promise<ServiceResult<unknown>>;
}

/** The directory that a pane shows. */
export interface RemoteFolder {
  /**
   * The text in the path bar: where the person is going, and then where they are. Empty before the first
   * directory.
   */
  path: Readonly<Ref<string>>;
  /** The files that are shown, and the directory that they are in. */
  listed: Readonly<Ref<{ path: string; rows: FileRow[] }>>;
  isLoading: Readonly<Ref<boolean>>;
  /**
   * Whether another directory is on its way, so that the shown files aren't the ones that the person means.
   */
  isLeaving: Readonly<Ref<boolean>>;
  /** Rises when the person wanted to go to a directory that can't be read. */
  refusals: Readonly<Ref<number>>;
  /** Goes to a path as people type it. */
  goTo(path: string): Promise<void>;
  refresh(): Promise<void>;
  /** Stops reading the files again, which leaves them as they are. True if they were being read. */
  stopRefresh(): boolean;
  /** Shows a file's new name in its old place. */
  rename(key: string, name: string): void;
  canGoBack: Readonly<Ref<boolean>>;
  canGoForward: Readonly<Ref<boolean>>;
  /** Goes back with -1, and forward again with 1. */
  goBy(by: -1 | 1): Promise<void>;
}

export interface RemoteClipboard {
  cut(paths: string[]): unknown;
  copy?(paths: string[]): unknown;
  /** Whether something may be on the clipboard. */
  canPaste(): boolean;
  paste(): unknown;
}

interface RemoteTransfers {
  /** Whether the person is still choosing what to transfer. */
  isPreparing: Readonly<Ref<boolean>>;
  question: Readonly<Ref<Question | undefined>>;
  /** Whether a transfer is running and no other can begin. Missing where several can run side by side. */
  isRunning?(): boolean;
  /** How many files are being looked at before a transfer. */
  checking?: Readonly<Ref<number>>;
  /** Rises when something has arrived in the shown directory. */
  arrivals: Readonly<Ref<number>>;
  uploadChosen(kind: 'files' | 'folders'): unknown;
  uploadDropped(finding: Promise<string[]>, count: number): unknown;
  download(files: RemoteFile[]): unknown;
}
