import { join } from 'node:path';
import { common, requireHandle } from '../../common/common';
import { TRANSFER_ENTITIES } from '../../entity';
import { emptyLog } from './log';
import { type AppDatabase, openDatabase } from './open';

/** While transfers are running, their log is emptied into the file after this time. */
const EMPTY_AFTER_MS = 5000;

let emptying: NodeJS.Timeout | undefined;

/**
 * Opens the database of transfers when it is first needed. So a damaged file stops the transfers, and not the
 * program.
 */
export function transferDatabase(): AppDatabase {
  if (common.transferDataSource) return common.transferDataSource;
  const file = join(requireHandle('shell').facts.userData, 'db/transfers.db');
  common.transferDataSource = openDatabase(file, TRANSFER_ENTITIES, 'write-ahead log');
  return common.transferDataSource;
}

/** Call this after each write. */
export function emptyLogLater({ $client }: AppDatabase): void {
  if (emptying) return;
  emptying = setTimeout(() => {
    emptying = undefined;
    if ($client.open) emptyLog($client.name).catch((error) => console.error('transfer log error:', error));
  }, EMPTY_AFTER_MS).unref();
}
