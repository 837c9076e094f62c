/** What is known of a file or folder of this machine before it is changed. */
import type { LocalErrorCode } from './local_error_code';
import type { LocalFileKind } from './local_file';
import type { LocalFileNativeIdentity } from './local_file_identity';

export interface LocalFolder {
  /** Without links. */
  realPath: string;
  /** Decimal texts. */
  device: string;
  inode: string;
  /** What keeps names in it from being made, changed and removed. */
  refusal: LocalErrorCode | null;
}

/** A file, folder or link as somebody has seen it. */
export interface LocalNode {
  path: string;
  name: string;
  parent: LocalFolder;
  kind: LocalFileKind;
  /** The ordinary permission bits. */
  mode: number;
  /** Only Windows has them, and not for links. */
  flags: { readOnly: boolean; hidden: boolean } | null;
  /** Neither a device, nor a root, nor the place where another disk is mounted. */
  isChangeable: boolean;
  /** Somebody has protected it, which no new name takes back. Of a link only the link itself would change. */
  isProtected: boolean;
  /** Tells every state of it from every other one. */
  version: string;
  /** What is compared at the last moment. */
  identity: LocalFileNativeIdentity;
}
