import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { RecordingShell } from '../../../test/peers/recording_shell';
import { common } from '../../common/common';
import { Command, CommandGroup } from '../../services/command';
import { Proxy as Proxies } from '../../services/proxy';
import { TerminalCredential } from '../../services/term_credential';
import { TermGroup } from '../../services/term_group';
import { Terminal } from '../../services/terminal';
import type { HostFields } from '../../types/saved_host';
import { getLockAccount, setLockPassword, setLockStatus } from '../lock_screen/lock_screen';
import { sharedCipher } from '../secrets/cipher';

let data: Handles;
let shell: RecordingShell;
beforeEach(() => {
  data = openHandles();
  shell = new RecordingShell({ userData: data.userData });
  common.shell = shell;
});
afterEach(() => {
  vi.unstubAllEnvs();
  data.close();
});

const host = (name: string, more: Partial<HostFields> = {}): HostFields => ({
  name,
  host: name,
  port: 22,
  osType: 0,
  auType: 0,
  user: 'root',
  pass: 'secret',
  proxyType: 0,
  ...more,
});

/** Lets the person choose a file with this content. */
function choose(name: string, content: unknown): void {
  const file = join(data.userData, name);
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  shell.answers.chosenFiles = [file];
}

async function fillStores(): Promise<void> {
  await CommandGroup.add('', 'tools', 'tools');
  await Command.add('list', 'ls\nls -l', 'tools', 'list');
  await Proxies.add('proxy', 'proxy', 1080, 2, 'u', 'proxy secret', 'proxy');
  await TerminalCredential.add('shared', 1, 'deploy', '', 'the key', 'phrase', 'shared');
  await TermGroup.add('', 'office', 'office');
  await TermGroup.add('office', 'floor', 'floor');
  await Terminal.add(host('direct', { remark: 'note', iconName: 'debian', homeDir: '' }), 'direct');
  await Terminal.add(
    host('credential', { auType: 2, credentialId: 'shared', groupId: 'floor' }),
    'credential',
  );
  await Terminal.add(host('proxied', { proxyType: 1, proxyId: 'proxy', groupId: 'office' }), 'proxied');
  await Terminal.add(host('jumping', { proxyType: 2, jumpId: 'jump' }), 'jumping');
  await Terminal.add(host('jump'), 'jump');
}

/** Everything that a file carries, without what belongs to one installation. */
async function contents(): Promise<string> {
  const lists = await Promise.all([
    ...[CommandGroup.fastList(), Command.fastList(), Proxies.list(), TerminalCredential.list()],
    ...[TermGroup.flatList(), Terminal.flatList()],
  ]);
  const own = new Set(['createdTime', 'updatedTime', 'created_time', 'updated_time', 'sort']);
  const rows = lists.map((list) => {
    if (!list.ok) throw new Error(list.error);
    return [...list.data].sort((one, other) => one.id.localeCompare(other.id));
  });
  return JSON.stringify(rows, (name, value) => (own.has(name) ? undefined : value), 1);
}

test('what one installation writes another one reads, with every field and reference', async () => {
  await fillStores();
  const before = await contents();
  const file = join(data.userData, 'export.json');
  writeFileSync(file, 'old');
  chmodSync(file, 0o644);
  shell.answers.savePath = file;
  expect(await Terminal.exportFile()).toEqual({ ok: true, data: null });
  expect(statSync(file).mode & 0o777).toBe(0o600);
  const text = readFileSync(file, 'utf8');
  const written = JSON.parse(text);
  expect(text).toBe(JSON.stringify(written, null, 2));
  expect(Object.keys(written)).toEqual([
    'commandGroups',
    'commands',
    'proxies',
    'credentials',
    'groups',
    'terminals',
  ]);
  expect(written.groups).toEqual([
    { id: 'office', name: 'office', parentId: null },
    { id: 'floor', name: 'floor', parentId: 'office' },
  ]);

  data.close();
  data = openHandles();
  common.shell = shell;
  // A release from before saved commands were encrypted can't read them, and exports what it has.
  const command = JSON.stringify('ls\nls -l');
  expect(text).toContain(command);
  choose('import.json', text.replace(command, JSON.stringify(sharedCipher.encrypt('ls\nls -l'))));
  const imported = await Terminal.importFile(0);
  expect(imported).toMatchObject({ ok: true, data: Array(5).fill({ port: 22, status: true, message: '' }) });
  expect(await contents()).toBe(before);
  expect(data.queued()).toHaveLength(11);
  expect(data.events('import')).toEqual([{ done: 5, total: 5 }]);

  // The saved hosts themselves stand in the way of their copies.
  const again = await Terminal.importFile(0);
  const taken = '已有用户名、地址和端口都相同的服务器';
  expect(again.ok && again.data.map((row) => `${row.host} ${row.message}`).sort()).toEqual([
    'credential ',
    ...['direct', 'jump', 'jumping', 'proxied'].map((name) => `${name} ${taken}`),
  ]);
  expect(await contents()).toBe(before);
});

