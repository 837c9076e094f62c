import { newId, requireHandle } from '../../common/common';
import { messageOf, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { FtpConnection } from '../../entity/ftp';
import { plainAddress } from '../../rules/typed_address';
import { type FtpFields, FtpLogin, FtpRoute, type SavedFtpConnection } from '../../types/saved_ftp';
import { addQueue, queueUpdate } from '../cloud/queue';
import type { Transaction } from '../database/open';
import { findRow, saveRow, updateRow } from '../database/rows';
import { removeRecentConnections } from '../hosts/recent_connections';
import { readProxy } from '../proxy/saved_proxies';
import { checkAccess } from './access_checks';
import { ftpTree } from './connection_tree';

/**
 * Saves a connection. One that has the given id is replaced; it stays where it is, or goes last in its new
 * group.
 */
export function addFtpConnection(fields: FtpFields, givenId?: string, restore = false): SavedFtpConnection {
  return requireHandle('dataSource').transaction((tx) => {
    const checked = checkFields(tx, fields, restore);
    const id = givenId || newId();
    const groupId = ftpTree.groupFor(tx, fields.groupId, restore);
    const proxyId = checked.proxyType === FtpRoute.proxy ? checked.proxyId : null;
    saveRow(tx, FtpConnection, { ...checked, id, groupId, proxyId });
    ftpTree.settle(tx, id, groupId);
    const saved = readFtpConnection(tx, id);
    if (!restore) addQueue('ftp_connection', 'insert', saved, tx);
    return saved;
  });
}

export function updateFtpConnection(id: string, fields: FtpFields, restore = false): void {
  requireHandle('dataSource').transaction((tx) => {
    const saved = findRow(tx, FtpConnection, id);
    if (!saved) throw new Refusal(say('FTP_CONNECTION_GONE'));
    const groupId = ftpTree.groupFor(tx, fields.groupId, restore);
    const change = { ...checkFields(tx, fields, restore), groupId };
    ftpTree.resettle(tx, 'ftp', id, groupId);
    updateRow(tx, FtpConnection, id, change);
    if (!restore) queueUpdate(tx, 'ftp_connection', saved, { id, ...change });
  });
}

export function deleteFtpConnection(id: string, restore = false): void {
  requireHandle('dataSource').transaction((tx) => {
    ftpTree.delete(tx, id);
    if (!restore) addQueue('ftp_connection', 'delete', { id }, tx);
  });
  forgetDeleted([id], '连接');
}

/** Deletes a group with everything below it, connections included. */
export function deleteFtpGroup(id: string, restore = false): void {
  forgetDeleted(ftpTree.deleteGroup(id, restore), '分组');
}

export const getFtpConnection = (id: string) => readFtpConnection(requireHandle('dataSource'), id);

function readFtpConnection(tx: Transaction, id: string): SavedFtpConnection {
  const connection = findRow(tx, FtpConnection, id);
  if (!connection) throw new Refusal(say('FTP_CONNECTION_GONE'));
  return connection;
}

/**
 * Checks the fields, and gives those that are stored. A connection from another device may come without its
 * proxy, which has been deleted since: it stays, and asks for another proxy when it is used.
 */
function checkFields(tx: Transaction, fields: FtpFields, restore: boolean) {
  if (!fields.name) throw new Refusal(say('NAME_MISSING'));
  checkAccess(fields);
  const { name, port, secure, timeout, keepAlive, keepAliveInterval, ipProtocol, remark } = fields;
  const { proxyType = FtpRoute.direct, proxyId } = fields;
  if (proxyType === FtpRoute.proxy && !restore) readProxy(tx, proxyId ?? '');
  const isAnonymous = fields.anonymous === FtpLogin.anonymous;
  const login = isAnonymous
    ? { anonymous: FtpLogin.anonymous, user: 'anonymous', pass: '' }
    : { anonymous: FtpLogin.user, user: fields.user, pass: fields.pass };
  const access = {
    // What another device has stored stays as it is.
    host: restore ? fields.host : plainAddress(fields.host),
    port,
    secure,
    timeout,
    keepAlive,
    keepAliveInterval,
    ipProtocol,
    proxyType,
    proxyId,
  };
  const checked = { name, ...login, ...access, remark };
  return checked satisfies Record<Exclude<keyof FtpFields, 'groupId'>, unknown>;
}

/**
 * Forgets what this device remembers of deleted connections. Nobody sees that, so a failure is no reason to
 * call the deletion failed.
 */
function forgetDeleted(ids: string[], deleted: '连接' | '分组'): void {
  try {
    removeRecentConnections(requireHandle('deviceStore'), 'ftp', ids);
  } catch (error) {
    console.warn(`清理已删除 FTP ${deleted}的最近连接记录失败: ${messageOf(error)}`);
  }
}
