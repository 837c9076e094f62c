import { chmodSync, lstatSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isDiskFull } from '../../common/errors';
import { say } from '../../common/say';

/** Says at once, and in words, what would otherwise surface as some file's error. */
export function makeDataFolder(folder: string, firstFile: string): void {
  if (!folder) throw new Error(say('DATA_FOLDER_UNNAMED'));
  try {
    makeFolder(folder);
    // Rights alone don't tell: root has them all, also where nobody can write.
    writeFileSync(firstFile, '', { flag: 'a', mode: 0o600 });
  } catch (error) {
    if (isDiskFull(error)) throw error;
    throw new Error(say('DATA_FOLDER_CLOSED', { folder }));
  }
  closeToOthers(folder);
}

/** A folder like /tmp, in which nobody can delete what is another one's. */
const EVERYBODYS = 0o1000;
const OWNERS = 0o700;
/** Where the databases lie, which other users could still reach in such a folder. */
const DATABASES = 'db';

/** What the program keeps is the person's alone, also where the folder stood before with wider rights. */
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
    // Some file systems know no such rights, and a folder may hold what belongs to somebody else.
    console.error(`数据文件夹的权限无法收紧：${folder}`, error);
  }
}

/** Level by level: below /proc, where nothing can be made, Node's own way with parents never ends. */
function makeFolder(folder: string): void {
  if (statSync(folder, { throwIfNoEntry: false })) return;
  makeFolder(dirname(folder));
  mkdirSync(folder, { mode: 0o700 });
}
