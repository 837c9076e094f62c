/** What the page and the main process tell each other about the folders of this machine. */
import type { LocalErrorCode } from './local_error_code';
import type { LocalPlatform } from './local_profile';

export type LocalFileView = 'list' | 'compact' | 'grid';

export interface LocalFilePreferences {
  defaultView: LocalFileView;
  showHidden: boolean;
  showExtensions: boolean;
  rememberDirectoryView: boolean;
  /** Deleting for good always asks by itself. */
  defaultDeleteMode: 'trash' | 'ask';
  searchDepth: number;
  searchConcurrency: number;
  searchResultLimit: number;
}

export interface LocalFileFavorite {
  id: string;
  path: string;
  name: string;
}

export interface LocalFileRecentDirectory {
  path: string;
  /** Milliseconds since 1970. */
  visitedAt: number;
}

export interface LocalFileDirectoryView {
  path: string;
  view: LocalFileView;
}

/** What this device remembers of its folders. */
export interface LocalFileStateSnapshot {
  preferences: LocalFilePreferences;
  /** The folder that was listed last; null on a new device. */
  currentPath: string | null;
  favorites: LocalFileFavorite[];
  /** The newest first. */
  recentDirectories: LocalFileRecentDirectory[];
  directoryViews: LocalFileDirectoryView[];
}

/** Where the files stand beside a terminal. */
export interface LocalFileLayoutPreferences {
  position: 'left' | 'right' | 'bottom';
  sideWidth: number;
  bottomHeight: number;
}

export interface LocalFileListRequest {
  path: string;
  /** A new UUID for each listing. */
  requestId: string;
  /** Part of the names, in any letter case; empty for all. */
  filter: string;
  /** From the answer before, for the entries that follow. */
  cursor?: string;
}

export type LocalFileKind = 'directory' | 'file' | 'symlink' | 'other';

export interface LocalFileEntry {
  path: string;
  name: string;
  kind: LocalFileKind;
  /** Of a link that leads somewhere. */
  targetKind: 'directory' | 'file' | 'other' | null;
  /** Of a link, as it is stored. */
  linkTarget: string | null;
  size: number | null;
  /** Milliseconds since 1970, with fractions. */
  modifiedAt: number | null;
  createdAt: number | null;
  accessedAt: number | null;
  /** These three are null on Windows. */
  mode: number | null;
  uid: number | null;
  gid: number | null;
  hidden: boolean | null;
  /** Null where only Windows would know. */
  system: boolean | null;
  readable: boolean | null;
  /** Why something here is missing. */
  errorCode: LocalErrorCode | null;
}

/** Something that went wrong on the way and has not kept the answer. */
export interface LocalFileWarning {
  /** Null for the whole answer. */
  path: string | null;
  code: LocalErrorCode;
}

export interface LocalFileListBatch {
  requestId: string;
  path: string;
  /** Null at a root. */
  parentPath: string | null;
  /** As the file system gives them, in no order. */
  entries: LocalFileEntry[];
  warnings: LocalFileWarning[];
  done: boolean;
  cursor: string | null;
}

export interface LocalFileRoot {
  path: string;
  name: string;
  kind: 'home' | 'root' | 'mount' | 'drive' | 'unc';
}

export interface LocalFileLocations {
  platform: LocalPlatform;
  homePath: string;
  /** The home folder first. */
  roots: LocalFileRoot[];
  warnings: LocalFileWarning[];
}
