/** Never run: whether what was opened is what the program had looked at. */
import { LocalFileError } from '../../class/local/path';
import type { LocalFileNativeIdentity } from '../../types/local_file_identity';
import { ATTRIBUTE, type HeldNode, type NodeInformation } from './node';

const READ_ONLY_AND_HIDDEN = ATTRIBUTE.readOnly | ATTRIBUTE.hidden;

export function requireFolder(
  folder: NodeInformation,
  { parentDevice, parentInode }: Pick<LocalFileNativeIdentity, 'parentDevice' | 'parentInode'>,
): void {
  if (folder.inode !== parentInode || !isDevice(folder, parentDevice)) throw changed();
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
    info.inode === expected.inode &&
    isDevice(info, expected.device) &&
    info.device === folder.device &&
    info.modifiedNs === expected.modifiedNs &&
    node.changedNs === expected.changedNs &&
    info.size === expected.size &&
    (windowsAttributes === null || (info.attributes & READ_ONLY_AND_HIDDEN) === windowsAttributes);
  if (!isSame) throw changed();
}

function isDevice(info: NodeInformation, expected: string): boolean {
  return expected === '0' || info.device === expected;
}

export const changed = () => new LocalFileError('LOCAL_FILE_CHANGED');
