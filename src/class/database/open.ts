import Sqlite from 'better-sqlite3';
import { type BetterSQLite3Database, drizzle } from 'drizzle-orm/better-sqlite3';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import { isDiskFull } from '../../common/errors';
import { say } from '../../common/say';
import { openCopy } from './copy_in_memory';
import { requireKnownVersion } from './data_version';
import { requireRoomForIndex, useWriteAheadLog } from './log';
import { keepSchema } from './schema';

export type AppDatabase = BetterSQLite3Database & { $client: Sqlite.Database };
/** An open transaction, or the connection itself. Functions that read and write records take either. */
export type Transaction = BetterSQLite3Database;

/** A writer that meets a lock waits this long before it fails. */
const BUSY_TIMEOUT_MS = 5000;

/**
 * Opens a database and brings its tables up to date. With a rollback journal, synchronous stays at SQLite's
 * default: anything lower can damage the file in a crash.
 */
export function openDatabase(
  file: string,
  entities: SQLiteTable[],
  journal: 'rollback journal' | 'write-ahead log' = 'rollback journal',
): AppDatabase {
  const client = openFile(file);
  try {
    if (journal === 'write-ahead log') requireRoomForIndex(file);
    requireKnownVersion(client, file);
    if (journal === 'write-ahead log') {
      useWriteAheadLog(client);
      // Writes once, so that a full disk is noticed here, and not when the first record is saved.
      client.pragma(`user_version = ${client.pragma('user_version', { simple: true })}`);
    }
    // Overwrites deleted texts. Otherwise a password that was changed or deleted would be in the file until
    // its place is used again.
    else client.pragma('secure_delete = ON');
    keepSchema(client, entities);
  } catch (error) {
    client.close();
    if (!isDiskFull(error)) throw named(error, file);
    const inMemory = openCopy(readWhole(file), file);
    keepSchema(inMemory, entities);
    return drizzle({ client: inMemory });
  }
  return withPatience(drizzle({ client }));
}

function readWhole(file: string): Buffer {
  const client = openFile(file);
  try {
    // Without exclusive access, a write-ahead log needs one more file, for which there may be no room.
    client.pragma('locking_mode = EXCLUSIVE');
    requireKnownVersion(client, file);
    return client.serialize();
  } finally {
    client.close();
  }
}

/**
 * Lets every transaction wait for the lock when it begins. Threads write too, and if one does so after a
 * transaction has read, SQLite refuses the transaction's own write at once instead of waiting.
 */
function withPatience(database: AppDatabase): AppDatabase {
  const begin: AppDatabase['transaction'] = database.transaction.bind(database);
  database.transaction = (work, config) => begin(work, { behavior: 'immediate', ...config });
  return database;
}

/**
 * Whether an error within a transaction ends it. SQLite may have undone everything already, and further
 * changes would then be saved without the earlier ones.
 */
export const endsTransaction = ({ $client }: AppDatabase, error: unknown): boolean =>
  isDiskFull(error) || !$client.inTransaction;

export function openFile(file: string, timeout = BUSY_TIMEOUT_MS): Sqlite.Database {
  try {
    return new Sqlite(file, { timeout });
  } catch (error) {
    throw named(error, file);
  }
}

/** Adds the file's name to an error, since SQLite never tells it. */
export function named(error: unknown, file: string): unknown {
  if (!(error instanceof Sqlite.SqliteError)) return error;
  const isDamaged = ['SQLITE_CORRUPT', 'SQLITE_NOTADB'].some((code) => error.code.startsWith(code));
  const reason = isDiskFull(error) ? say('DISK_FULL') : error.message;
  const text = isDamaged ? say('FILE_DAMAGED', { file }) : say('FILE_NOT_OPENED', { file, reason });
  return new Sqlite.SqliteError(text, error.code);
}
