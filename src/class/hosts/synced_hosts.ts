/*
 * Ties hosts, host groups and credentials to the sync code through three tables of functions with
 * the same shape. A table says in which order records are listed, which values make two records
 * doubles, and how the references to one double pass to the other. Its restore functions turn the
 * fields of a queued record into arguments for the host, group and credential functions, with true
 * for the same flag throughout.
 */
import { requireHandle } from '../../common/common';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import { TerminalCredential } from '../../entity/terminal_credential';
import { type CredentialFields, HostAuth, type HostFields, HostRoute } from '../../types/saved_host';
import { namedId, oldestFirst, parentGroupsFirst, refer, type SyncedKind } from '../cloud/synced_kind';
import { LAST_POSITION, openRing } from '../ordered_tree/tree';
import { parentsFirst } from '../parents_first';
import {
  addCredential,
  type CredentialDeletion,
  deleteCredential,
  updateCredential,
  usersOf,
} from './credentials';
import { addGroup, deleteGroup, moveContents, moveGroup, renameGroup } from './groups';
import { addHost, deleteHost, type HostDeletion, moveHost, noteSuccessor, updateHost } from './hosts';
import { groupPlaces, hostPlaces } from './order';

interface GroupFields {
  name: string;
  parentId?: string | null;
}

interface Move {
  targetGroupId: string | null;
  targetSort: number;
  type: 'terminal' | 'group';
}

export const syncedHosts: SyncedKind = {
  entity: Terminal,
  places: hostPlaces,
  list(tx) {
    const { id, jumpId, sort } = Terminal;
    const hosts = tx.select({ id, jumpId }).from(Terminal).orderBy(sort).all();
    // Hosts may use each other as jump hosts in a ring; that must not stop the others.
    const ordered = parentsFirst(
      hosts,
      (host) => host.id,
      (host) => host.jumpId,
      'cut rings',
    );
    return ordered.map((host) => host.id);
  },
  doubles: {
    // An id counts only while proxyType uses it, and false stands in its place otherwise. Two
    // direct hosts with leftover proxyIds 3 and 7 can therefore still be doubles.
    identity: (host: typeof Terminal.$inferSelect) => [
      ...[host.host, host.port, host.osType, ...loginOf(host), host.proxyType],
      host.proxyType === HostRoute.proxy && host.proxyId,
      host.proxyType === HostRoute.jumpHost && host.jumpId,
    ],
    replace(id, by) {
      noteSuccessor(id, by);
      refer(Terminal, Terminal.jumpId, id, { jumpId: by });
    },
  },
  restore: {
    insert: (id, fields: HostFields) => void addHost(fields, id, true),
    update: (id, fields: HostFields) => updateHost(id, fields, true),
    delete: (id, deletion: HostDeletion) => deleteHost(id, true, deletion),
    move: (id, { type, targetGroupId, targetSort }: Move) => {
      // The parent is worked out first, so any ring is open before the group itself moves. Hosts
      // need no such step, since they hold no groups.
      if (type === 'group') moveGroup(id, freeParent(id, targetGroupId), targetSort, true);
      else moveHost(id, targetGroupId, targetSort, true);
    },
  },
};

export const syncedHostGroups: SyncedKind = {
  entity: TermGroup,
  places: groupPlaces,
  list: parentGroupsFirst(TermGroup),
  doubles: {
    identity: ({ name, parentId }: GroupFields) => [name, namedId(parentId)],
    replace: moveContents,
  },
  restore: {
    insert: (id, { name, parentId }: GroupFields) => addGroup(parentId, name, id, true),
    // A parentId in the fields is ignored here; a group changes its parent through the move in
    // syncedHosts.
    update: (id, { name }: GroupFields) => renameGroup(id, name, true),
    delete: (id) => deleteGroup(id, true),
  },
};

export const syncedCredentials: SyncedKind = {
  entity: TerminalCredential,
  list: oldestFirst(TerminalCredential),
  doubles: {
    // Values are compared by position, which works because ownFields builds its object in a fixed
    // order.
    identity: (credential: CredentialFields) => Object.values(ownFields(credential)),
    replace: (id, by) => refer(Terminal, Terminal.credentialId, id, { credentialId: by }),
  },
  // Gives fields only if the deletion carries a login and some host still uses the credential.
  // With an empty name and the user "root", the name becomes "root".
  findDeleted: (id, { name = '', login }: CredentialDeletion & { name?: string }) =>
    login && usersOf(requireHandle('dataSource'), id).length > 0
      ? { name: name || login.user, ...login }
      : undefined,
  restore: {
    insert: (id, fields: CredentialFields) => addCredential(ownFields(fields), id, true),
    update: (id, fields: CredentialFields) => updateCredential(id, ownFields(fields), true),
    delete: (id, deletion: CredentialDeletion) => deleteCredential(id, true, deletion),
  },
};

/**
 * With a stored credential, the host's own user and password don't count, so leftovers there can't
 * keep doubles apart.
 */
const loginOf = ({ auType, credentialId, ...host }: typeof Terminal.$inferSelect) =>
  auType === HostAuth.credential
    ? [auType, credentialId]
    : [auType, host.user, host.pass, host.privateKey, host.passphrase];

/**
 * Moving A into B while B lies within A would close a ring, so openRing gets a way to move a group
 * to the end of the top level.
 */
const freeParent = (id: string, parentId: string | null) =>
  openRing(requireHandle('dataSource'), TermGroup, id, parentId, (group) =>
    moveGroup(group, null, LAST_POSITION, true),
  );

/** Leaves out the other values of a queued record, such as its times, which the sender may not set. */
const ownFields = (fields: CredentialFields): CredentialFields => ({
  name: fields.name,
  auType: fields.auType,
  user: fields.user,
  pass: fields.pass,
  privateKey: fields.privateKey,
  passphrase: fields.passphrase,
});
