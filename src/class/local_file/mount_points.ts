/** Where Linux says that other file systems begin. */
export const MOUNT_TABLE = '/proc/self/mountinfo';

/** In the table's order; blanks and line ends in a path stand there as octal numbers. */
export function* mountPointsIn(table: string): Generator<string> {
  for (const line of table.split('\n')) {
    const path = line.split(' ')[4];
    if (path) yield path.replace(/\\([0-7]{3})/g, (_, digits) => String.fromCharCode(parseInt(digits, 8)));
  }
}
