/** Messages between the page and the main process about the folders of this machine. */
import type { LocalErrorCode } from './local_error_code';
import type { LocalPlatform } from './local_profile';

export type LocalFileView = 'list' | 'compact' | 'grid';

export interface LocalFilePreferences {
  defaultView: LocalFileView;
  showHidden: boolean;
  showExtensions: boolean;
  rememberDirectoryView: boolean;
  /** Permanent deletion always asks, whatever is set here. */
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

/** What this device remembers about its folders and their views. */
export interface LocalFileStateSnapshot {
  preferences: LocalFilePreferences;
  /** The folder that was listed last; null on a new device. */
  currentPath: string | null;
  favorites: LocalFileFavorite[];
  /** The most recent directory comes first. */
  recentDirectories: LocalFileRecentDirectory[];
  directoryViews: LocalFileDirectoryView[];
}

/** Where files stand beside a terminal, and how much room they take. */
export interface LocalFileLayoutPreferences {
  position: 'left' | 'right' | 'bottom';
  sideWidth: number;
  bottomHeight: number;
}

export interface LocalFileListRequest {
  path: string;
  /** A new UUID for each listing. */
  requestId: string;
  /** Only names that contain this text are listed, in any letter case; empty lists all. */
  filter: string;
  /** The cursor of the previous answer, to get the entries after it. */
  cursor?: string;
}

export type LocalFileKind = 'directory' | 'file' | 'symlink' | 'other';

export interface LocalFileEntry {
  path: string;
  name: string;
  kind: LocalFileKind;
  /** The kind of a link's target; null for a broken link and for everything that is no link. */
  targetKind: 'directory' | 'file' | 'other' | null;
  /** The path that a link holds; null for everything that is no link. */
  linkTarget: string | null;
  size: number | null;
  /** Milliseconds since 1970, with fractions. */
  modifiedAt: number | null;
  createdAt: number | null;
  accessedAt: number | null;
  /** Mode, user id and group id are null on Windows. */
  mode: number | null;
  uid: number | null;
  gid: number | null;
  hidden: boolean | null;
  /** Null on other systems than Windows. */
  system: boolean | null;
  readable: boolean | null;
  /** Why some of the fields are null. */
  errorCode: LocalErrorCode | null;
}

/** A problem in spite of which the answer could be given. */
export interface LocalFileWarning {
  /** Null when the warning is about the whole answer. */
  path: string | null;
  code: LocalErrorCode;
}

export interface LocalFileListBatch {
  requestId: string;
  path: string;
  /** Null for a root folder. */
  parentPath: string | null;
  /** The entries in the order of the file system, unsorted. */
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
  /** The home folder comes first. */
  roots: LocalFileRoot[];
  warnings: LocalFileWarning[];
}
