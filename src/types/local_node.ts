/** What is known of a file or folder on this machine before it is changed. */
import type { LocalErrorCode } from './local_error_code';
import type { LocalFileKind } from './local_file';
import type { LocalFileNativeIdentity } from './local_file_identity';

export interface LocalFolder {
  /** The path with all links resolved. */
  realPath: string;
  /** Device and inode are decimal texts. */
  device: string;
  inode: string;
  /** Why no names can be created, changed or removed in this folder; null when they can. */
  refusal: LocalErrorCode | null;
}

/** The state of a file, folder or link when it was last read. */
export interface LocalNode {
  path: string;
  name: string;
  parent: LocalFolder;
  kind: LocalFileKind;
  /** The ordinary permission bits. */
  mode: number;
  /** Null on other systems than Windows, and for links. */
  flags: { readOnly: boolean; hidden: boolean } | null;
  /** False for devices, root folders and mount points, which can't be changed. */
  isChangeable: boolean;
  /**
   * The file is protected against changes, and a new name wouldn't alter that. For a link, only the link
   * itself counts, not its target.
   */
  isProtected: boolean;
  /** A text that differs for every state of the file. */
  version: string;
  /** The values that are compared again right before a change. */
  identity: LocalFileNativeIdentity;
}
