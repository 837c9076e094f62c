import { requireHandle } from '../../common/common';
import { syncedAiModels, syncedAiProviders } from '../ai/synced_ai';
import { syncedCommandGroups, syncedCommands } from '../commands/synced_commands';
import type { Transaction } from '../database/open';
import { findRow } from '../database/rows';
import { syncedFtpConnections, syncedFtpGroups } from '../ftp/synced_ftp';
import { syncedCredentials, syncedHostGroups, syncedHosts } from '../hosts/synced_hosts';
import { syncedProxies } from '../proxy/synced_proxies';
import { unreadableFields } from '../secrets/unreadable';
import { syncedSettings } from '../settings/synced_settings';
import type { SyncedKind } from './synced_kind';

/**
 * Everything that is synced, under the names that the cloud uses. A name that ends with "_group" says that
 * deleting the record also deletes the records in it. Records that others refer to come first, so that a new
 * account can restore each record as it arrives.
 */
const KINDS = {
  config: syncedSettings,
  command_group: syncedCommandGroups,
  command: syncedCommands,
  proxy: syncedProxies,
  terminal_credential: syncedCredentials,
  terminal_group: syncedHostGroups,
  terminal: syncedHosts,
  ftp_group: syncedFtpGroups,
  ftp_connection: syncedFtpConnections,
  ai_provider: syncedAiProviders,
  ai_model: syncedAiModels,
} satisfies Record<string, SyncedKind>;

export type SyncedTable = keyof typeof KINDS;

export const syncedKinds = Object.entries(KINDS) as [SyncedTable, SyncedKind][];

/** Undefined for a table that only a later version knows. */
export function syncedKind(table: string): SyncedKind | undefined {
  return syncedKinds.find(([name]) => name === table)?.[1];
}

export interface SyncedRecord {
  table: SyncedTable;
  value: { id: string };
}

/** The id is enough to find a record, since no id is used twice in any table. */
export function findRecord(id: string): SyncedRecord | undefined {
  for (const [table, { entity }] of syncedKinds) {
    const value = entity && findRow(requireHandle('dataSource'), entity, id);
    if (value) return { table, value: value as SyncedRecord['value'] };
  }
  return undefined;
}

/** The record in the form in which it is sent to a device that doesn't have it yet. */
export function findWhole(
  tx: Transaction,
  table: string,
  id: string,
): { id: string; groupId?: string } | undefined {
  const entity = syncedKind(table)?.entity;
  const record: { groupId?: string | null } | undefined = entity && findRow(tx, entity, id);
  return record && { ...record, id, groupId: record.groupId ?? undefined };
}

/** The name that people have given the record; empty for a record that is gone, and for a setting. */
export function nameOfRecord(id: string): string {
  const record: object = findRecord(id)?.value ?? {};
  return 'name' in record ? String(record.name) : '';
}

/**
 * The fields whose encryption key is lost. They read as empty texts, which must not be taken for their
 * values.
 */
export function unreadableOf(table: string, id: string): string[] {
  const entity = syncedKind(table)?.entity;
  return entity ? unreadableFields(requireHandle('dataSource'), entity, id) : [];
}

/**
 * Whether the record can't be sent because a secret of it can't be decrypted. An unreadable note doesn't
 * count, and neither does an old login if another password or key has been entered since.
 */
export function lacksSecret(table: string, id: string): boolean {
  if (unreadableOf(table, id).every((name) => name === 'remark')) return false;
  const { pass, privateKey } = Object(findRecord(id)?.value);
  return !pass && !privateKey;
}
