/**
 * On macOS the library leaves two terminals open at each start. The whole system has some 500, so after a
 * while no program could open one any more. These functions close them.
 */
import { closeSync, readdirSync } from 'node:fs';
import { isatty } from 'node:tty';

/** The file descriptors of this process that are terminals. */
export const openTerminals = () => readdirSync('/dev/fd').map(Number).filter(isatty);

/**
 * Closes the terminals that were opened after the list `openBefore` was made, except those that are needed.
 */
export function closeForgottenTerminals(openBefore: number[], needed: (number | null)[]): void {
  for (const fd of openTerminals()) if (!openBefore.includes(fd) && !needed.includes(fd)) closeSync(fd);
}
