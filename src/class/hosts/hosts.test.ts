/*
 * Checks the rules for saved hosts, their groups and shared credentials through the services, on a
 * store opened anew for each test. `add` throws when a host is refused, so that a failed set-up
 * can't pass unnoticed, while `error` reduces a call to its message. `outline` turns the tree into
 * a line of numbers and names per list, which is how the tests see order and nesting. Several
 * tests also read `data.queued()`, the changes waiting to be sent: a refused change must not
 * appear there, nor one that came from the cloud.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { asInPage } from '../../../test/peers/as_in_page';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { requireHandle } from '../../common/common';
import { TerminalCredential } from '../../services/term_credential';
import { TermGroup } from '../../services/term_group';
import { Terminal } from '../../services/terminal';
import type { HostFields, HostGroupNode, HostTree, ListedHost, SavedHost } from '../../types/saved_host';
import { getLastDirectory, rememberDirectory } from '../settings/directory_state';
import { listRecentConnectionIds, recordRecentConnection } from './recent_connections';

let data: Handles;
beforeEach(() => {
  data = openHandles();
});
afterEach(() => data.close());

/**
 * A complete host with a direct connection and a password. The cases below change single fields of
 * it, so it has to stay acceptable by itself.
 */
const web: HostFields = {
  name: 'web',
  host: '10.0.0.1',
  port: 22,
  osType: 0,
  auType: 0,
  user: 'root',
  pass: 'secret',
  proxyType: 0,
};
/**
 * Uses the name as the address too, so that hosts with different names aren't taken for the same
 * server.
 */
const named = (name: string, more: Partial<HostFields> = {}): HostFields => ({
  ...web,
  name,
  host: name,
  ...more,
});

async function add(fields: HostFields, id?: string): Promise<SavedHost> {
  const added = await Terminal.add(fields, id);
  if (!added.ok) throw new Error(added.error);
  return added.data;
}

async function tree() {
  const listed = await Terminal.list();
  if (!listed.ok) throw new Error(listed.error);
  return asInPage(listed.data) as HostTree;
}

/** The names and numbers in every list of the tree, so that a wrong number shows at once. */
async function outline(): Promise<Record<string, string>> {
  const { groups, ungroupedTerminals } = await tree();
  const lists: Record<string, string> = {};
  const line = (rows: { name: string; sort: number }[]) =>
    rows.map((row) => `${row.sort} ${row.name}`).join(', ');
  // Lists are stored under the name of their group, so the group names in a test must differ; ''
  // is the top level. Groups come before hosts: `1 a | 1 host` is a list with one of each, and an
  // empty group gives ''.
  const walk = (name: string, children: HostGroupNode[], hosts: ListedHost[]) => {
    lists[name] = [line(children), line(hosts)].filter(Boolean).join(' | ');
    for (const group of children) walk(group.name, group.children, group.terminals);
  };
  walk('', groups, ungroupedTerminals);
  return lists;
}

/**
 * The message of a refused call, or undefined when it succeeded.
 */
const error = async (result: Promise<{ ok: boolean; error?: string }>) => (await result).error;
/**
 * Asks the database itself, past the services. `pluck` returns the bare number instead of a row.
 */
const rowCount = () =>
  requireHandle('dataSource').$client.prepare('SELECT count(*) FROM terminals').pluck().get();

test('a new host takes the usual values and lies encrypted in the file', async () => {
  const saved = await add({ ...web, privateKey: 'a key' });
  expect(saved).toMatchObject({
    iconName: 'server',
    homeDir: '/',
    proxyId: '0',
    jumpId: '0',
    sort: 1,
    group: null,
  });
  expect(await Terminal.get(saved.id)).toEqual({ ok: true, data: saved });
  // The tree has no secrets, since deciphering thousands of them would take noticeably long.
  expect(JSON.stringify(await tree())).not.toMatch(/secret|a key/);
  // The row as it lies in the database, before anything is deciphered.
  const stored = requireHandle('dataSource').$client.prepare('SELECT * FROM terminals').get();
  // The stored password starts with 32 hexadecimal digits and a colon. An empty passphrase stays
  // empty, so it can be told from a set one without deciphering.
  expect(stored).toMatchObject({ pass: expect.stringMatching(/^[0-9a-f]{32}:/), passphrase: '' });
  expect(JSON.stringify(stored)).not.toContain('a key');
  // Unlike the tree, the flat list does contain the deciphered key, and it uses the column names
  // of the database.
  expect(await Terminal.flatList()).toMatchObject({
    data: [{ id: saved.id, private_key: 'a key', group_id: null, au_type: 0 }],
  });
});

