import { mkdirSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** Says at once, and in words, what would otherwise surface as some file's error. */
export function makeDataFolder(folder: string, firstFile: string): void {
  if (!folder) throw new Error('请用 --data-dir=文件夹 指明数据文件夹。');
  try {
    makeFolder(folder);
    // Rights alone don't tell: root has them all, also where nobody can write.
    writeFileSync(firstFile, '', { flag: 'a' });
  } catch {
    throw new Error(`数据文件夹无法写入：${folder}`);
  }
}

/** Level by level: below /proc, where nothing can be made, Node's own way with parents never ends. */
function makeFolder(folder: string): void {
  if (statSync(folder, { throwIfNoEntry: false })) return;
  makeFolder(dirname(folder));
  mkdirSync(folder, { mode: 0o700 });
}
