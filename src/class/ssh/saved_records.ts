/*
 * Looks up one saved row by its id in the program's database, with a single generic query behind
 * the three exported lookups.
 */
import { eq } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { requireHandle } from '../../common/common';
import { SavedProxy } from '../../entity/proxy';
import { Terminal } from '../../entity/terminal';
import { TerminalCredential } from '../../entity/terminal_credential';

/** The records that a connection is made from, by their ids; secrets are plain. */
export const findHost = (id: string) => find(Terminal, id);
export const findCredential = (id: string) => find(TerminalCredential, id);
export const findProxy = (id: string) => find(SavedProxy, id);

function find<T extends SQLiteTable & { id: SQLiteColumn }>(
  table: T,
  id: string,
): T['$inferSelect'] | undefined {
  // The query runs synchronously, and an id that matches no row gives undefined, not an error.
  return requireHandle('dataSource').select().from(table).where(eq(table.id, id)).get();
}
