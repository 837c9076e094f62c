import { createRequire } from 'node:module';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { Database } from 'better-sqlite3';

/**
 * In pages of 4 KB. A log starts anew once nothing of it is left to take over, which never happens while somebody
 * writes all the time. Above this length, writers wait until it has: for two visits to the disk.
 */
const HOLD_WRITERS_ABOVE = 25_000;
/** Should the thread fail, the log must not grow for ever. */
const EMPTY_HERE_ABOVE = 100_000;
/** Node takes it as it stands, so that it needs no file in the build. */
const EMPTY_LOG = `
  const { library, file, holdWritersAbove } = require('node:worker_threads').workerData;
  const database = new (require(library))(file, { fileMustExist: true });
  const [{ log }] = database.pragma('wal_checkpoint(PASSIVE)');
  if (log > holdWritersAbove) database.pragma('wal_checkpoint(TRUNCATE)');
  database.close();
`;

/**
 * For what changes many times a second: a commit waits for no disk, so that a power cut may take the last ones,
 * and a killed program none.
 */
export function useWriteAheadLog(client: Database): void {
  client.pragma('journal_mode = WAL');
  client.pragma('synchronous = NORMAL');
  client.pragma(`wal_autocheckpoint = ${EMPTY_HERE_ABOVE}`);
}

/** How many pages of the log haven't been taken over into the file. */
export function pagesInLog(client: Database): number {
  const [state] = client.pragma('wal_checkpoint(NOOP)') as [{ log: number; checkpointed: number }];
  return state.log - state.checkpointed;
}

/** In a thread of its own, since it waits for the disk, and every terminal's keys would wait with it. */
export function emptyLog(file: string): Promise<void> {
  const library = createRequire(join(import.meta.dirname, 'library')).resolve('better-sqlite3');
  const workerData = { library, file, holdWritersAbove: HOLD_WRITERS_ABOVE };
  const worker = new Worker(EMPTY_LOG, { eval: true, execArgv: [], workerData });
  worker.unref();
  return new Promise((resolve, reject) => worker.once('error', reject).once('exit', () => resolve()));
}