test('what is wrong with a host is said, and nothing of it is stored', async () => {
  await TerminalCredential.add('shared', 0, 'root', 'secret', '', '', 'credential');
  // The kinds of login and route are out of range, yet the host is accepted: with `osType` 1 they
  // aren't checked. It serves below as a jump host of the wrong system.
  const windows = await add(named('windows', { osType: 1, auType: 9, proxyType: 9 }));
  const taken = await add(web);
  const other = await add(named('other'));
  // Counted after the set-up, so that any change queued by a refused call shows up.
  const before = data.queued().length;

  const cases: [Partial<HostFields>, string][] = [
    [{ name: '', host: '' }, '请输入服务器名称'],
    [{ host: '' }, '请输入服务器地址'],
    [{ port: Number.NaN }, '请输入服务器端口'],
    [{ osType: 2 }, '系统类型错误'],
    [{ auType: 3 }, '认证方式错误'],
    [{ user: '' }, '请输入用户名'],
    [{ host: '10.0.0.1' }, '已有用户名、地址和端口都相同的服务器'],
    [{ host: '10。0。０．1' }, '已有用户名、地址和端口都相同的服务器'],
    [{ auType: 2 }, '请选择登录凭证'],
    [{ proxyType: 3 }, '代理方式错误'],
    [{ proxyType: 1 }, '请选择代理'],
    [{ proxyType: 1, proxyId: 'none' }, '此代理已不存在'],
    [{ proxyType: 2, jumpId: '' }, '请选择跳板机'],
    [{ proxyType: 2, jumpId: 'none' }, '跳板机已被删除，请为此服务器选择其他连接方式'],
    [{ proxyType: 2, jumpId: windows.id }, '跳板机必须是 SSH 服务器'],
    [{ osType: 1, pass: '' }, '请输入密码'],
  ];
  for (const [wrong, message] of cases) {
    expect(await error(Terminal.add(named('new', wrong)))).toBe(message);
    // An update has to refuse the same input with the same words as an addition.
    expect(await error(Terminal.update(other.id, named('other', wrong)))).toBe(message);
  }
  expect(await error(Terminal.add(named('new', { groupId: 'none' })))).toBe('此分组已不存在');
  expect(await error(Terminal.update('none', web))).toBe('此服务器已不存在');
  expect(await error(Terminal.update(taken.id, { ...web, proxyType: 2, jumpId: taken.id }))).toBe(
    '服务器不能作为自己的跳板机',
  );
  // The three hosts are `windows`, `taken` and `other`. None of the refused calls added a row or
  // queued a change.
  expect([rowCount(), data.queued().length]).toEqual([3, before]);
  // During an import a host may come before its jump host.
  expect(await add(named('early', { proxyType: 2, jumpId: 'later' }), 'given')).toMatchObject({
    jumpId: 'later',
  });
});

test('one address behind two jump hosts is two servers, and behind one of them the same one', async () => {
  const [north, south] = [await add(named('north')), await add(named('south'))];
  // Same user, address and port as `web`, so the jump host is the one thing that tells these
  // servers apart.
  const behind = (jump: SavedHost) => ({ ...web, proxyType: 2, jumpId: jump.id });
  await add(web);
  await add(behind(north));
  const other = await add(behind(south));
  const taken = '已有用户名、地址和端口都相同的服务器';
  // The direct host and the one behind `north` are both saved already. Adding either again is
  // refused, and so is changing `other` into one of them.
  for (const known of [web, behind(north)]) {
    expect(await error(Terminal.add(known))).toBe(taken);
    expect(await error(Terminal.update(other.id, known))).toBe(taken);
  }
  // A host must not clash with its own saved record, or it could never be renamed.
  expect(await error(Terminal.update(other.id, { ...behind(south), name: 'renamed' }))).toBeUndefined();
});

