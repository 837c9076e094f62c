/** Checks that what was opened is what the program had looked at. Untested: this has never run. */
import type { LocalFileNativeIdentity } from '../../types/local_file_identity';
import { changed } from '../identity';
import type { NodeIdentity } from '../operations';
import { ATTRIBUTE } from './attribute_bits';
import type { HeldNode, NodeInformation } from './node';

const READ_ONLY_AND_HIDDEN = ATTRIBUTE.readOnly | ATTRIBUTE.hidden;

/** Callers that couldn't learn the volume's number give "0" as the device. The held path stands in for it. */
export function isIdentity(info: NodeInformation, { device, inode }: NodeIdentity): boolean {
  return info.inode === inode && (device === '0' || info.device === device);
}

/** The node must lie on its folder's volume, also where the caller could not learn that one's number. */
export function requireNode(
  node: HeldNode,
  folder: NodeInformation,
  expected: LocalFileNativeIdentity,
): void {
  const { info } = node;
  const { windowsAttributes } = expected;
  const isSame =
    isIdentity(info, expected) &&
    info.device === folder.device &&
    info.modifiedNs === expected.modifiedNs &&
    node.changedNs === expected.changedNs &&
    info.size === expected.size &&
    (windowsAttributes === null || (info.attributes & READ_ONLY_AND_HIDDEN) === windowsAttributes);
  if (!isSame) throw changed();
}
