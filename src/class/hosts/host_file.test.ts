/*
 * Runs the export and import of saved hosts through the `Terminal` service, against real files and
 * a store that is opened anew for each test. The recording shell in `common.shell` answers the
 * dialogs: a test sets `answers.savePath`, or calls `choose` to write a file and make it the
 * chosen one, and must do so before it calls the service. Export tests parse the written text,
 * while import tests compare the rows reported for the hosts and then the saved lists.
 * `importFile` takes 0 for the JSON file and 1 for an OpenSSH configuration.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { userInfo } from 'node:os';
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
import { NOTHING_CHOSEN } from '../../types/service_result';
import { getLockAccount, setLockPassword, setLockStatus } from '../lock_screen/lock_screen';
import { sharedCipher } from '../secrets/cipher';

/**
 * The first test replaces `data` halfway with a second installation, so the helpers read the
 * variable when they run and must not keep an earlier value.
 */
let data: Handles;
let shell: RecordingShell;
beforeEach(() => {
  data = openHandles();
  shell = new RecordingShell({ userData: data.userData });
  common.shell = shell;
});
afterEach(() => {
  // Several tests point HOME to their own folder. Left in place, it would lead the next test to a
  // folder that isn't its own.
  vi.unstubAllEnvs();
  data.close();
});

/**
 * The name doubles as the address, so hosts with different names don't clash on user, address and
 * port. `more` is spread last and overrides the usual values.
 */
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
  // A string is written as it stands, which allows broken JSON, a byte order mark or an OpenSSH
  // configuration.
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  // The answer stays until it is replaced, so a second import without another `choose` reads the
  // same file again.
  shell.answers.chosenFiles = [file];
}

/**
 * Saves eleven records: a command group, a command, a proxy, a credential, two groups and five
 * hosts. All get fixed ids, so that references can be written down in advance and compared between
 * two installations.
 */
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
  // The jump host is saved on the next line. A host that is added with an id may name a jump host
  // that isn't there yet.
  await Terminal.add(host('jumping', { proxyType: 2, jumpId: 'jump' }), 'jumping');
  await Terminal.add(host('jump'), 'jump');
}

/** Everything that a file holds, without the values that belong to one installation. */
async function contents(): Promise<string> {
  const lists = await Promise.all([
    ...[CommandGroup.fastList(), Command.fastList(), Proxies.list(), TerminalCredential.list()],
    ...[TermGroup.flatList(), Terminal.flatList()],
  ]);
  // Both spellings are needed, because some lists use the column names of the database. Times
  // depend on the moment of saving, and positions on the order in which an import adds the
  // records.
  const own = new Set(['createdTime', 'updatedTime', 'created_time', 'updated_time', 'sort']);
  const rows = lists.map((list) => {
    if (!list.ok) throw new Error(list.error);
    // Sorted by id in a copy, so that the order of a list has no influence on the comparison.
    return [...list.data].sort((one, other) => one.id.localeCompare(other.id));
  });
  // A replacer that returns undefined drops the key, in nested objects too.
  return JSON.stringify(rows, (name, value) => (own.has(name) ? undefined : value), 1);
}

