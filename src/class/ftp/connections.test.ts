/*
 * Drives the FTP connection and group services from outside, as a caller would, and checks what
 * ends up in the tree, in the queue of changes and in the list of recent connections. Each test
 * works on handles opened just before it, so ids such as `a` and `g` can be used again in the next
 * one. Failures come back as results with an error text, and the tests compare that text word for
 * word. The last test swaps the handles halfway to play a second installation.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { common, requireHandle } from '../../common/common';
import { Ftp } from '../../services/ftp';
import { FtpGroup } from '../../services/ftp_group';
import { Proxy as Proxies } from '../../services/proxy';
import type { Shell } from '../../shell/types';
import type { FtpFields, FtpNode } from '../../types/saved_ftp';
import { restoreChange } from '../cloud/restore';
import { listRecentConnectionIds, recordRecentConnection } from '../hosts/recent_connections';

let data: Handles;
beforeEach(() => {
  data = openHandles();
});
// Reads `data` only when it runs, so it closes the handles that a test has put there in the
// meantime.
afterEach(() => data.close());

/**
 * Valid as it stands, so a refusal is due to the one field that a case changes. It names no
 * time-out.
 */
const fields: FtpFields = {
  ...{ name: 'site', host: 'ftp.test', port: 21, user: 'web', pass: 'secret', anonymous: 0, secure: 0 },
  ...{ keepAlive: 0, keepAliveInterval: 15, ipProtocol: 0, proxyType: 0 },
};
/**
 * The id doubles as the name, so the outlines below show ids.
 */
const add = (id: string, groupId = '') => Ftp.add({ ...fields, name: id, groupId }, id);

const error = async (result: Promise<{ ok: boolean; error?: string }>) => (await result).error;

/** The whole tree as text; what a group holds is in brackets. */
async function outline(): Promise<string> {
  const listed = await Ftp.list();
  if (!listed.ok) throw new Error(listed.error);
  // A group without content has an empty list, which still counts as children: it is shown as `H
  // ()`.
  const line = (nodes: FtpNode[]): string =>
    nodes.map((node) => (node.children ? `${node.name} (${line(node.children)})` : node.name)).join(', ');
  return line(listed.data);
}

test('a connection is saved only when a session could be opened from it', async () => {
  const cases: [change: Partial<FtpFields>, refusal: string | undefined][] = [
    [{ name: '' }, '请输入名称'],
    [{ host: '' }, '请填写主机地址'],
    [{ port: 0 }, '请填写端口'],
    [{ user: '' }, '请填写用户名'],
    [{ pass: '' }, '请填写密码'],
    [{ secure: '1' as never }, '请选择正确的加密类型'],
    [{ keepAlive: 2 }, '请选择是否保持连接'],
    [{ keepAliveInterval: undefined }, '请填写心跳间隔'],
    [{ ipProtocol: 3 }, '请选择正确的 IP 协议版本'],
    [{ proxyType: undefined }, '请选择正确的代理类型'],
    [{ proxyType: 1, proxyId: '' }, '请选择代理'],
    [{ proxyType: 1, proxyId: 'none' }, '此代理已不存在'],
    [{ groupId: 'none' }, '此分组已不存在'],
  ];
  // Without a saved connection, each update would be refused because its id is unknown, before the
  // fields are checked.
  await add('saved');
  for (const [change, refusal] of cases) {
    expect(await error(Ftp.add({ ...fields, ...change }))).toBe(refusal);
    expect(await error(Ftp.update('saved', { ...fields, ...change }))).toBe(refusal);
  }
  expect(await error(Ftp.update('none', fields))).toBe('此连接已不存在');
  expect(await error(Ftp.get('none'))).toBe('此连接已不存在');
  // The tree looks for the position first, hence other words than for `get` and `update`.
  expect(await error(Ftp.delete('none'))).toBe('排序记录不存在');
  expect(await outline()).toBe('saved');
});

test('an anonymous login keeps no name and no password, and whoever names none is not anonymous', async () => {
  const added = await Ftp.add({ ...fields, anonymous: 1 }, 'a');
  expect(added).toMatchObject({ data: { id: 'a', user: 'anonymous', pass: '', timeout: 15 } });
  expect(await error(Ftp.update('a', { ...fields, pass: '' }))).toBe('请填写密码');
  await Ftp.update('a', { ...fields, anonymous: undefined, timeout: 40 });
  expect(await Ftp.get('a')).toMatchObject({ data: { anonymous: 0, user: 'web', pass: 'secret' } });
  // Reads the column directly, since the service gives back the password in plain text.
  const stored = requireHandle('dataSource').$client.prepare('SELECT pass FROM ftp_connections').pluck();
  expect(stored.get()).not.toContain('secret');
  expect(data.queued().at(-1)).toMatchObject({
    table: 'ftp_connection',
    action: 'update',
    value: { id: 'a', user: 'web', pass: 'secret', timeout: 40 },
  });
});

