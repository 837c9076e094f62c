import { chmodSync, lstatSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isDiskFull } from '../../common/errors';
import { say } from '../../common/say';

/**
 * Creates the data folder. If it can't be used, this tells the person so at once; otherwise the error of some
 * file in it would come up later.
 */
export function makeDataFolder(folder: string, firstFile: string): void {
  if (!folder) throw new Error(say('DATA_FOLDER_UNNAMED'));
  try {
    makeFolder(folder);
    // A file is written as a test. Permissions alone aren't enough, since root has all of them, even where
    // nothing can be written.
    writeFileSync(firstFile, '', { flag: 'a', mode: 0o600 });
  } catch (error) {
    if (isDiskFull(error)) throw error;
    throw new Error(say('DATA_FOLDER_CLOSED', { folder }));
  }
  closeToOthers(folder);
}

/**
 * The permission bit of folders like /tmp, in which everybody can create files but nobody can delete those of
 * others.
 */
const EVERYBODYS = 0o1000;
const OWNERS = 0o700;
/** The folder with the databases. If the data folder is shared, other users could still reach it. */
const DATABASES = 'db';

/** Takes other users' permissions away, even if the folder existed before with wider ones. */
function closeToOthers(folder: string): void {
  if (process.platform === 'win32') return;
  if (!(statSync(folder).mode & EVERYBODYS)) narrow(folder);
  narrow(join(folder, DATABASES));
}

function narrow(folder: string): void {
  if (!lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()) return;
  try {
    for (const path of [folder, ...readdirSync(folder).map((name) => join(folder, name))]) {
      const entry = lstatSync(path);
      if (entry.isFile() || entry.isDirectory()) chmodSync(path, entry.mode & OWNERS);
    }
  } catch (error) {
    // Some file systems have no permissions, and the folder may hold files of other users.
    console.error(`数据文件夹的权限无法收紧：${folder}`, error);
  }
}

/**
 * Creates the folder with its parents, one level after the other. Node's option `recursive` never ends below
 * /proc, where nothing can be created.
 */
function makeFolder(folder: string): void {
  if (statSync(folder, { throwIfNoEntry: false })) return;
  makeFolder(dirname(folder));
  mkdirSync(folder, { mode: 0o700 });
}
