import { localTime } from '../../common/local_time';

/** The bits of a mode that tell what something is, the same on every server. */
const KINDS = 0o170000;

/** What a server tells of a file, a directory or whatever else has a name. */
export interface RemoteFacts {
  mode: number;
  uid: number;
  gid: number;
  size: number;
  /** Both times are in seconds since 1970. */
  atime: number;
  mtime: number;
}

export class RemoteStats implements RemoteFacts {
  readonly mode: number;
  readonly uid: number;
  readonly gid: number;
  readonly size: number;
  readonly hasSize: boolean;
  readonly atime: number;
  readonly mtime: number;

  constructor({ mode, uid, gid, size, atime, mtime }: RemoteFacts) {
    this.mode = mode;
    this.uid = uid;
    this.gid = gid;
    // Some servers tell no size, or nonsense. As with the system's own files in `/proc`, only reading shows
    // how much there is.
    this.hasSize = Number.isSafeInteger(size);
    this.size = this.hasSize ? size : 0;
    this.atime = atime;
    this.mtime = mtime;
  }

  isFIFO(): boolean {
    return this.is(0o010000);
  }

  isDirectory(): boolean {
    return this.is(0o040000);
  }

  isFile(): boolean {
    return this.is(0o100000);
  }

  isSymbolicLink(): boolean {
    return this.is(0o120000);
  }

  isSocket(): boolean {
    return this.is(0o140000);
  }

  private is(kind: number): boolean {
    return (this.mode & KINDS) === kind;
  }
}

export interface RemoteFileEntry {
  filename: string;
  /** The entry's line as `ls -l` writes it. */
  longname: string;
  attrs: RemoteStats;
}

/** The text of a time that the server tells in seconds; empty where it sends none. */
export function timeText(seconds: number | undefined): string {
  return seconds === undefined ? '' : localTime(new Date(seconds * 1000));
}
