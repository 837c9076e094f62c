/**
 * This program succeeds if the build can run on this system. Its compiled packages don't load if they were
 * made for another system or another version of Node.
 */
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import koffi from 'koffi';
import { NO_FAILURE } from '../../common/builds';
import { loadNativeModule } from '../local_terminal/pty/native_module';

/** The time that one of the build's scripts may take to load on a busy machine. */
const LOADED_WITHIN_MS = 20_000;

new Database(':memory:').close();
koffi.sizeof('int');
if (process.platform !== 'win32') loadNativeModule('pty');
// Without these two scripts nothing could start the former build again after a failure.
requireToLoad('--eval', '', '--require', join(import.meta.dirname, 'start.cjs'));
requireToLoad(join(import.meta.dirname, 'build_watcher.cjs'), String(process.pid));

function requireToLoad(...args: string[]): void {
  const { status, error } = spawnSync(process.execPath, args, {
    input: NO_FAILURE,
    stdio: ['pipe', 'inherit', 'inherit'],
    timeout: LOADED_WITHIN_MS,
  });
  if (error) throw new Error(`${args.find((one) => one.endsWith('.cjs'))} hangs`, { cause: error });
  if (status !== 0) process.exit(1);
}