test('connections and groups share one order, and a deleted group takes along all that is below it', async () => {
  await add('a');
  await FtpGroup.add('', 'g', 'g');
  await FtpGroup.add('g', 'h', 'h');
  await add('b', 'h');
  await add('c', 'g');
  expect(await outline()).toBe('a, g (h (b), c)');
  await Ftp.move('c', 'ftp', '', 1);
  expect(data.queued().at(-1)).toMatchObject({ table: 'ftp_connection', action: 'move', value: { id: 'c' } });
  await FtpGroup.update('h', 'H');
  await Ftp.update('a', { ...fields, name: 'a', groupId: 'g' });
  // `h` was updated without naming a parent, which has taken it out of `g` to the top level, along
  // with `b`.
  expect(await outline()).toBe('c, g (a), H (b)');
  expect(await error(Ftp.move('g', 'group', 'g', 1))).toBe('不能将分组移动到自身或其子分组下');
  const store = requireHandle('deviceStore');
  for (const id of ['a', 'b', 'c']) recordRecentConnection(store, 'ftp', id);
  // Takes `a` along, which has moved into `g`, but not `H`, which has left it.
  await FtpGroup.delete('g');
  await Ftp.delete('b');
  expect(await outline()).toBe('c, H ()');
  expect(listRecentConnectionIds(store, 'ftp')).toEqual(['c']);
  expect(data.queued().map(({ action, value }) => `${action} ${value.id}`)).toEqual(
    expect.arrayContaining(['delete a', 'delete g', 'delete b']),
  );
});

test('a connection from another device stays, though its proxy and its group are gone', async () => {
  // The same values are refused when a user saves them here. From another device, the lost group
  // turns into the top level, while the id of the lost proxy is kept.
  const value = { ...fields, id: 'a', groupId: 'gone', proxyType: 1, proxyId: 'gone' };
  for (const Action of ['insert', 'update'] as const) {
    restoreChange({ TableName: 'ftp_connection', ExtId: 'a', Action, Value: JSON.stringify(value) });
    expect(await Ftp.get('a')).toMatchObject({ data: { groupId: '', proxyId: 'gone' } });
  }
  expect(await outline()).toBe('site');
  // A restored change must not be queued again, or it would go back to the devices it came from.
  expect(data.queued()).toEqual([]);
});

test('a file brings connections with their groups and proxies to another installation', async () => {
  let file = '';
  // Must be called again after the handles change, because the path lies in their `userData`.
  const letChooseFile = () => {
    file = join(data.userData, 'export.json');
    const dialogs = { saveFile: async () => file, chooseFiles: async () => [file] };
    common.shell = dialogs as unknown as Shell;
  };
  const openOther = () => {
    data.close();
    data = openHandles();
    letChooseFile();
  };
  letChooseFile();
  await Proxies.add('proxy', 'proxy', 1080, 2, '', '', 'p');
  await FtpGroup.add('', 'g', 'g');
  await FtpGroup.add('g', 'h', 'h');
  await Ftp.add({ ...fields, groupId: 'h', proxyType: 1, proxyId: 'p', timeout: 7 }, 'a');
  expect(await error(Ftp.exportFile())).toBeUndefined();
  const exported = JSON.parse(readFileSync(file, 'utf8'));
  expect(Object.keys(exported)).toEqual(['proxies', 'groups', 'connections']);
  // The refused connection comes first, to show that the import goes on to the next one.
  exported.connections.unshift({ ...exported.connections[0], id: 'b', groupId: 'none' });
  // The import has to sort parents before children itself, whatever order the file has.
  exported.groups.reverse();

  openOther();
  writeFileSync(file, JSON.stringify(exported));
  const row = { host: 'ftp.test', port: 21 };
  expect(await Ftp.importFile()).toEqual({
    ok: true,
    data: [
      { ...row, status: false, message: '此分组已不存在' },
      { ...row, status: true, message: '' },
    ],
  });
  expect(await outline()).toBe('g (h (site))');
  expect(await Ftp.get('a')).toMatchObject({ data: { pass: 'secret', proxyId: 'p', timeout: 7 } });

  openOther();
  writeFileSync(file, JSON.stringify({ ...exported, connections: [] }));
  expect(await error(Ftp.importFile())).toBe('至少要导入一个连接');
  // The empty list is refused before anything is saved, so the proxy in the file isn't added
  // either.
  expect(await Proxies.list()).toEqual({ ok: true, data: [] });
});
