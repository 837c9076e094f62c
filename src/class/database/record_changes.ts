import type { Database } from 'better-sqlite3';
import { getTableName } from 'drizzle-orm';
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import { Account } from '../../entity/account';
import { AiModelEntity, AiProviderEntity } from '../../entity/ai_provider';
import { Command, CommandGroup, CommandSort } from '../../entity/command';
import { FtpConnection, FtpGroup, FtpSort } from '../../entity/ftp';
import { SavedProxy } from '../../entity/proxy';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import { TerminalCredential } from '../../entity/terminal_credential';
import type { RecordList } from '../../types/record_list';

/** The tables that each list is made of. */
const TABLES: Record<RecordList, SQLiteTable[]> = {
  hosts: [Terminal, TermGroup],
  ftp: [FtpConnection, FtpGroup, FtpSort],
  /** Most settings are in a file of their own, but the lock is in this database. */
  settings: [Account],
  credentials: [TerminalCredential],
  proxies: [SavedProxy],
  commands: [Command, CommandGroup, CommandSort],
  providers: [AiProviderEntity, AiModelEntity],
};

/**
 * Tells which lists have changed, once for all changes that follow each other. It doesn't matter whether a
 * person, a sync, an import or the database itself has made them. The triggers belong to this connection only
 * and leave no trace in the file.
 */
export function watchRecords(client: Database, onChange: (lists: RecordList[]) => void): void {
  const changed = new Set<RecordList>();
  let isGoingOn = false;
  const tell = () => {
    // An import goes on in the next turn of the event loop. If the page read the whole list after each of its
    // steps, that would hold it up, so the news waits until nothing more has changed.
    if (isGoingOn) {
      isGoingOn = false;
      setImmediate(tell);
      return;
    }
    const lists = [...changed];
    changed.clear();
    onChange(lists);
  };
  client.function('note_change', (list: RecordList) => {
    // The transaction has ended by the next turn of the event loop.
    if (changed.size === 0) setImmediate(tell);
    changed.add(list);
    isGoingOn = true;
    return null;
  });
  for (const [list, tables] of Object.entries(TABLES)) {
    for (const table of tables.map(getTableName)) {
      for (const action of ['INSERT', 'UPDATE', 'DELETE']) {
        client.exec(
          `CREATE TEMP TRIGGER note_${action}_${table} AFTER ${action} ON ${table}
           BEGIN SELECT note_change('${list}'); END`,
        );
      }
    }
  }
}
