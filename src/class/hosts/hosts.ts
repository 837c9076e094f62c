import { eq } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import { LOGIN_FIELDS, ROUTE } from '../../rules/changed_fields';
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

/** What callers send and the row doesn't take just as it comes. */
type SettledField = 'groupId' | 'iconName' | 'proxyId' | 'jumpId';

/** A given id keeps a record that comes from a file or another device; a saved host of that id is replaced. */
export function addHost(given: HostFields, givenId?: string, restore = false): SavedHost {
  return requireHandle('dataSource').transaction((tx) => {
    requireAddress(given);
    const fields = restore ? { ...given, groupId: groupOrTop(tx, given.groupId) } : given;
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

/** The fields stay even when the group that they name can't be had. */
export function updateHost(id: string, given: HostFields, restore = false): void {
  const database = requireHandle('dataSource');
  const fields = restore ? { ...given, groupId: groupOrTop(database, given.groupId) } : given;
  const groupId = database.transaction((tx) => {
    requireAddress(fields);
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

/** `before` is the host as it was saved; `following` as in `queueUpdate`. */
export function queueHostUpdate(tx: Transaction, before: SavedHost, following?: string[]): void {
  queueUpdate(tx, 'terminal', withGroupId(tx, before), withGroupId(tx, readHost(tx, before.id)), following);
}

/** A host that has taken the login of a deleted credential over goes on naming that, until it gets another one. */
const hasLoginOf = (fields: HostFields, saved: SavedHost) =>
  (['auType', 'user', 'pass', 'privateKey', 'passphrase'] as const).every(
    (name) => (fields[name] ?? '') === (saved[name] ?? ''),
  );

/** The name of another account's group is nothing for the account of the host. */
function withGroupId(tx: Transaction, { group, ...host }: SavedHost) {
  const isKnown = group !== null && ownerOf(tx, group.id) === ownerOf(tx, host.id);
  return { ...host, group: isKnown ? group : null, groupId: group?.id };
}

/** What another device knew of a host that it has deleted. */
export interface HostDeletion {
  /** The hosts that it has seen behind this one. */
  users?: string[];
  /** What has been changed here since, and the other device hadn't heard of. */
  changed?: string[];
}

/** Another device knew of neither what has been changed here since nor of a new host behind this one: then it stays. */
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

/** Hosts lose a shared login or a proxy by its deletion, too. */
const isChosen = ({ proxyType }: SavedHost, changed: string) =>
  !LOGIN_FIELDS.includes(changed) && (proxyType !== HostRoute.direct || !ROUTE.includes(changed));

/** The position counts from 0; one that doesn't exist is the end. */
export function moveHost(
  id: string,
  targetGroupId: string | null | undefined,
  targetSort: number,
  restore = false,
): void {
  requireHandle('dataSource').transaction((tx) => {
    const from = readHost(tx, id).group?.id ?? null;
    const to = restore ? groupOrTop(tx, targetGroupId) : namedGroup(targetGroupId);
    // The order of the list comes from elsewhere as a whole.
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

/** The records that others have become, when the cloud had the same ones. */
const successors = new Map<string, string>();

export function noteSuccessor(id: string, by: string): void {
  successors.set(id, by);
  // It may have been another one's name before.
  successors.delete(by);
}

/** Whoever has a host open goes on with the record that it has become. */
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

/** Callers name the top level in every way there is. */
const namedGroup = (id: string | null | undefined) => (id && id !== '0' ? id : null);

/**
 * What goes into the row as it was given. Callers may send a whole saved host back; the rest of it is not theirs to
 * set. The ways to the server that are not in use keep what they were.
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
