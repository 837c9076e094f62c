/**
 * Applies changes from the person's other devices through the same functions that the page's changes
 * take, told not to send them back.
 */
import { requireHandle } from '../../common/common';
import { Command, CommandGroup } from '../../entity/command';
import { SavedProxy } from '../../entity/proxy';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import { TerminalCredential } from '../../entity/terminal_credential';
import type { CredentialFields, HostFields } from '../../types/saved_host';
import type { ProxyFields } from '../../types/saved_proxy';
import { CodedError } from '../coded_error';
import { addCommandGroup, deleteCommandGroup, updateCommandGroup } from '../commands/command_groups';
import {
  addCommand,
  type CommandFields,
  deleteCommand,
  moveInCommandTree,
  updateCommand,
} from '../commands/commands';
import { findRow } from '../database/rows';
import { addCredential, deleteCredential, updateCredential } from '../hosts/credentials';
import { addGroup, deleteGroup, moveGroup, renameGroup } from '../hosts/groups';
import { addHost, deleteHost, LAST_POSITION, moveHost, updateHost } from '../hosts/hosts';
import { ringOf } from '../ordered_tree/tree';
import { addProxy, deleteProxy, updateProxy } from '../proxy/saved_proxies';
import { isPlainRecord } from '../records';
import { restoreSetting } from '../settings/app_settings';
import type { Change } from './changes';
import type { SyncedTable } from './queue';

interface GroupFields {
  name: string;
  parentId?: string | null;
}

interface HostMove {
  targetGroupId: string | null;
  targetSort: number;
  type: 'terminal' | 'group';
}

interface CommandMove {
  type: 'command' | 'group';
  newParentId: string;
  newIndex: number;
}

const ENTITIES = {
  command: Command,
  command_group: CommandGroup,
  proxy: SavedProxy,
  terminal: Terminal,
  terminal_group: TermGroup,
  terminal_credential: TerminalCredential,
};

/**
 * Two devices may each have put one group below the other. Every device opens the ring at the same group,
 * which goes to the top level. Gives the parent that the moved group gets.
 */
function openRing(
  groups: typeof TermGroup | typeof CommandGroup,
  id: string,
  parentId: string | null | undefined,
  moveToTop: (group: string) => void,
): string | null | undefined {
  const [first] = ringOf(requireHandle('dataSource'), groups, id, parentId ?? '').toSorted();
  if (first === id) return '';
  if (first !== undefined) moveToTop(first);
  return parentId;
}

const commandParent = (id: string, parentId: string | null | undefined) =>
  openRing(CommandGroup, id, parentId, (group) => moveInCommandTree(group, 'group', '', LAST_POSITION, true));

const hostGroupParent = (id: string, parentId: string | null) =>
  openRing(TermGroup, id, parentId, (group) => moveGroup(group, null, LAST_POSITION, true));

/** The value has come from one of our own programs; each function checks what it stores. */
type Restore = (id: string, value: never) => void;

const RESTORES: Record<string, Record<string, Restore>> = {
  config: {
    config: (id, { value }: { value: unknown }) => restoreSetting(id, value),
  },
  command: {
    insert: (id, fields: CommandFields) => addCommand(fields, id, true),
    update: (id, fields: CommandFields) => updateCommand(id, fields, true),
    delete: (id) => deleteCommand(id, true),
    move: (id, { type, newParentId, newIndex }: CommandMove) => {
      const parent = type === 'group' ? commandParent(id, newParentId) : newParentId;
      moveInCommandTree(id, type, parent ?? '', newIndex, true);
    },
  },
  command_group: {
    insert: (id, { name, parentId }: GroupFields) => addCommandGroup(parentId, name, id, true),
    update: (id, { name, parentId }: GroupFields) =>
      updateCommandGroup(id, name, commandParent(id, parentId), true),
    delete: (id) => deleteCommandGroup(id, true),
  },
  proxy: {
    insert: (id, fields: ProxyFields) => addProxy(proxyFields(fields), id, true),
    update: (id, fields: ProxyFields) => updateProxy(id, proxyFields(fields), true),
    delete: (id) => deleteProxy(id, true),
  },
  terminal: {
    insert: (id, fields: HostFields) => void addHost(fields, id, true),
    update: (id, fields: HostFields) => updateHost(id, fields, true),
    delete: (id) => deleteHost(id, true),
    move: (id, { type, targetGroupId, targetSort }: HostMove) => {
      if (type === 'group') moveGroup(id, hostGroupParent(id, targetGroupId), targetSort, true);
      else moveHost(id, targetGroupId, targetSort, true);
    },
  },
  terminal_group: {
    insert: (id, { name, parentId }: GroupFields) => addGroup(parentId, name, id, true),
    update: (id, { name }: GroupFields) => renameGroup(id, name, true),
    delete: (id) => deleteGroup(id, true),
  },
  terminal_credential: {
    insert: (id, fields: CredentialFields) => addCredential(credentialFields(fields), id, true),
    update: (id, fields: CredentialFields) => updateCredential(id, credentialFields(fields), true),
    delete: (id) => deleteCredential(id, true),
  },
};

/**
 * Tables and actions that this version doesn't know are passed over, and so is what the record's own
 * rules refuse, such as a new name for a host that is gone. Any other failure is the caller's to report.
 */
export function restoreChange({ TableName, Action, Value }: Change): void {
  const restore = RESTORES[TableName]?.[Action];
  if (!restore) return;
  const value: unknown = JSON.parse(Value);
  if (!isPlainRecord(value)) throw new TypeError('The change is not a record.');
  try {
    restore(String(value.id), value as never);
  } catch (error) {
    if (!isRefusal(error)) throw error;
  }
}

export interface SyncedRecord {
  table: SyncedTable;
  value: { id: string };
}

/** Ids are never used twice, whatever the table. */
export function findRecord(id: string): SyncedRecord | undefined {
  const database = requireHandle('dataSource');
  for (const [table, entity] of Object.entries(ENTITIES)) {
    const value = findRow(database, entity, id);
    if (value) return { table: table as SyncedTable, value };
  }
  return undefined;
}

function isRefusal(error: unknown): boolean {
  return error instanceof CodedError || (error instanceof Error && error.constructor === Error);
}

/** A queued record carries its times too, which are not the sender's to set. */
const proxyFields = ({ name, host, port, protocol, user, pass }: ProxyFields): ProxyFields => ({
  name,
  host,
  port,
  protocol,
  user,
  pass,
});

const credentialFields = (fields: CredentialFields): CredentialFields => ({
  name: fields.name,
  auType: fields.auType,
  user: fields.user,
  pass: fields.pass,
  privateKey: fields.privateKey,
  passphrase: fields.passphrase,
});
