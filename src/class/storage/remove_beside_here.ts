import { lstat, readdir, rm } from 'node:fs/promises';
import paths from 'node:path';
import { systemPath, textOfPath } from '../../common/byte_names';
import { findWithItsFolder } from './with_its_folder';

const AT_ONCE = 16;

/**
 * Removes a file or folder that was to lie on this machine for a time only, also where the folder around it
 * has another name by now.
 */
export async function removeBesideHere(path: string): Promise<void> {
  const exists = (each: string) =>
    lstat(systemPath(each)).then(
      () => true,
      () => false,
    );
  const foldersIn = async (folder: string) => {
    const entries = await readdir(systemPath(folder), { withFileTypes: true, encoding: 'buffer' });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => textOfPath(name));
  };
  const found = await findWithItsFolder(path, { exists, foldersIn, atOnce: AT_ONCE, paths });
  if (found !== undefined) await rm(systemPath(found), { recursive: true, force: true });
}
