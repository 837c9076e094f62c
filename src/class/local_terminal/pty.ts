/**
 * Starts a program in a new pseudo-terminal. The native library is loaded by the first start that gets
 * this far: the program opens without it.
 */
import type { LocalPlatform } from '../../types/local_profile';
import { LocalProfileError } from '../local_terminal_profile_validation';
import { requireConptyLibrary } from './conpty_library';
import { PosixPty } from './posix_pty';
import type { CallerCheck, LocalTerminalLaunch, LocalTerminalPty } from './types';
import { loadUnixLibrary } from './unix_terminal';

export interface TerminalSize {
  rows: number;
  cols: number;
}

export async function spawnLocalTerminalPty(
  launch: LocalTerminalLaunch,
  { rows, cols }: TerminalSize,
  assertCurrent: CallerCheck,
): Promise<LocalTerminalPty> {
  const { platform } = launch;
  requireLibrary(platform);
  assertCurrent();
  // The console of Windows needs an orderly end, which is still to be built.
  if (platform === 'win32') throw new LocalProfileError('LOCAL_PTY_UNAVAILABLE');
  try {
    return new PosixPty({ ...launch, platform }, rows, cols);
  } catch (cause) {
    throw new LocalProfileError('LOCAL_PTY_START_FAILED', { cause });
  }
}

function requireLibrary(platform: LocalPlatform): void {
  try {
    if (platform === 'win32') requireConptyLibrary();
    else loadUnixLibrary();
  } catch (cause) {
    throw new LocalProfileError('LOCAL_PTY_UNAVAILABLE', { cause });
  }
}