test('an update keeps what it leaves out, and moves the host to its new group', async () => {
  await TermGroup.add('', 'office', 'office');
  const host = await add({ ...web, iconName: 'debian', proxyType: 2, jumpId: (await add(named('jump'))).id });
  // Takes the first place in the group, so the host that moves there later gets number 2.
  await add(named('first', { groupId: 'office' }));
  expect(
    await error(Terminal.update(host.id, { ...web, name: 'renamed', groupId: 'office' })),
  ).toBeUndefined();
  // The icon wasn't part of the update and stays. The route is direct now, but the id of the
  // former jump host is kept as well.
  expect(await Terminal.get(host.id)).toMatchObject({
    data: { iconName: 'debian', proxyType: 0, jumpId: host.jumpId, sort: 2, group: { id: 'office' } },
  });
  // One call queues two changes, first the fields and then the move. The group is still null in
  // the first, because the host hadn't moved yet.
  const [update, move] = data.queued().slice(-2);
  expect(update).toMatchObject({ action: 'update', value: { name: 'renamed', pass: 'secret', group: null } });
  // The largest safe integer as position puts the host at the end, however long the list is.
  expect(move).toMatchObject({
    table: 'terminal',
    action: 'move',
    value: { id: host.id, targetGroupId: 'office', targetSort: Number.MAX_SAFE_INTEGER, type: 'terminal' },
  });

  // The fields are saved before the move is tried. An unknown group is therefore reported, but the
  // new name stays and the host remains in its group. An empty icon name brings back the usual
  // icon, whereas one left out changes nothing.
  expect(await error(Terminal.update(host.id, { ...web, name: 'kept', iconName: '', groupId: 'none' }))).toBe(
    '此分组已不存在',
  );
  expect(await Terminal.get(host.id)).toMatchObject({
    data: { name: 'kept', iconName: 'server', group: { id: 'office' } },
  });
});

test('hosts land where they are put, and every list they touch counts 1 to n', async () => {
  await TermGroup.add('', 'office', 'office');
  for (const name of ['a', 'b', 'c']) await add(named(name), name);
  for (const name of ['x', 'y']) await add(named(name, { groupId: 'office' }), name);

  // The moves build on one another, so their order matters. Positions count from 0 and the numbers
  // in the lists from 1. '0', '' and undefined all mean the top level, and -1 and 99 both lead to
  // the end: after the third move `a` is last in `c, b, a`.
  const moves: [id: string, group: string | undefined, position: number, top: string, office: string][] = [
    ['c', '0', 0, '1 c, 2 a, 3 b', '1 x, 2 y'],
    ['c', '', 1, '1 a, 2 c, 3 b', '1 x, 2 y'],
    ['a', undefined, -1, '1 c, 2 b, 3 a', '1 x, 2 y'],
    ['b', 'office', 1, '1 c, 2 a', '1 x, 2 b, 3 y'],
    ['x', '0', 99, '1 c, 2 a, 3 x', '1 b, 2 y'],
  ];
  for (const [id, group, position, top, office] of moves) {
    expect(await error(Terminal.reorderOrMove(id, group, position))).toBeUndefined();
    expect(await outline()).toEqual({ '': `1 office | ${top}`, office });
  }
  expect(await error(Terminal.reorderOrMove('a', 'none', 0))).toBe('此分组已不存在');
  await Terminal.delete('c');
  // The hosts behind the deleted one move up, so `a` goes from 2 to 1 and `x` from 3 to 2.
  expect(await outline()).toEqual({ '': '1 office | 1 a, 2 x', office: '1 b, 2 y' });
});

