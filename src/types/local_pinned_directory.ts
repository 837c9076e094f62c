/** What a directory must still be when it is pinned; Windows has no mode, and sometimes no device (0). */
export interface LocalDirectoryIdentity {
  dev: bigint;
  ino: bigint;
  mode: bigint;
}

/** One entry of a pinned directory, or an open file. */
export interface LocalSearchNodeInfo extends LocalDirectoryIdentity {
  size: bigint;
  mtimeNs: bigint;
  ctimeNs: bigint;
  mtimeMs: bigint;
  isFile(): boolean;
  isDirectory(): boolean;
  isSymbolicLink(): boolean;
}

export interface LocalSearchDirectoryStream {
  /** The next entry, or null at the end. */
  read(): Promise<{ name: string } | null>;
  close(): Promise<void>;
}

export interface LocalSearchFileHandle {
  stat(): Promise<LocalSearchNodeInfo>;
  read(buffer: Uint8Array, offset: number, length: number, position: number): Promise<{ bytesRead: number }>;
  close(): Promise<void>;
}

/** A pinned directory, by the bare names in it: it stays the same one, whatever stands at its path. */
export interface LocalSearchDirectoryAccess {
  opendir(): Promise<LocalSearchDirectoryStream>;
  /** Of the entry itself, when it is a link. */
  lstat(name: string): Promise<LocalSearchNodeInfo>;
  /** For reading; no link. */
  open(name: string): Promise<LocalSearchFileHandle>;
  /** On Windows: nobody can write to the file until the directory is let go. */
  guardReadOnlyFile?(
    name: string,
    identity: Pick<LocalDirectoryIdentity, 'dev' | 'ino'>,
    expectedSha256: string,
  ): Promise<void>;
}
