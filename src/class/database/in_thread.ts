import { createRequire } from 'node:module';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';

/** The path by which a script that is passed as text finds SQLite. */
export const LIBRARY = createRequire(join(import.meta.dirname, 'library')).resolve('better-sqlite3');

/**
 * Runs JavaScript in a thread, with `database` as a connection of its own to the file. This is for work that
 * waits long for the disk, which would otherwise hold up the keys of every terminal. The script is passed as
 * text, so it needs no file in the build.
 */
export function inThread(file: string, work: string): Promise<void> {
  const script = `
    const { library, file } = require('node:worker_threads').workerData;
    const database = new (require(library))(file, { fileMustExist: true });
    ${work}
    database.close();
  `;
  const worker = new Worker(script, { eval: true, execArgv: [], workerData: { library: LIBRARY, file } });
  worker.unref();
  return new Promise((resolve, reject) => worker.once('error', reject).once('exit', () => resolve()));
}
