import { createRequire } from 'node:module';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';

/** Where whoever gets a script as text finds SQLite. */
export const LIBRARY = createRequire(join(import.meta.dirname, 'library')).resolve('better-sqlite3');

/**
 * Runs JavaScript that works with `database`, a connection of its own to the file, in a thread: for what waits long for
 * the disk, since every terminal's keys would wait with it. Node takes the text as it stands, so that it needs no file
 * in the build.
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
