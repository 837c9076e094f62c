import { eq } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import { LOGIN_FIELDS, ROUTE } from '../../rules/changed_fields';
import { plainAddress } from '../../rules/typed_address';
import { HostAuth, type HostFields, HostRoute, HostSystem, type SavedHost } from '../../types/saved_host';
import { addQueue, queueUpdate } from '../cloud/queue';
import { countForeignAhead, ownerOf } from '../cloud/record_owners';
import type { Transaction } from '../database/open';
import { findRow, saveRow, updateRow } from '../database/rows';
import { LAST_POSITION } from '../ordered_tree/tree';
import { forgetDeletedHosts } from './forget';
import { groupOrTop, readGroup, toGroup } from './groups';
import { checkLogin, checkRoute, requireAddress } from './host_checks';
import { queueHostDeletions, usersOfJumpHost } from './jump_hosts';
import { hostPlaces, hostsOf, nextSort, placeInList, renumberList } from './order';

const DEFAULT_ICON = 'server';

/** Fields that aren't stored just as callers send them. */
type SettledField = 'groupId' | 'iconName' | 'proxyId' | 'jumpId';

/**
 * Saves a host. A given id is used for records from a file or another device; a saved host with that id is
 * replaced.
 */
export function addHost(given: HostFields, givenId?: string, restore = false): SavedHost {
  return requireHandle('dataSource').transaction((tx) => {
    requireAddress(given);
    const fields = fieldsToSave(tx, given, restore);
    if (!restore) {
      checkLogin(tx, fields);
      checkRoute(tx, fields, givenId ? 'to come' : 'saved');
    }
    const groupId = namedGroup(fields.groupId);
    if (groupId !== null) readGroup(tx, groupId);
    const id = givenId || newId();
    const sort = nextSort(tx, hostsOf(groupId));
    saveRow(tx, Terminal, {
      ...storedFields(fields),
      id,
      iconName: fields.iconName || DEFAULT_ICON,
      groupId,
      sort,
    });
    const host = readHost(tx, id);
    if (!restore) addQueue('terminal', 'insert', withGroupId(tx, host), tx);
    return host;
  });
}

/** Changes a host. The fields are saved even if moving it into the named group fails. */
export function updateHost(id: string, given: HostFields, restore = false): void {
  const database = requireHandle('dataSource');
  requireAddress(given);
  const fields = fieldsToSave(database, given, restore);
  const groupId = database.transaction((tx) => {
    const saved = readHost(tx, id);
    if (!restore) {
      checkLogin(tx, fields, saved);
      checkRoute(tx, fields, 'saved', id);
    }
    const iconName = (fields.iconName ?? saved.iconName) || DEFAULT_ICON;
    const isOwnLogin = !restore && fields.auType !== HostAuth.credential && !hasLoginOf(fields, saved);
    const login = isOwnLogin ? { credentialId: '' } : {};
    updateRow(tx, Terminal, id, { ...storedFields(fields), ...login, iconName });
    if (!restore) queueHostUpdate(tx, saved);
    return saved.group?.id ?? '';
  });
  if (groupId !== (fields.groupId ?? '')) moveHost(id, fields.groupId, LAST_POSITION, restore);
}

/**
 * The fields as they are stored. A record from another device keeps its address as it is, and its group only if that is
 * known here.
 */
const fieldsToSave = (tx: Transaction, given: HostFields, restore: boolean): HostFields =>
  restore
    ? { ...given, groupId: groupOrTop(tx, given.groupId) }
    : { ...given, host: plainAddress(given.host) };

/** `before` is the host as it was saved. For `following` see `queueUpdate`. */
export function queueHostUpdate(tx: Transaction, before: SavedHost, following?: string[]): void {
  queueUpdate(tx, 'terminal', withGroupId(tx, before), withGroupId(tx, readHost(tx, before.id)), following);
}

/**
 * Whether the host still has the same login. If that came from a deleted credential, the host keeps naming
 * the credential until it gets another login.
 */
const hasLoginOf = (fields: HostFields, saved: SavedHost) =>
  (['auType', 'user', 'pass', 'privateKey', 'passphrase'] as const).every(
    (name) => (fields[name] ?? '') === (saved[name] ?? ''),
  );

/** The group's id is only sent if the group belongs to the same account as the host. */
function withGroupId(tx: Transaction, { group, ...host }: SavedHost) {
  const isKnown = group !== null && ownerOf(tx, group.id) === ownerOf(tx, host.id);
  return { ...host, group: isKnown ? group : null, groupId: group?.id };
}

