import { posix } from 'node:path';

const CHANGED =
  /^[^:]*tar: (.*): (file changed as we read it|File shrank by \d+ bytes?; padding with zeros)$/;

/**
 * Finds the files that changed while `tar` read them, by its warnings. Gives their paths in the archive. They
 * may be half old and half new there.
 */
export function changedWhilePacked(complaints: string): string[] {
  return complaints.split('\n').flatMap((line) => {
    const name = CHANGED.exec(line)?.[1];
    return name === undefined ? [] : [posix.normalize(unquoted(name))];
  });
}

/** Gives the real name of a file. `tar` prints all but plain characters as octal digits of their bytes. */
function unquoted(name: string): string {
  const bytes = name.replace(/\\([0-7]{3}|.)/g, (_, code: string) => {
    const letters: Record<string, string> = { n: '\n', t: '\t', r: '\r' };
    return code.length === 3 ? String.fromCharCode(Number.parseInt(code, 8)) : (letters[code] ?? code);
  });
  return /^[\0-\xff]*$/.test(bytes) ? Buffer.from(bytes, 'latin1').toString() : bytes;
}
