import { and, eq, ne } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { MissingRecord, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { SavedProxy } from '../../entity/proxy';
import { Terminal } from '../../entity/terminal';
import { ROUTE } from '../../rules/changed_fields';
import { plainAddress } from '../../rules/typed_address';
import { HostRoute } from '../../types/saved_host';
import { type ProxyFields, ProxyProtocol, type ProxyRecord } from '../../types/saved_proxy';
import { addQueue, queueUpdate } from '../cloud/queue';
import type { Transaction } from '../database/open';
import { findRow, saveRow, updateRow } from '../database/rows';
import type { ProxyServer } from './proxy_socket';

/**
 * Saves a proxy. If a person enters an address that another proxy has, it is refused as a mistake; a file or
 * another device may bring such a proxy. If one has the given id already, it is replaced.
 */
export function addProxy(given: ProxyFields, givenId?: string, restore = false): void {
  const fields = fieldsToSave(given, restore);
  requireHandle('dataSource').transaction((tx) => {
    if (!givenId) requireNewAddress(tx, fields);
    const id = givenId || newId();
    saveRow(tx, SavedProxy, { id, ...fields });
    if (!restore) addQueue('proxy', 'insert', readProxy(tx, id), tx);
  });
}

export function updateProxy(id: string, given: ProxyFields, restore = false): void {
  const fields = fieldsToSave(given, restore);
  requireHandle('dataSource').transaction((tx) => {
    const saved = readProxy(tx, id);
    const isMoved = fields.host !== saved.host || fields.port !== saved.port;
    if (!restore && isMoved) requireNewAddress(tx, fields, id);
    updateRow(tx, SavedProxy, id, fields);
    if (!restore) queueUpdate(tx, 'proxy', saved, readProxy(tx, id));
  });
}

/**
 * Deletes a proxy. Hosts that used it connect directly from now on. AI providers keep its id, and fail until
 * the person has chosen, since a key that is used from the wrong country or network may be blocked for good.
 * A deletion from another device is ignored if a host here has come to use the proxy, or if the proxy was
 * changed here since.
 */
export function deleteProxy(id: string, restore = false, changed: string[] = []): void {
  requireHandle('dataSource').transaction((tx) => {
    const proxy = readProxy(tx, id);
    const isUser = usesProxy(id);
    const users = tx.select().from(Terminal).where(isUser).all();
    if (restore && (changed.length > 0 || users.length > 0)) return;
    const direct = { proxyType: HostRoute.direct, proxyId: '' };
    tx.update(Terminal).set(direct).where(isUser).run();
    for (const host of users) queueUpdate(tx, 'terminal', host, { ...host, ...direct }, ROUTE);
    tx.delete(SavedProxy).where(eq(SavedProxy.id, id)).run();
    if (!restore) addQueue('proxy', 'delete', { id, proxy }, tx);
  });
}

const usesProxy = (id: string) => and(eq(Terminal.proxyType, HostRoute.proxy), eq(Terminal.proxyId, id));

export function isProxyUsed(id: string): boolean {
  const user = requireHandle('dataSource').select({ id: Terminal.id }).from(Terminal).where(usesProxy(id));
  return user.get() !== undefined;
}

export function listProxies(): ProxyRecord[] {
  return requireHandle('dataSource').select().from(SavedProxy).orderBy(SavedProxy.id).all();
}

export function readProxy(database: Transaction, id: string): ProxyRecord {
  const proxy = findRow(database, SavedProxy, id);
  if (!proxy) throw new MissingRecord(say('PROXY_GONE'));
  return proxy;
}

const TYPES: Record<number, ProxyServer['type']> = {
  [ProxyProtocol.http]: 'http',
  [ProxyProtocol.https]: 'https',
  [ProxyProtocol.socks5]: 'socks5',
};

/** The proxy in the form that is used to connect through it. */
export function toServer({ protocol, host, port, user, pass }: ProxyRecord): ProxyServer {
  const type = TYPES[protocol];
  if (!type) throw new Refusal(say('PROXY_PROTOCOL_INVALID'));
  return { type, host, port, username: user, password: pass };
}

/** The fields as they are stored. A record from another device keeps its address as it is. */
function fieldsToSave(given: ProxyFields, restore: boolean): ProxyFields {
  const { name, host, port } = given;
  if (!name) throw new Refusal(say('PROXY_NAME_MISSING'));
  if (!host) throw new Refusal(say('PROXY_ADDRESS_MISSING'));
  if (!port) throw new Refusal(say('PROXY_PORT_MISSING'));
  return restore ? given : { ...given, host: plainAddress(host) };
}

function requireNewAddress(tx: Transaction, { host, port }: ProxyFields, self = ''): void {
  const same = and(eq(SavedProxy.host, host), eq(SavedProxy.port, port), ne(SavedProxy.id, self));
  const other = tx.select({ id: SavedProxy.id }).from(SavedProxy).where(same).get();
  if (other) throw new Refusal(say('PROXY_EXISTS'));
}
