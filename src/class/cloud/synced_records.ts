import { requireHandle } from '../../common/common';
import { syncedAiModels, syncedAiProviders } from '../ai/synced_ai';
import { syncedCommandGroups, syncedCommands } from '../commands/synced_commands';
import { findRow } from '../database/rows';
import { syncedFtpConnections, syncedFtpGroups } from '../ftp/synced_ftp';
import { syncedCredentials, syncedHostGroups, syncedHosts } from '../hosts/synced_hosts';
import { syncedProxies } from '../proxy/synced_proxies';
import { syncedSettings } from '../settings/synced_settings';
import type { SyncedKind } from './synced_kind';

/**
 * Everything that is synced, under the names that the cloud knows; "_group" at the end says that a record
 * takes others with it when it is deleted. What others refer to stands before them, so that each record of
 * a new account can be restored when it arrives.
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

/** Ids are never used twice, whatever the table. */
export function findRecord(id: string): SyncedRecord | undefined {
  for (const [table, { entity }] of syncedKinds) {
    const value = entity && findRow(requireHandle('dataSource'), entity, id);
    if (value) return { table, value: value as SyncedRecord['value'] };
  }
  return undefined;
}
