import { createRequire } from 'node:module';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { common, requireHandle } from '../../common/common';
import { TRANSFER_ENTITIES } from '../../entity';
import { type AppDatabase, openDatabase } from './open';

/** While transfers run, their log grows for so long before it is emptied into the file. */
const EMPTY_AFTER_MS = 5000;
/** In pages. Should the thread fail, the log must not grow for ever. */
const EMPTY_HERE_ABOVE = 10_000;
/** Node takes it as it stands, so that it needs no file in the build. */
const EMPTY_LOG = `
  const { library, file } = require('node:worker_threads').workerData;
  const database = new (require(library))(file, { fileMustExist: true });
  database.pragma('wal_checkpoint(PASSIVE)');
  database.close();
`;

let emptying: NodeJS.Timeout | undefined;

/** Opened by whoever needs it first: a damaged file stops the transfers, not the program. */
export function transferDatabase(): AppDatabase {
  if (common.transferDataSource) return common.transferDataSource;
  const file = join(requireHandle('shell').facts.userData, 'db/transfers.db');
  const database = openDatabase(file, TRANSFER_ENTITIES, 'write-ahead log');
  database.$client.pragma(`wal_autocheckpoint = ${EMPTY_HERE_ABOVE}`);
  common.transferDataSource = database;
  return database;
}

/** Belongs after each write. */
export function emptyLogLater({ $client }: AppDatabase): void {
  if (emptying) return;
  emptying = setTimeout(() => {
    emptying = undefined;
    if ($client.open) emptyLog($client.name).catch((error) => console.error('transfer log error:', error));
  }, EMPTY_AFTER_MS).unref();
}

/** In a thread of its own, since it waits for the disk, and every terminal's keys would wait with it. */
export function emptyLog(file: string): Promise<void> {
  const library = createRequire(join(import.meta.dirname, 'library')).resolve('better-sqlite3');
  const worker = new Worker(EMPTY_LOG, { eval: true, execArgv: [], workerData: { library, file } });
  worker.unref();
  return new Promise((resolve, reject) => worker.once('error', reject).once('exit', () => resolve()));
}
