/**
 * Starts a program in a new pseudo-terminal. The native library is loaded only then, so that the program
 * opens without it too.
 */

import { LocalError } from '../../../local/local_error';
import { requireConptyLibrary } from './conpty_library';
import { PosixPty } from './posix_pty';
import type { LocalTerminalLaunch, LocalTerminalPty } from './types';
import { loadUnixLibrary } from './unix_terminal';
import { startWindowsPty } from './windows_pty';

export interface TerminalSize {
  rows: number;
  cols: number;
}

export async function spawnLocalTerminalPty(
  launch: LocalTerminalLaunch,
  size: TerminalSize,
): Promise<LocalTerminalPty> {
  const start = prepareStart(launch, size);
  try {
    return start();
  } catch (cause) {
    if (cause instanceof LocalError) throw cause;
    throw new LocalError('LOCAL_PTY_START_FAILED', { cause });
  }
}

/** Loads the library, and gives the function that does the start itself. */
function prepareStart(launch: LocalTerminalLaunch, { rows, cols }: TerminalSize): () => LocalTerminalPty {
  const { platform } = launch;
  try {
    if (platform === 'win32') {
      const library = requireConptyLibrary();
      return () => startWindowsPty(library, launch, rows, cols);
    }
    loadUnixLibrary();
    return () => new PosixPty({ ...launch, platform }, rows, cols);
  } catch (cause) {
    throw new LocalError('LOCAL_PTY_UNAVAILABLE', { cause });
  }
}