test('groups move with all they hold, and never into themselves', async () => {
  // Builds a with b and e in it, c inside b, and d beside a. Parents have to come first, since a
  // group with an unknown parent is refused.
  for (const [parent, name] of [
    ['', 'a'],
    ['a', 'b'],
    ['b', 'c'],
    ['', 'd'],
    ['a', 'e'],
  ] as const) {
    expect(await error(TermGroup.add(parent, name, name))).toBeUndefined();
  }
  await add(named('host', { groupId: 'c' }));
  const before = await outline();
  const ring = '不能将分组移动到自身或其子分组下';
  // `c` lies two levels below `a`, so looking at the direct parent wouldn't be enough to notice
  // the ring.
  expect(await error(Terminal.reorderOrMove('a', 'c', 0, 'group'))).toBe(ring);
  expect(await error(Terminal.reorderOrMove('a', 'a', 0, 'group'))).toBe(ring);
  // Adding with the id of a saved group would move that group, so the same rule applies here.
  expect(await error(TermGroup.add('c', 'a again', 'a'))).toBe(ring);
  expect(await error(Terminal.reorderOrMove('a', 'none', 0, 'group'))).toBe('父级分组不存在');
  expect(await error(TermGroup.add('none', 'new'))).toBe('父级分组不存在');
  // None of the five refused calls may have changed a name, a place or a number.
  expect(await outline()).toEqual(before);

  await Terminal.reorderOrMove('b', 'd', 0, 'group');
  // `b` took `c` and the host along to `d`, and `e` moved up from 2 to 1 in the list that `b`
  // left.
  expect(await outline()).toEqual({ '': '1 a, 2 d', a: '1 e', e: '', d: '1 b', b: '1 c', c: '1 host' });
  // This is only possible because `c` is no longer in `a`.
  expect(await error(Terminal.reorderOrMove('a', 'c', 0, 'group'))).toBeUndefined();
  expect(await outline()).toMatchObject({ '': '1 d', c: '1 a | 1 host' });
  expect(await TermGroup.get('a')).toMatchObject({ data: { name: 'a', parent: { id: 'c' } } });
});

test('a deleted group takes its hosts along, and what this device remembers of them', async () => {
  // Recent connections and last directories are kept here, apart from the hosts, so deleting a
  // host has to clear them separately.
  const device = requireHandle('deviceStore');
  for (const [parent, name] of [
    ['', 'a'],
    ['a', 'b'],
    ['', 'z'],
  ] as const)
    await TermGroup.add(parent, name, name);
  for (const [name, groupId] of [
    ['one', 'a'],
    ['two', 'b'],
    ['kept', 'z'],
  ] as const) {
    await add(named(name, { groupId }), name);
    recordRecentConnection(device, 'terminal', name);
    rememberDirectory(device, 'sftp', name, '/srv');
  }
  await TermGroup.delete('a');
  // `two` was in `b`, a subgroup of the deleted `a`, so the deletion reaches through all levels.
  // The group `z` moves up to number 1.
  expect(await outline()).toEqual({ '': '1 z', z: '1 kept' });
  expect(listRecentConnectionIds(device, 'terminal')).toEqual(['kept']);
  expect(getLastDirectory(device, 'sftp', 'two')).toBeNull();
  // The last queued change names the top group alone, without listing what was inside.
  expect(data.queued().at(-1)).toEqual({ table: 'terminal_group', action: 'delete', value: { id: 'a' } });

  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  // From here on nothing can be written to the device store. The host must still be deleted, and
  // the two failed clean-ups end up as warnings.
  vi.spyOn(device, 'set').mockImplementation(() => {
    throw new Error('disk full');
  });
  expect(await Terminal.delete('kept')).toEqual({ ok: true, data: null });
  expect(warn.mock.calls.flat()).toEqual([
    '清理已删除终端的 SFTP 目录记忆失败: disk full',
    '清理已删除终端的最近连接记录失败: disk full',
  ]);
  // `afterEach` just closes the handles. Without this line warnings would stay silent in the tests
  // that follow.
  vi.restoreAllMocks();
});

