/** What a saved host must hold. Each check throws what the person has to mend first. */
import { and, eq, sql } from 'drizzle-orm';
import { Refusal } from '../../common/errors';
import { Terminal } from '../../entity/terminal';
import { HostAuth, type HostFields, HostRoute, HostSystem, type SavedHost } from '../../types/saved_host';
import { ProxyProtocol } from '../../types/saved_proxy';
import { madeOnce } from '../database/made_once';
import type { Transaction } from '../database/open';
import { findRow } from '../database/rows';
import { readProxy } from '../proxy/saved_proxies';

export function requireAddress({ name, host, port }: HostFields): void {
  if (!name) throw new Refusal('终端名称不能为空');
  if (!host) throw new Refusal('服务器地址不能为空');
  if (!port) throw new Refusal('服务器端口不能为空');
}

/** `saved` is what the host has held so far, if the fields are for one that exists. */
export function checkLogin(tx: Transaction, fields: HostFields, saved?: SavedHost): void {
  const { osType, auType, user, pass } = fields;
  if (osType !== HostSystem.linux && osType !== HostSystem.windows) throw new Refusal('系统类型错误');
  if (osType === HostSystem.windows) {
    if (!user) throw new Refusal('用户名不能为空');
    if (!pass) throw new Refusal('密码不能为空');
    return;
  }
  switch (auType) {
    case HostAuth.password:
    case HostAuth.privateKey:
      if (!user) throw new Refusal('用户名不能为空');
      if (!isSameLogin(fields, saved) && isKnown(tx, fields, user))
        throw new Refusal('同用户的地址和端口的终端已存在');
      return;
    case HostAuth.credential:
      if (!fields.credentialId) throw new Refusal('凭证ID不可为空');
      return;
    default:
      throw new Refusal('认证方式错误');
  }
}

/** Hosts may share a login that they took over from a deleted credential; each can still be edited. */
const isSameLogin = ({ host, port, user }: HostFields, saved?: SavedHost) =>
  host === saved?.host && port === saved.port && user === saved.user;

function isKnown(tx: Transaction, { host, port }: HostFields, user: string): boolean {
  const find = madeOnce(tx, 'host of a login', () => {
    const same = and(
      eq(Terminal.host, sql.placeholder('host')),
      eq(Terminal.port, sql.placeholder('port')),
      eq(Terminal.user, sql.placeholder('user')),
    );
    return tx.select({ id: Terminal.id }).from(Terminal).where(same).prepare();
  });
  return find.get({ host, port, user }) !== undefined;
}

/** A jump host that is yet to come, as in an import, can't be looked up. */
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
      if (!fields.proxyId) throw new Refusal('代理ID不可为空');
      if (readProxy(tx, fields.proxyId).protocol !== ProxyProtocol.socks5)
        throw new Refusal('SSH协议仅支持Socks5代理');
      return;
    case HostRoute.jumpHost:
      if (jumpHost === 'saved') checkJumpHost(tx, fields.jumpId, self);
      return;
    default:
      throw new Refusal('代理方式错误');
  }
}

function checkJumpHost(tx: Transaction, jumpId: string | undefined, self?: string): void {
  if (!jumpId) throw new Refusal('跳板ID不可为空');
  const jump = findRow(tx, Terminal, jumpId);
  if (!jump) throw new Refusal('终端不存在');
  if (jumpId === self) throw new Refusal('不能使用自己作为跳板机');
  if (jump.osType !== HostSystem.linux) throw new Refusal('跳板必须是SSH终端');
}