/** What another device knew of a host when it deleted it. */
export interface HostDeletion {
  /** The hosts that used this one as their jump host there. */
  users?: string[];
  /** Fields that were changed here before the deletion arrived. */
  changed?: string[];
}

/**
 * Deletes a host. A deletion from another device is ignored if that device didn't know of a change made here,
 * or of a new host that uses this one as its jump host.
 */
export function deleteHost(id: string, restore = false, { users, changed = [] }: HostDeletion = {}): void {
  const isDeleted = requireHandle('dataSource').transaction((tx) => {
    const host = readHost(tx, id);
    const { group } = host;
    if (users && usersOfJumpHost(tx, id).some((user) => !users.includes(user))) return false;
    if (changed.some((name) => isChosen(host, name))) return false;
    if (!restore) queueHostDeletions(tx, [id]);
    tx.delete(Terminal).where(eq(Terminal.id, id)).run();
    renumberList(tx, hostsOf(group?.id ?? null));
    return true;
  });
  if (isDeleted) forgetDeletedHosts([id], '终端');
}

/**
 * Whether a person has made the change. A host's login and route also change when a shared login or a proxy
 * is deleted.
 */
const isChosen = ({ proxyType }: SavedHost, changed: string) =>
  !LOGIN_FIELDS.includes(changed) && (proxyType !== HostRoute.direct || !ROUTE.includes(changed));

/** Moves a host. The position is counted from 0, and a position that doesn't exist is the end. */
export function moveHost(
  id: string,
  targetGroupId: string | null | undefined,
  targetSort: number,
  restore = false,
): void {
  requireHandle('dataSource').transaction((tx) => {
    const from = readHost(tx, id).group?.id ?? null;
    const to = restore ? groupOrTop(tx, targetGroupId) : namedGroup(targetGroupId);
    // Within a list, the order is synced as a whole, so there is nothing to do here.
    if (restore && to === from) return;
    if (to !== from) {
      if (to !== null) readGroup(tx, to);
      updateRow(tx, Terminal, id, { groupId: to });
      renumberList(tx, hostsOf(from));
    }
    placeInList(tx, hostsOf(to), id, targetSort);
    if (restore) return;
    const sort = targetSort - countForeignAhead(tx, hostPlaces, id);
    addQueue('terminal', 'move', { id, targetGroupId, targetSort: sort, type: 'terminal' }, tx);
  });
}

/** For hosts that were merged into the same host from the cloud, the new id by the old one. */
const successors = new Map<string, string>();

export function noteSuccessor(id: string, by: string): void {
  successors.set(id, by);
  // This id is in use again, so it must not lead to another host.
  successors.delete(by);
}

/** Reads a host. If it was merged into another record, that one is read, so that open tabs go on working. */
export function getHost(id: string): SavedHost {
  let current = id;
  for (let next = successors.get(id); next; next = successors.get(next)) current = next;
  return readHost(requireHandle('dataSource'), current);
}

export function readHost(tx: Transaction, id: string): SavedHost {
  const row = findRow(tx, Terminal, id);
  if (!row) throw new Refusal(say('HOST_GONE'));
  const { groupId, ...host } = row;
  const group = groupId === null ? undefined : findRow(tx, TermGroup, groupId);
  return { ...host, group: group ? toGroup(group) : null };
}

/** Callers name the top level by null, undefined, '' or '0'. */
const namedGroup = (id: string | null | undefined) => (id && id !== '0' ? id : null);

/**
 * The fields that are stored as they were given. Callers may send a whole saved host back, but can't set its
 * other fields. The proxy or jump host that isn't in use keeps its value.
 */
function storedFields(fields: HostFields) {
  const { name, host, port, osType, auType, user, pass, privateKey, passphrase, credentialId } = fields;
  const { proxyType, mapDrive, videoAudio, remark, homeDir } = fields;
  const login = { auType, user, pass, privateKey, passphrase, credentialId };
  const given = { name, host, port, osType, ...login, proxyType, mapDrive, videoAudio, remark, homeDir };
  const route = osType === HostSystem.linux ? proxyType : HostRoute.direct;
  return {
    ...(given satisfies Record<Exclude<keyof HostFields, SettledField>, unknown>),
    ...(route === HostRoute.proxy ? { proxyId: fields.proxyId } : {}),
    ...(route === HostRoute.jumpHost ? { jumpId: fields.jumpId } : {}),
  };
}
