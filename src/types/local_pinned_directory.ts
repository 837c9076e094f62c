/**
 * What must still be true of a directory when it is pinned. Windows has no mode, and in some cases no device
 * number (0).
 */
export interface LocalDirectoryIdentity {
  dev: bigint;
  ino: bigint;
  mode: bigint;
}

/** Facts about an entry of a pinned directory, or about an open file. */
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

/**
 * Access to a pinned directory by the names in it. It stays the same directory, even if another one takes its
 * path.
 */
export interface LocalSearchDirectoryAccess {
  opendir(): Promise<LocalSearchDirectoryStream>;
  /** Tells about the entry itself, even if it is a link. */
  lstat(name: string): Promise<LocalSearchNodeInfo>;
  /** Opens a file for reading, and refuses links. */
  open(name: string): Promise<LocalSearchFileHandle>;
  /** Exists only on Windows. Nobody can write to the file until the directory is released. */
  guardReadOnlyFile?(
    name: string,
    identity: Pick<LocalDirectoryIdentity, 'dev' | 'ino'>,
    expectedSha256: string,
  ): Promise<void>;
}
