/** Checks of a saved host's fields. Each throws a message about what the person has to correct. */
import { and, eq, sql } from 'drizzle-orm';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { Terminal } from '../../entity/terminal';
import { HostAuth, type HostFields, HostRoute, HostSystem, type SavedHost } from '../../types/saved_host';
import { ProxyProtocol } from '../../types/saved_proxy';
import { madeOnce } from '../database/made_once';
import type { Transaction } from '../database/open';
import { findRow } from '../database/rows';
import { readProxy } from '../proxy/saved_proxies';

export function requireAddress({ name, host, port }: HostFields): void {
  if (!name) throw new Refusal(say('HOST_NAME_MISSING'));
  if (!host) throw new Refusal(say('HOST_ADDRESS_MISSING'));
  if (!port) throw new Refusal(say('HOST_PORT_MISSING'));
}

/** `saved` is the host as it is saved, if it exists already. */
export function checkLogin(tx: Transaction, fields: HostFields, saved?: SavedHost): void {
  const { osType, auType, user, pass } = fields;
  if (osType !== HostSystem.linux && osType !== HostSystem.windows)
    throw new Refusal(say('HOST_SYSTEM_INVALID'));
  if (osType === HostSystem.windows) {
    if (!user) throw new Refusal(say('USER_MISSING'));
    if (!pass) throw new Refusal(say('PASSWORD_MISSING'));
    return;
  }
  switch (auType) {
    case HostAuth.password:
    case HostAuth.privateKey:
      if (!user) throw new Refusal(say('USER_MISSING'));
      if (!isSameLogin(fields, saved) && hostsOfLogin(tx, fields, user).some((one) => isSameWay(one, fields)))
        throw new Refusal(say('HOST_EXISTS'));
      return;
    case HostAuth.credential:
      if (!fields.credentialId) throw new Refusal(say('CHOOSE_CREDENTIAL'));
      return;
    default:
      throw new Refusal(say('AUTH_INVALID'));
  }
}

/**
 * Whether the login is the same as before. Two hosts may have the same login after a credential was deleted,
 * and each of them can still be edited.
 */
const isSameLogin = (fields: HostFields, saved?: SavedHost) =>
  fields.host === saved?.host &&
  fields.port === saved.port &&
  fields.user === saved.user &&
  isSameWay(fields, saved);

type Way = Pick<HostFields, 'proxyType' | 'proxyId' | 'jumpId'>;

/** Behind another proxy or jump host, the same address can be another machine. */
const isSameWay = (one: Way, other: Way) => wayOf(one) === wayOf(other);

function wayOf({ proxyType, proxyId, jumpId }: Way): string {
  if (proxyType === HostRoute.proxy) return `proxy ${proxyId}`;
  return proxyType === HostRoute.jumpHost ? `jump host ${jumpId}` : '';
}

/** The saved hosts with this user and address, whatever their route. */
export function hostsOfLogin(tx: Transaction, { host, port }: HostFields, user: string) {
  const find = madeOnce(tx, 'hosts of a login', () => {
    const same = and(
      eq(Terminal.host, sql.placeholder('host')),
      eq(Terminal.port, sql.placeholder('port')),
      eq(Terminal.user, sql.placeholder('user')),
    );
    const { id, proxyType, proxyId, jumpId } = Terminal;
    return tx.select({ id, proxyType, proxyId, jumpId }).from(Terminal).where(same).prepare();
  });
  return find.all({ host, port, user });
}

/**
 * Checks the proxy or jump host. During an import the jump host may not be saved yet, so it can't be looked
 * up.
 */
export function checkRoute(
  tx: Transaction,
  fields: HostFields,
  jumpHost: 'saved' | 'to come',
  self?: string,
): void {
  if (fields.osType === HostSystem.windows) return;
  switch (fields.proxyType) {
    case HostRoute.direct:
      return;
    case HostRoute.proxy:
      if (!fields.proxyId) throw new Refusal(say('CHOOSE_PROXY'));
      if (readProxy(tx, fields.proxyId).protocol !== ProxyProtocol.socks5)
        throw new Refusal(say('SSH_NEEDS_SOCKS5'));
      return;
    case HostRoute.jumpHost:
      if (jumpHost === 'saved') checkJumpHost(tx, fields.jumpId, self);
      return;
    default:
      throw new Refusal(say('ROUTE_INVALID'));
  }
}

function checkJumpHost(tx: Transaction, jumpId: string | undefined, self?: string): void {
  if (!jumpId) throw new Refusal(say('CHOOSE_JUMP_HOST'));
  const jump = findRow(tx, Terminal, jumpId);
  if (!jump) throw new Refusal(say('JUMP_HOST_GONE'));
  if (jumpId === self) throw new Refusal(say('JUMP_HOST_IS_ITSELF'));
  if (jump.osType !== HostSystem.linux) throw new Refusal(say('JUMP_HOST_NOT_SSH'));
}
