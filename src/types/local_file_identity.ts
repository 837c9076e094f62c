/**
 * What a change expects of the node that it acts on and of the folder around it. Numbers are decimal
 * texts, which keep 64 bits exact on every way.
 */
export interface LocalFileNativeIdentity {
  /** On Windows the volume's serial number, or "0" where it isn't known. */
  device: string;
  inode: string;
  modifiedNs: string;
  changedNs: string;
  /** The whole mode word, with the bits of the node's kind. */
  mode: string;
  size: string;
  parentDevice: string;
  parentInode: string;
  /** The folder's real path. */
  parentPath: string;
  /** On Windows 1 for read-only and 2 for hidden, where they were read. */
  windowsAttributes: number | null;
  /** A descriptor of this process that holds the folder. */
  parentDescriptor?: number;
}