test('what one installation writes another one reads, with every field and reference', async () => {
  await fillStores();
  const before = await contents();
  const file = join(data.userData, 'export.json');
  // The file exists already and others may read it. A mode given when writing applies just to new
  // files, so this shows that the export also narrows the rights of a file that it overwrites.
  writeFileSync(file, 'old');
  chmodSync(file, 0o644);
  shell.answers.savePath = file;
  expect(await Terminal.exportFile()).toEqual({ ok: true, data: null });
  expect(statSync(file).mode & 0o777).toBe(0o600);
  const text = readFileSync(file, 'utf8');
  const written = JSON.parse(text);
  // Formatting the parsed value again gives the same text only if the file is indented by two
  // blanks and has no line break at its end.
  expect(text).toBe(JSON.stringify(written, null, 2));
  expect(Object.keys(written)).toEqual([
    'commandGroups',
    'commands',
    'proxies',
    'credentials',
    'groups',
    'terminals',
  ]);
  // The group was added with an empty parent id, and the file holds null for it.
  expect(written.groups).toEqual([
    { id: 'office', name: 'office', parentId: null },
    { id: 'floor', name: 'floor', parentId: 'office' },
  ]);

  // From here on the store is a new one without records, so what `contents` returns below can only
  // have come from the file.
  data.close();
  data = openHandles();
  common.shell = shell;
  // The command is exported in clear, since releases from before commands were encrypted can't decrypt it.
  const command = JSON.stringify('ls\nls -l');
  // Makes sure that the next step really changes something, since `replace` returns the text
  // untouched when it finds nothing. The search uses the JSON form, in which the line break is
  // escaped.
  expect(text).toContain(command);
  // With the encrypted command in its place, the import has to accept this form as well as the
  // clear one.
  choose('import.json', text.replace(command, JSON.stringify(sharedCipher.encrypt('ls\nls -l'))));
  const imported = await Terminal.importFile(0);
  // Five rows for five hosts. Groups, proxies and the other records are saved without a row of
  // their own.
  expect(imported).toMatchObject({ ok: true, data: Array(5).fill({ port: 22, status: true, message: '' }) });
  expect(await contents()).toBe(before);
  // One change for each record from `fillStores`: 1 + 1 + 1 + 1 + 2 + 5 = 11.
  expect(data.queued()).toHaveLength(11);
  expect(data.events('import')).toEqual([{ done: 5, total: 5 }]);

  // The hosts are saved already, so their copies are refused.
  const again = await Terminal.importFile(0);
  const taken = '已有用户名、地址和端口都相同的服务器';
  // The host with the shared credential isn't refused. Its copy has the same id and the same
  // content, so the saved data stay as they were. The rows are sorted because the import puts jump
  // hosts ahead of the hosts that need them.
  expect(again.ok && again.data.map((row) => `${row.host} ${row.message}`).sort()).toEqual([
    'credential ',
    ...['direct', 'jump', 'jumping', 'proxied'].map((name) => `${name} ${taken}`),
  ]);
  expect(await contents()).toBe(before);
});

test('an older file names what it has changed back, and no server of it gets a login that it lacks', async () => {
  await fillStores();
  shell.answers.savePath = join(data.userData, 'export.json');
  await Terminal.exportFile();
  const file = JSON.parse(readFileSync(shell.answers.savePath, 'utf8'));
  // The file was written before these two changes, so importing it brings back the former name and
  // port of the proxy and the former name of the group.
  await Proxies.update('proxy', 'new proxy', 'proxy', 1081, 2, 'u', 'proxy secret');
  await TermGroup.update('office', 'head office');
  const taken = async () => {
    // `file` is turned into text at each call, so the changes made to it further down reach the
    // next import.
    choose('older.json', file);
    const imported = await Terminal.importFile(0);
    return imported.ok
      ? imported.data.map(({ name, host, message, isReplaced }) => (isReplaced ? name : `${host} ${message}`))
      : [];
  };
  // Replaced records come first, under the name that they had until now. The third entry must
  // already be a host: `\w` matches no Chinese character, so another replaced record with its kind
  // in front would fail here.
  expect((await taken()).slice(0, 3)).toEqual([
    '代理：new proxy',
    '分组：head office',
    expect.stringMatching(/^\w+ /),
  ]);
  const user = file.terminals.find(({ id }: { id: string }) => id === 'credential');
  // This host has a new id and address but still refers to the credential `shared`, which is saved
  // in this installation.
  file.terminals = [{ ...user, id: 'other', host: 'elsewhere' }];
  // The second file holds the login, but so that it can't be saved.
  for (const credentials of [[], [{ ...file.credentials[0], user: '' }]]) {
    // First the credential is absent, then it has no user and is skipped. Both times its id is
    // missing from the logins of this file, so the host is refused although a credential with that
    // id is saved.
    file.credentials = credentials;
    expect(await taken()).toEqual(['elsewhere 文件中没有此服务器使用的登录凭证']);
  }
});