test('hosts of a deleted credential go on with its login', async () => {
  await TerminalCredential.add('shared', 1, 'deploy', 'spare', 'the key', 'phrase', 'shared');
  const user = await add(named('user', { auType: 2, credentialId: 'shared' }));
  // Names the credential but logs in with its own password, so the id is a leftover and the
  // deletion must not change this login.
  const former = await add(named('former', { credentialId: 'shared' }));
  // Has the address and port of the first host and the user of the credential. It can be added
  // because the first host still has `root` in its own record.
  const twin = named('user', { user: 'deploy' });
  await add(twin);
  await TerminalCredential.delete('shared');
  const login = { auType: 1, user: 'deploy', pass: 'spare', privateKey: 'the key', passphrase: 'phrase' };
  // The login of the credential, its kind included, was copied into the host. The id of the
  // deleted credential stays in the record, but `auType` 1 no longer uses it.
  expect(await Terminal.get(user.id)).toMatchObject({ data: { ...login, credentialId: 'shared' } });
  expect(await Terminal.get(former.id)).toMatchObject({ data: { auType: 0, user: 'root', pass: 'secret' } });
  // The host can still be edited, though it has the same login as another one now.
  expect(await error(Terminal.update(user.id, { ...twin, pass: 'changed' }))).toBeUndefined();
});

test('credentials need a login that fits their kind', async () => {
  // Kind 0 needs a password, and kind 1 needs a key but can do without a password. Kind 2 is
  // allowed for hosts but not for a credential. The last case has no message because it must be
  // accepted.
  const cases: [name: string, auType: number, user: string, pass: string, key: string, message?: string][] = [
    ['', 0, '', '', '', '请输入名称'],
    ['a', 0, '', '', '', '请输入用户名'],
    ['a', 2, 'u', 'p', 'k', '认证方式错误'],
    ['a', 0, 'u', '', 'k', '请输入密码'],
    ['a', 1, 'u', 'p', '', '请输入私钥'],
    ['a', 1, 'u', '', 'k', undefined],
  ];
  await TerminalCredential.add('saved', 0, 'u', 'p', '', '', 'saved');
  for (const [name, auType, user, pass, key, message] of cases) {
    expect(await error(TerminalCredential.add(name, auType, user, pass, key, ''))).toBe(message);
    expect(await error(TerminalCredential.update('saved', name, auType, user, pass, key, ''))).toBe(message);
  }
  // The password is missing too, but the unknown id is reported, so that is checked first.
  expect(await error(TerminalCredential.update('none', 'a', 0, 'u', '', '', ''))).toBe('数据不存在');
  // The accepted last case was both added and written over `saved`, which leaves two credentials
  // with a key.
  expect(await TerminalCredential.list()).toMatchObject({ data: [{ auType: 1, pass: '' }, { auType: 1 }] });
});

test('a change from the cloud is made and not sent back; one that comes twice replaces the record', async () => {
  // The `true` at the end of this and the following calls marks a change that came from the cloud.
  await TermGroup.add('', 'a', 'a', true);
  await TermGroup.add('', 'b', 'b', true);
  // The credential `c` arrives last. A change from the cloud may refer to a record that isn't
  // there yet.
  await Terminal.add(named('host', { auType: 2, credentialId: 'c', groupId: 'a' }), 'host', true);
  // The same id again replaces the host and moves it to `b`; there is no second one.
  await Terminal.add(named('again', { auType: 2, credentialId: 'c', groupId: 'b' }), 'host', true);
  await TermGroup.add('b', 'moved', 'a', true);
  await Terminal.update('host', named('host', { auType: 2, credentialId: 'c', groupId: 'a' }), true);
  await TerminalCredential.add('c', 0, 'u', 'p', '', '', 'c', true);
  // `b` keeps number 2 although `a` has left the top level, so this list isn't counted anew as it
  // is after a local move. `a` is now called `moved` and lies in `b` with the host inside.
  expect(await outline()).toEqual({ '': '2 b', b: '1 moved', moved: '1 host' });
  // Sending these changes back would return them to where they came from, so the queue must stay
  // empty.
  expect(data.queued()).toEqual([]);
});
