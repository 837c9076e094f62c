import { readFileSync } from 'node:fs';
import { parse } from 'node:path';
import { isLocalFilePathWithin } from './path';

/** Where Linux says that other file systems begin. */
export const MOUNT_TABLE = '/proc/self/mountinfo';

/**
 * The folders at which file systems begin, in the table's order. Blanks and line ends in a path stand there
 * as octal numbers.
 */
export function* mountPointsIn(table: string): Generator<string> {
  for (const line of table.split('\n')) {
    const path = line.split(' ')[4];
    if (path) yield path.replace(/\\([0-7]{3})/g, (_, digits) => String.fromCharCode(parseInt(digits, 8)));
  }
}

/**
 * The folder at which the disk or share of a path begins, as far as no link leads elsewhere. No disk is asked
 * for that.
 */
export function volumeOf(path: string): string {
  if (process.platform !== 'linux') return parse(path).root;
  const around = [...mountPointsIn(readFileSync(MOUNT_TABLE, 'utf8'))].filter((mount) =>
    isLocalFilePathWithin(mount, path, process.platform),
  );
  return around.reduce((longest, mount) => (mount.length > longest.length ? mount : longest), '/');
}
