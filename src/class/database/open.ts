import Sqlite from 'better-sqlite3';
import { type BetterSQLite3Database, drizzle } from 'drizzle-orm/better-sqlite3';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import { keepSchema } from './schema';

export type AppDatabase = BetterSQLite3Database & { $client: Sqlite.Database };
/** An open transaction or the connection itself: what a store function reads and writes through. */
export type Transaction = BetterSQLite3Database;

/** A writer that meets a lock waits this long before it fails. */
const BUSY_TIMEOUT_MS = 5000;

/**
 * Opens a database and brings its tables up to date. Journal mode and synchronous stay at SQLite's
 * defaults: with a rollback journal anything lower can damage the file in a crash.
 */
export function openDatabase(file: string, entities: SQLiteTable[]): AppDatabase {
  const client = new Sqlite(file);
  try {
    client.pragma(`busy_timeout = ${BUSY_TIMEOUT_MS}`);
    keepSchema(client, entities);
  } catch (error) {
    client.close();
    throw error;
  }
  return drizzle({ client });
}
