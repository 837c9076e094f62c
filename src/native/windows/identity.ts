/** Never run: whether what was opened is what the program had looked at. */
import { LocalFileError } from '../../class/local/path';
import type { LocalFileNativeIdentity } from '../../types/local_file_identity';
import { ATTRIBUTE, changedNs, type Handle, information, type NodeInformation } from './system_calls';

const READ_ONLY_AND_HIDDEN = ATTRIBUTE.readOnly | ATTRIBUTE.hidden;

export function requireFolder(
  folder: NodeInformation,
  { parentDevice, parentInode }: Pick<LocalFileNativeIdentity, 'parentDevice' | 'parentInode'>,
): void {
  if (folder.inode !== parentInode || !isDevice(folder, parentDevice)) throw changed();
}

export function requireNode(
  node: Handle,
  folder: NodeInformation,
  { device, inode, modifiedNs, changedNs: expectedChange, size, windowsAttributes }: LocalFileNativeIdentity,
): void {
  const info = information(node);
  const isSame =
    info.inode === inode &&
    isDevice(info, device) &&
    info.device === folder.device &&
    info.modifiedNs === modifiedNs &&
    changedNs(node) === expectedChange &&
    info.size === size &&
    (windowsAttributes === null || (info.attributes & READ_ONLY_AND_HIDDEN) === windowsAttributes);
  if (!isSame) throw changed();
}

/** A caller that could not learn the volume's number has "0"; the held path stands in for it. */
function isDevice(info: NodeInformation, expected: string): boolean {
  return expected === '0' || info.device === expected;
}

export const changed = () => new LocalFileError('LOCAL_FILE_CHANGED');