test('a file of another hand is taken as far as it makes sense', async () => {
  const lists = {
    commandGroups: [],
    commands: [],
    proxies: [],
    credentials: [],
    groups: [],
    terminals: [{}],
  };
  const wanted = { name: 'a', port: 22, au_type: 0, user: 'u', proxy_type: 0, os_type: 0 };
  choose(
    'mixed.json',
    `\uFEFF${JSON.stringify({
      ...lists,
      proxies: [{ id: 'http', name: 'http', host: 'proxy', port: 80, protocol: 0 }, null],
      groups: [
        { id: 'inner', name: 'inner', parentId: 'outer' },
        { id: 'lost', name: '', parentId: '' },
        { id: 'outer', name: 'outer', parentId: null },
      ],
      terminals: [
        { ...wanted, id: '1', host: 'a', groupId: 'inner', auType: 0 },
        { ...wanted, id: '2', host: 'b', group_id: 'lost' },
        { ...wanted, id: '3', host: 'c', proxy_type: 1, proxy_id: 'http' },
        { ...wanted, id: '4', host: 'd', jump_id: '5' },
        { ...wanted, id: '5', host: 'e', proxy_type: 2, jump_id: '4' },
        7,
      ],
    })}`,
  );
  const imported = await Terminal.importFile(0);
  expect(imported.ok && imported.data.map((row) => row.message)).toEqual([
    '',
    '此分组已不存在',
    'SSH 只支持 SOCKS5 代理',
    '',
    '请输入服务器名称',
    '',
  ]);
  expect(await TermGroup.get('inner')).toMatchObject({ data: { parent: { id: 'outer' } } });

  const ring = [
    { id: 'a', name: 'a', parentId: 'b' },
    { id: 'b', name: 'b', parentId: 'a' },
  ];
  const cases: [content: unknown, message: RegExp][] = [
    ['{', /JSON/],
    ['null', /^无法导入：这不是本程序导出的文件$/],
    [{ ...lists, terminals: [] }, /^至少要导入一台服务器$/],
    [{ ...lists, groups: undefined }, /groups$/],
    [{ ...lists, groups: ring }, /互相引用/],
  ];
  for (const [content, message] of cases) {
    choose('wrong.json', content);
    expect(await Terminal.importFile(0)).toMatchObject({ ok: false, error: expect.stringMatching(message) });
  }
});

test('dialogs that are closed, and files that cannot be written', async () => {
  expect(await Terminal.importFile(0)).toEqual({ ok: false, error: '已取消导入' });
  expect(await Terminal.importFile(1)).toEqual({ ok: false, error: '已取消导入' });
  expect(await Terminal.importFile(2)).toEqual({ ok: false, error: '导入类型错误' });
  expect(await Terminal.exportFile()).toEqual({ ok: false, error: '用户取消导出' });
  shell.answers.savePath = join(data.userData, 'missing/export.json');
  expect(await Terminal.exportFile()).toMatchObject({
    error: expect.stringMatching(/^导出失败：文件或目录不存在/),
  });
});

test('a program that is locked at its start gives out no passwords without its passphrase', async () => {
  await Terminal.add(host('web'), 'web');
  getLockAccount();
  await setLockPassword('passphrase');
  await setLockStatus(1, 'passphrase');
  shell.answers.savePath = join(data.userData, 'export.json');
  expect(await Terminal.exportFile()).toMatchObject({ ok: false });
  expect(await Terminal.exportFile('other')).toEqual({ ok: false, error: '安全密码不正确' });
  expect(existsSync(shell.answers.savePath)).toBe(false);
  expect(await Terminal.exportFile('passphrase')).toMatchObject({ ok: true });
  expect(readFileSync(shell.answers.savePath, 'utf8')).toContain('"pass": "secret"');
  await setLockStatus(0, 'passphrase');
});

const CONFIG = `
# Everything at the top counts for nobody.
User nobody
Include other.conf
Host *
  User star
Match host web
  User matched

Host web db !old   # only the first name
  hostname 10.0.0.1
  PORT = 2222
  User=deploy
  ProxyJump bastion
Host "two words"
  HostName\t10.0.0.2 other
  User "with blank"
  Port 22 23
  IdentityFile "~/keys/my key"
  IdentityFile ~/keys/last
Host defaults
  HostName 10.0.0.3
  HostName 10.0.0.4
  User later
Host bare
Host letters
  HostName a
  User u
  Port abc
Host nobody
  HostName a
`;

test('hosts of an OpenSSH configuration', async () => {
  vi.stubEnv('HOME', data.userData);
  for (const folder of ['.ssh', 'keys']) mkdirSync(join(data.userData, folder));
  choose('config', 'some other text\nPort 22\n');
  expect(await Terminal.importFile(1)).toEqual({ ok: false, error: '文件中没有可导入的主机' });
  choose('config', CONFIG);
  expect(await Terminal.importFile(1)).toEqual({
    ok: false,
    error: `私钥文件不存在：${join(data.userData, 'keys/last')}`,
  });
  expect(await Terminal.flatList()).toMatchObject({ data: [] });

  writeFileSync(join(data.userData, 'keys/last'), 'last key');
  writeFileSync(join(data.userData, '.ssh/id_rsa'), 'own key');
  expect(await Terminal.importFile(1)).toEqual({
    ok: true,
    data: [
      { host: '10.0.0.1', port: 2222, status: true, message: '' },
      { host: '10.0.0.2', port: 22, status: true, message: '' },
      { host: '10.0.0.4', port: 22, status: true, message: '' },
      { host: '', port: 22, status: false, message: '请输入服务器地址' },
      { host: 'a', port: 0, status: false, message: '请输入服务器端口' },
      { host: 'a', port: 22, status: false, message: '请输入用户名' },
    ],
  });
  const usual = {
    au_type: 1,
    credential_id: '0',
    proxy_id: '0',
    jump_id: '0',
    home_dir: '/',
    group_id: null,
  };
  expect(await Terminal.flatList()).toMatchObject({
    data: [
      { name: 'web', user: 'deploy', private_key: 'own key', proxy_type: 0, sort: 1, ...usual },
      { name: 'two words', user: 'with blank', private_key: 'last key', sort: 2, ...usual },
      { name: 'defaults', user: 'later', private_key: 'own key', sort: 3, ...usual },
    ],
  });
});
