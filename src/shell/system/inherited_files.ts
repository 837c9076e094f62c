import { closeSync, readdirSync, readFileSync } from 'node:fs';

/** A file with this flag stays behind when a program starts another one. */
const CLOSE_ON_EXEC = 0o2000000;

/**
 * Closes what the program was started with beside its three standard streams. Each shell in a terminal and
 * every other child would inherit it, and keep somebody's pipe, lock or drive busy. Node's own files all have
 * the flag, and it gives it to the first inherited ones.
 */
export function closeInheritedFiles(): void {
  if (process.platform !== 'linux') return;
  for (const name of readdirSync('/proc/self/fd')) {
    try {
      const [, flags] = /^flags:\s*(\d+)$/m.exec(readFileSync(`/proc/self/fdinfo/${name}`, 'utf8')) ?? [];
      const isInherited = flags && !(Number.parseInt(flags, 8) & CLOSE_ON_EXEC);
      if (isInherited && Number(name) > 2) closeSync(Number(name));
    } catch {
      // The list itself was open while it was read.
    }
  }
}
