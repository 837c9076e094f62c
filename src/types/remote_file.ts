/** What the page is told of remote files. Times as text are this machine's local time. */

export interface RemoteEntry {
  filename: string;
  /** The server's own line of a long listing. */
  longname: string;
  /** Times in seconds since 1970. */
  attrs: { size: number; uid: number; gid: number; mode: number; atime: number; mtime: number };
  atime: string;
  mtime: string;
  /** A link counts as what it leads to; whatever is no directory is a "file". */
  type: 'directory' | 'file';
  /** What a link says of where it leads; missing for everything else. */
  link?: string;
  /** As in a long listing: "drwxr-xr-x". */
  modeStr: string;
  user: string;
  group: string;
  /** Octal, of owner, group and others: "755". */
  mode: string;
}

export interface RemoteAttributes {
  name: string;
  path: string;
  size: number;
  type: 'file' | 'directory' | 'symbolicLink' | 'socket' | 'fifo' | 'other';
  /** Octal, with the digit of the special bits in front: "0755". */
  mode: string;
  atime: string;
  mtime: string;
  /** The bare id where it has no name. */
  user: string;
  group: string;
  uid: number;
  gid: number;
}

export interface RemoteUser {
  user: string;
  uid: number;
  gid: number;
  gecos: string;
  home: string;
  shell: string;
}

/** How one of several paths fared. */
export interface PathResult {
  path: string;
  ok: boolean;
  /** Empty when all went well. */
  error: string;
}
