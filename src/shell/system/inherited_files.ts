import { closeSync, readdirSync, readFileSync } from 'node:fs';

/** The flag of files that aren't passed on when the program starts another one. */
const CLOSE_ON_EXEC = 0o2000000;

/**
 * Closes all files that the program was started with, except for its three standard streams. Otherwise every
 * shell in a terminal and every other child would inherit them, and keep another program's pipe, lock or
 * drive busy. Node's own files all have the flag, so they stay open.
 */
export function closeInheritedFiles(): void {
  if (process.platform !== 'linux') return;
  for (const name of readdirSync('/proc/self/fd')) {
    try {
      const [, flags] = /^flags:\s*(\d+)$/m.exec(readFileSync(`/proc/self/fdinfo/${name}`, 'utf8')) ?? [];
      const isInherited = flags && !(Number.parseInt(flags, 8) & CLOSE_ON_EXEC);
      if (isInherited && Number(name) > 2) closeSync(Number(name));
    } catch {
      // This entry was the list itself, which was open only while it was read.
    }
  }
}
