/**
 * The state in which a change expects to find a file and the folder around it. Numbers are decimal texts,
 * since 64 bits don't fit into a JavaScript number.
 */
export interface LocalFileNativeIdentity {
  /** On Windows this is the volume's serial number, or "0" if that isn't known. */
  device: string;
  inode: string;
  modifiedNs: string;
  changedNs: string;
  /** The whole mode, including the bits for the kind of file. */
  mode: string;
  size: string;
  parentDevice: string;
  parentInode: string;
  /** The real path of the folder that holds the file. */
  parentPath: string;
  /** On Windows a sum of 1 for read-only and 2 for hidden; null if the attributes weren't read. */
  windowsAttributes: number | null;
  /** A file descriptor of this process that keeps the folder open. */
  parentDescriptor?: number;
}