test('a file of another hand is taken as far as it makes sense', async () => {
  // The single empty host keeps the list from counting as empty, which would be refused before the
  // cases about groups are reached.
  const lists = {
    commandGroups: [],
    commands: [],
    proxies: [],
    credentials: [],
    groups: [],
    terminals: [{}],
  };
  // These keys are in the spelling of the database columns, which the import has to read like
  // `auType` and `proxyType`.
  const wanted = { name: 'a', port: 22, au_type: 0, user: 'u', proxy_type: 0, os_type: 0 };
  // The text starts with a byte order mark, which `JSON.parse` alone would reject. `inner` stands
  // ahead of its parent, and `null` and 7 stand where records are expected.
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
  // Host 2 fails because its group has no name and wasn't saved. Host 4 connects directly, so its
  // leftover `jump_id` must not count; otherwise 4 and 5 would wait for each other. The number 7
  // is read as a record without fields and fails at the name.
  expect(imported.ok && imported.data.map((row) => row.message)).toEqual([
    '',
    '此分组已不存在',
    'SSH 只支持 SOCKS5 代理',
    '',
    '',
    '请输入服务器名称',
  ]);
  expect(await TermGroup.get('inner')).toMatchObject({ data: { parent: { id: 'outer' } } });

  // Each group has the other as its parent, so no order puts a parent before its child.
  const ring = [
    { id: 'a', name: 'a', parentId: 'b' },
    { id: 'b', name: 'b', parentId: 'a' },
  ];
  // Here the whole import fails, not a single row. An undefined `groups` is dropped by
  // `JSON.stringify`, so the file lacks that list and the message ends with its name.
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
  // No answers are set in the shell at this point, which counts as a closed dialog. The callers
  // can tell it from a real failure by the code.
  const canceled = { ok: false, code: NOTHING_CHOSEN };
  expect(await Terminal.importFile(0)).toMatchObject(canceled);
  expect(await Terminal.importFile(1)).toMatchObject(canceled);
  // The kind is checked before a dialog is asked for; otherwise this would end as canceled too.
  expect(await Terminal.importFile(2)).toEqual({ ok: false, error: '导入类型错误' });
  expect(await Terminal.exportFile()).toMatchObject(canceled);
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
  // Neither refused attempt may leave a file behind, not even an empty one.
  expect(existsSync(shell.answers.savePath)).toBe(false);
  expect(await Terminal.exportFile('passphrase')).toMatchObject({ ok: true });
  // The exported file holds the password in clear, which is why the passphrase is asked for first.
  expect(readFileSync(shell.answers.savePath, 'utf8')).toContain('"pass": "secret"');
  await setLockStatus(0, 'passphrase');
});

/**
 * Collects the forms that ssh accepts: keywords in any case, `=` with or without blanks, a tab,
 * quotes, a comment behind the names, patterns and negations. As in ssh, the first value found for
 * a keyword counts, so the block for all hosts at the end just fills in what is still open.
 */
const CONFIG = `
# What stands above all blocks counts for all.
ServerAliveInterval 30
Include config.d/*.conf missing.conf
Match host web exec "touch $HOME/has-run"
  User matched

Host web web.example.com !old   # two names of one server
  hostname 10.0.0.1
  PORT = 2222
  User=deploy
Host db? !db3
  User postgres
  ProxyJump bastion
Host db1 db2 db3
  HostName %h.example.com
Host "two words"
  HostName	10.0.0.2
  User "with blank"
  IdentityFile "~/keys/gone"
  IdentityFile "~/keys/my key.pub"
Host bare
Host lost
  IdentityFile ~/keys/gone.pub
  User u
Host letters
  Port abc
Host far
  ProxyJump db1
Host tunnel
  ProxyCommand cloud-tunnel --to %h
Host old
  ProxyCommand ssh -q -W %h:%p bastion
Host through
  ProxyJump ops@10.9.9.9:2200
Host bastion
  User jump
  ProxyJump none
Host *
  User everybody
`;

