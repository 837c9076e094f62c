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
  /** Its settings and the drafts of its texts are kept under this name. */
  protocol: 'sftp' | 'ftp';
  /** As the person calls it. */
  name(): string;
  /** How the pane is known to whoever closes it. */
  part: Omit<OpenPart, 'hasUnsaved' | 'prepareClose' | 'finishClose'>;
  session: RemoteSession;
  calls: Readonly<Ref<RemoteCalls>>;
  folder: RemoteFolder;
  columns: Readonly<Ref<FileColumn[]>>;
  work: RemoteWork;
  /** Tells the person how it went. */
  move(paths: string[], directory: string): Promise<unknown>;
  clipboard: RemoteClipboard;
  transfers: RemoteTransfers;
  /** The files of this machine, where they stand beside these. */
  beside?: { pair: FilePair } & Pick<RemotePane, 'upload' | 'download'>;
}

/** A pane's way to its server, one connection after the other. */
interface RemoteSession {
  /** Empty while none stands. */
  id: Readonly<Ref<string>>;
  isConnecting: Readonly<Ref<boolean>>;
  /** Files can be worked on. */
  isUsable: Readonly<Ref<boolean>>;
  /** What the pane says without a connection, and on the button that brings it back; missing while there is one. */
  loss: Readonly<Ref<{ reason: string; retry: string } | undefined>>;
  /** The connection stands, but its line carries nothing. */
  isSilent?: Readonly<Ref<boolean>>;
  reconnect(): unknown;
}

/** What is asked of one session, also when another one has taken its place meanwhile. */
export type RemoteCalls = FileCalls & (WithOwners | WithModes);

interface FileCalls {
  /** The login's own directory. */
  home(): Promise<ServiceResult<string>>;
  list(directory: string): Promise<ServiceResult<FileRow[]>>;
  /** A name that is taken is refused, here and by `rename`. */
  create(path: string, kind: 'directory' | 'file'): Promise<ServiceResult<unknown>>;
  rename(path: string, newPath: string): Promise<ServiceResult<unknown>>;
  remove(file: RemoteFile, workId: string): Promise<ServiceResult<unknown>>;
  /** Gives its address; undefined when it can't be had, which the person has been told. */
  readPicture(path: string): Promise<string | undefined>;
}

/** The server tells all about a file, and has accounts to own it. */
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
  /** What is null was left alone. */
  change(
    path: string,
    rights: { mode: string | null; uid: number | null; gid: number | null; isDeep: boolean },
  ): Promise<ServiceResult<unknown>>;
}

/** The directory that a pane shows. */
export interface RemoteFolder {
  /** What the path bar says: where the person is going, and then where they are; empty before the first directory. */
  path: Readonly<Ref<string>>;
  /** The files that are shown, and the directory that they are in. */
  listed: Readonly<Ref<{ path: string; rows: FileRow[] }>>;
  isLoading: Readonly<Ref<boolean>>;
  /** On the way to another directory, so that the files that are shown aren't the ones that are meant. */
  isLeaving: Readonly<Ref<boolean>>;
  /** Rises when the person wanted to go somewhere that can't be read. */
  refusals: Readonly<Ref<number>>;
  /** A path as people type it. */
  goTo(path: string): Promise<void>;
  refresh(): Promise<void>;
  /** Leaves the files as they are. Tells whether they were being read again. */
  stopRefresh(): boolean;
  /** Shows a file's new name in its old place. */
  rename(key: string, name: string): void;
  canGoBack: Readonly<Ref<boolean>>;
  canGoForward: Readonly<Ref<boolean>>;
  /** Back by -1, and forward again by 1. */
  goBy(by: -1 | 1): Promise<void>;
}

export interface RemoteClipboard {
  cut(paths: string[]): unknown;
  copy?(paths: string[]): unknown;
  /** Something may lie there. */
  canPaste(): boolean;
  paste(): unknown;
}

interface RemoteTransfers {
  /** Something is being chosen. */
  isPreparing: Readonly<Ref<boolean>>;
  question: Readonly<Ref<Question | undefined>>;
  /** One is running, and no other can begin; missing where several can run side by side. */
  isRunning?(): boolean;
  /** How many files are being looked at. */
  checking?: Readonly<Ref<number>>;
  /** Rises when something has arrived in the directory that is shown. */
  arrivals: Readonly<Ref<number>>;
  uploadChosen(kind: 'files' | 'folders'): unknown;
  uploadDropped(finding: Promise<string[]>, count: number): unknown;
  download(files: RemoteFile[]): unknown;
}
