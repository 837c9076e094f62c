/**
 * Starts a program in a new pseudo-terminal. The native library is loaded by the first start that gets
 * this far: the program opens without it.
 */
import { LocalProfileError } from '../local_terminal_profile_validation';
import { requireConptyLibrary } from './conpty_library';
import type { LibraryTerminal } from './library_pty';
import { PosixPty } from './posix_pty';
import { buildLocalTerminalPtyArguments } from './pty_arguments';
import type { CallerCheck, LocalTerminalLaunch, LocalTerminalPty } from './types';

export interface TerminalSize {
  rows: number;
  cols: number;
}

export async function spawnLocalTerminalPty(
  launch: LocalTerminalLaunch,
  size: TerminalSize,
  assertCurrent: CallerCheck,
): Promise<LocalTerminalPty> {
  const { platform } = launch;
  const library = await loadLibrary(platform);
  assertCurrent();
  // The console of Windows needs an orderly end, which is still to be built.
  if (platform === 'win32') throw new LocalProfileError('LOCAL_PTY_UNAVAILABLE');
  let terminal: LibraryTerminal;
  try {
    terminal = library.spawn(launch.executable, buildLocalTerminalPtyArguments(launch), {
      name: 'xterm-256color',
      cols: size.cols,
      rows: size.rows,
      cwd: launch.hostDirectory,
      env: launch.environment,
      // Windows: its own console host ends WSL sessions unreliably, the one of the library doesn't.
      useConpty: true,
      useConptyDll: true,
    }) as LibraryTerminal;
  } catch (cause) {
    throw new LocalProfileError('LOCAL_PTY_START_FAILED', { cause });
  }
  return new PosixPty(terminal, platform);
}

async function loadLibrary(platform: string): Promise<typeof import('node-pty')> {
  try {
    if (platform === 'win32') requireConptyLibrary();
    return await import('node-pty');
  } catch (cause) {
    throw new LocalProfileError('LOCAL_PTY_UNAVAILABLE', { cause });
  }
}