test('the servers of an OpenSSH configuration, each as ssh would reach it', async () => {
  // `~` and the relative path of the Include line both start from the home folder, so they must
  // lead to the files created here.
  vi.stubEnv('HOME', data.userData);
  for (const folder of ['.ssh/config.d', 'keys']) mkdirSync(join(data.userData, folder), { recursive: true });
  // A pattern alone names no server, so there is nothing to import.
  choose('config', 'Host *\n  Port 22\n');
  expect(await Terminal.importFile(1)).toEqual({ ok: false, error: '文件中没有可导入的主机' });

  // The configuration names a missing key first and then `my key.pub`. The import has to go on to
  // the second one and read the private half beside it.
  writeFileSync(join(data.userData, 'keys/my key'), 'named key');
  writeFileSync(join(data.userData, 'keys/my key.pub'), 'its public half');
  writeFileSync(join(data.userData, '.ssh/id_rsa'), 'own key');
  writeFileSync(join(data.userData, '.ssh/config.d/more.conf'), 'Host included\n  HostName 10.0.0.7\n');
  // Doesn't match `*.conf`, so the host `nobody` must not turn up below.
  writeFileSync(join(data.userData, '.ssh/config.d/other'), 'Host nobody\n');
  choose('config', CONFIG);
  const imported = await Terminal.importFile(1);
  const failed = imported.ok && imported.data.filter(({ status }) => !status);
  // `lost` names a public half whose private key is missing, and `far` would go through db1, which
  // itself needs bastion. `toEqual` allows no further failures, so the remaining hosts were all
  // saved.
  expect(failed).toEqual([
    expect.objectContaining({
      name: 'lost',
      message: `私钥文件不存在：${join(data.userData, 'keys/gone')}`,
    }),
    expect.objectContaining({ name: 'letters', message: '请输入服务器端口' }),
    expect.objectContaining({ name: 'far', message: '需要经过多个跳板机，目前只支持一个' }),
    expect.objectContaining({
      name: 'tunnel',
      message: '只能通过命令连接，本程序不支持：cloud-tunnel --to %h',
    }),
  ]);

  const saved = await Terminal.flatList();
  const hosts = saved.ok ? saved.data : [];
  // A host without a jump host has an id here that belongs to no host. The result is then
  // undefined, and the filter below drops it.
  const nameOf = (id: string) => hosts.find((host) => host.id === id)?.name;
  const ways = hosts.map(({ name, user, host, port, jump_id }) =>
    [name, `${user}@${host}:${port}`, nameOf(jump_id)].filter(Boolean).join(' '),
  );
  // bastion comes first because others depend on it. db3 is excluded by `!db3`, so it gets neither
  // the user postgres nor the jump host and falls through to everybody. The `ssh -W` command of
  // `old` is taken as a jump through bastion. The jump host of `through` has no block, so it is
  // saved under its address.
  expect(ways).toEqual([
    'bastion jump@bastion:22',
    'included everybody@10.0.0.7:22',
    'web deploy@10.0.0.1:2222',
    'db1 postgres@db1.example.com:22 bastion',
    'db2 postgres@db2.example.com:22 bastion',
    'db3 everybody@db3.example.com:22',
    'two words with blank@10.0.0.2:22',
    'bare everybody@bare:22',
    'old everybody@old:22 bastion',
    '10.9.9.9 ops@10.9.9.9:2200',
    'through everybody@through:22 10.9.9.9',
  ]);
  // The set shrinks eleven hosts to two lines: `two words` has the key that its block names, and
  // all others have the `id_rsa` from the home folder.
  const keys = new Set(hosts.map(({ name, private_key }) => `${name === 'two words'} ${private_key}`));
  expect([...keys]).toEqual(['false own key', 'true named key']);
  // The `exec` condition of the Match block would create this file, so its absence shows that the
  // import runs no commands.
  expect(existsSync(join(data.userData, 'has-run'))).toBe(false);
});

test("two customers' routers of one address are both there, each behind its own jump host", async () => {
  vi.stubEnv('HOME', data.userData);
  const routers = ['north', 'south'].map((name) => `Host ${name}-router\n  ProxyJump ${name}-gate\n`);
  // The first block gives both routers the same address, and a block of its own then gives each
  // one its jump host. Neither gate has a block.
  const config = `Host north-router south-router\n  HostName 192.168.1.1\n${routers.join('')}`;
  const statuses = async () => {
    choose('config', `${config}Host *\n  User root\n`);
    const imported = await Terminal.importFile(1);
    return imported.ok && imported.data.map(({ name, status }) => [name, status]);
  };
  expect(await statuses()).toEqual([
    ['north-router', true],
    ['south-router', true],
  ]);
  // The second time all hosts exist already, the jump hosts included.
  expect(await statuses()).toEqual([
    ['north-router', false],
    ['south-router', false],
  ]);
  const saved = await Terminal.flatList();
  const jumps = saved.ok
    ? saved.data.filter(({ jump_id }) => jump_id !== '0').map(({ jump_id }) => jump_id)
    : [];
  // Two routers and two gates make four hosts, even after the second import, and the routers refer
  // to two different gates. The id '0' means that there is no jump host.
  expect([saved.ok && saved.data.length, new Set(jumps).size]).toEqual([4, 2]);
});

test('a server without a name, a user or a key in the configuration is reached as this user, by password', async () => {
  vi.stubEnv('HOME', data.userData);
  // The last block applies to `bare` too and would make it its own jump host. It has to be saved
  // with a direct connection instead.
  choose('config', 'Host bare\nHost *\n  ProxyJump bare\n');
  expect(await Terminal.importFile(1)).toMatchObject({ data: [{ host: 'bare', port: 22, status: true }] });
  expect(await Terminal.flatList()).toMatchObject({
    data: [{ name: 'bare', user: userInfo().username, au_type: 0, proxy_type: 0 }],
  });
});
