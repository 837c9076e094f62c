/**
 * On Windows, makes sure that the pseudo-terminal library has the version that closing a terminal relies on.
 */

import { statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { release } from 'node:os';
import { dirname, join } from 'node:path';
import type { IPty, spawn } from 'node-pty';
import { LocalError } from '../../../local/local_error';
import { loadNativeModule } from './native_module';

/** The first build of Windows whose pseudo-console works. */
const FIRST_BUILD = 18_309;
/** Other releases may have other names for the library's inner parts, which closing a terminal uses. */
const LIBRARY_VERSION = '1.1.0';

/** The library reports errors of its pipes by an event that its types lack. */
export type ConptyTerminal = Pick<
  IPty,
  'onData' | 'onExit' | 'write' | 'resize' | 'pause' | 'resume' | 'kill'
> & { on(event: 'error', listener: (error: unknown) => void): void };

export interface ConptyLibrary {
  spawn(...options: Parameters<typeof spawn>): ConptyTerminal;
}

/**
 * Throws if no terminal can be opened on this machine. This loads native code, so call it only when a
 * terminal starts.
 */
export function requireConptyLibrary(): ConptyLibrary {
  requireWindowsBuild(release());
  const require = createRequire(import.meta.url);
  const { version } = require('node-pty/package.json') as { version: string };
  if (version !== LIBRARY_VERSION) throw new Error(`node-pty is ${version}, not ${LIBRARY_VERSION}`);
  checkLocalConptyAssets(join(loadNativeModule('conpty').folder, 'conpty.node'));
  return require('node-pty') as ConptyLibrary;
}

export function requireWindowsBuild(systemRelease: string): void {
  const build = systemRelease.split('.')[2] ?? '';
  if (!/^\d+$/.test(build) || Number(build) < FIRST_BUILD) throw unavailable();
}

/** The console host and its library must be beside the native module, as complete files. */
export function checkLocalConptyAssets(modulePath: string): void {
  const console = join(dirname(modulePath), 'conpty');
  for (const path of [modulePath, join(console, 'conpty.dll'), join(console, 'OpenConsole.exe')]) {
    let file: { isFile(): boolean; size: number };
    try {
      file = statSync(path);
    } catch (cause) {
      throw unavailable(cause);
    }
    if (!file.isFile() || file.size === 0) throw unavailable();
  }
}

const unavailable = (cause?: unknown) => new LocalError('LOCAL_PTY_UNAVAILABLE', { cause });
