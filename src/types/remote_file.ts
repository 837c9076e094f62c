/** What the page is told about files on servers. Times as text are in this machine's local time. */

export interface RemoteEntry {
  filename: string;
  /** The entry's line in the server's own long listing. */
  longname: string;
  /** Times in seconds since 1970. */
  attrs: { size: number; uid: number; gid: number; mode: number; atime: number; mtime: number };
  atime: string;
  mtime: string;
  /** For a link this is the kind of its target. Everything that is no directory is a "file". */
  type: 'directory' | 'file';
  /** The path that a link holds; missing for everything that is no link. */
  link?: string;
  /** The mode as in a long listing, such as "drwxr-xr-x". */
  modeStr: string;
  user: string;
  group: string;
  /** The permissions as octal digits for owner, group and others, such as "755". */
  mode: string;
}

export interface RemoteAttributes {
  name: string;
  path: string;
  size: number;
  type: 'file' | 'directory' | 'symbolicLink' | 'socket' | 'fifo' | 'other';
  /** The permissions as octal digits, with the one for the special bits in front, such as "0755". */
  mode: string;
  atime: string;
  mtime: string;
  /** The user's name, or the number if it has no name. */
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

/** The result for one of several paths. */
export interface PathResult {
  path: string;
  ok: boolean;
  /** Empty when there was no error. */
  error: string;
}
