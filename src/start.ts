/*
 * Prepares a run, then loads the main program by a dynamic import and handles its failure to load.
 */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { noteRun } from './common/builds';
import { keepCompiledCode } from './core/compiled_code';
import { beginTrial, failTrial } from './core/trial';
import { readStartOptions } from './shell/start_options';

// The check of a new build only loads this.
if (process.argv[1]) start(process.argv.slice(2));

function start(args: string[]): void {
  const { userData } = readStartOptions(args);
  noteRun();
  beginTrial(args);
  if (userData) keepCompiledCode(join(userData, 'compiled-code'));
  // Only now, so that it comes compiled.
  import('./main').catch((error: Error & { code?: string }) => {
    if (!failTrial(error.message)) {
      // A missing code still takes up a place, so the message and the arguments after it don't
      // shift.
      const box = [join(import.meta.dirname, 'failure_box.cjs'), error.code ?? '', error.message, ...args];
      // Detached and unreferenced, the child doesn't keep this process from ending.
      spawn(process.execPath, box, { stdio: 'inherit', detached: true }).unref();
    }
    process.exitCode = 1;
  });
}
