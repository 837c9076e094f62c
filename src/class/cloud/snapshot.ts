import { requireHandle } from '../../common/common';
import { Command, CommandGroup } from '../../entity/command';
import { SavedProxy } from '../../entity/proxy';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import { TerminalCredential } from '../../entity/terminal_credential';
import type { Transaction } from '../database/open';
import { parentsFirst } from '../parents_first';
import { queueChange, type SyncedTable } from './queue';

const INITIALIZED = 'cloud.sync.initialized';

/**
 * Queues everything that is saved, once, so that the cloud starts with all of it. What others refer to
 * goes first, so that each record can be restored when it arrives. A failure leaves nothing queued, and
 * the next start tries again.
 */
export function queueEverything(): void {
  const store = requireHandle('store');
  if (store.get(INITIALIZED) === 1) return;
  requireHandle('dataSource').transaction((tx) => {
    const queue = (table: SyncedTable, records: { id: string }[]) => {
      for (const record of records) queueChange(tx, table, 'insert', record);
    };
    queue(
      'command_group',
      ordered(tx.select().from(CommandGroup).all(), (group) => group.parentId),
    );
    queue('command', tx.select().from(Command).orderBy(Command.updatedTime).all());
    queue('proxy', tx.select().from(SavedProxy).orderBy(SavedProxy.updatedTime).all());
    queue(
      'terminal_credential',
      tx.select().from(TerminalCredential).orderBy(TerminalCredential.updatedTime).all(),
    );
    queue(
      'terminal_group',
      ordered(tx.select().from(TermGroup).all(), (group) => group.parentId),
    );
    queue(
      'terminal',
      ordered(savedHosts(tx), (host) => host.jumpId),
    );
  });
  store.set(INITIALIZED, 1);
}

/** Hosts may jump through each other; that must not stop the snapshot. */
function ordered<T extends { id: string }>(records: T[], referenceOf: (record: T) => string | null): T[] {
  return parentsFirst(records, (record) => record.id, referenceOf, 'cut rings');
}

function savedHosts(tx: Transaction) {
  const hosts = tx.select().from(Terminal).all();
  return hosts.map((host) => ({ ...host, groupId: host.groupId ?? '0' }));
}
