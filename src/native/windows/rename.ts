import { win32 } from 'node:path';
import type { RenameRequest } from '../operations';
import { HeldPath } from './held_path';
import { requireFolder, requireNode } from './identity';
import { ACCESS, close, open, renameNoReplace } from './system_calls';

/** Never run. */
export function rename({ path, target, expected }: RenameRequest): void {
  const parent = win32.dirname(path);
  const folder = new HeldPath(parent);
  try {
    requireFolder(folder.info, expected);
    const node = open(path, ACCESS.delete | ACCESS.readAttributes);
    try {
      requireNode(node, folder.info, expected);
      renameNoReplace(node, win32.join(parent, win32.basename(target)));
    } finally {
      close(node);
    }
  } finally {
    folder.close();
  }
}
