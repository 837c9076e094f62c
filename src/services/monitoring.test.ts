import { type AddressInfo, createServer } from 'node:net';
import type { ServerChannel } from 'ssh2';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../test/peers/handles';
import { type ScriptedServer, startScriptedServer, takeCommand } from '../../test/peers/scripted_ssh';
import { accessTo } from '../../test/peers/sshd';
import { until } from '../../test/peers/until';
import { insertRow } from '../class/database/rows';
import { knownHosts } from '../class/trust/known_hosts';
import { requireHandle } from '../common/common';
import { releaseForQuit } from '../common/quit';
import { SavedProxy } from '../entity/proxy';
import { Terminal } from '../entity/terminal';
import type { HostAccess } from '../types/saved_host';
import { Monitoring } from './monitoring';

/** What a command does: it prints a text and succeeds, or does whatever else a test wants. */
type Answer = string | ((channel: ServerChannel) => void);

const files = { cpu: 'cpu 1 1 1 1', mem: 'MemTotal: 8 kB', net: '', disk: '', uptime: '5 5' };
const FIGURES = Object.entries(files)
  .map(([name, text]) => `__KV_MONITOR_SECTION__${name}\n${text}\n`)
  .join('\n');
const endWith = (code: number) => (channel: ServerChannel) => {
  channel.exit(code);
  channel.end();
};

const KINDS = [
  ['disks', 'df -kP'],
  ['mounts', '/proc/mounts'],
  ['sample', '/proc/stat'],
] as const;

let handles: Handles;
let server: ScriptedServer;
let host: HostAccess;
let answers: Record<'static' | 'sample' | 'mounts' | 'disks', Answer>;
let commands: string[];

beforeEach(async () => {
  handles = openHandles();
  const mounts = '/dev/sda1 / ext4 rw\n';
  answers = { static: '', sample: FIGURES, mounts, disks: '/dev/sda1 100 50 50 50% /\n' };
  commands = [];
  server = await startScriptedServer({
    session(session) {
      session.on('exec', async (accept) => {
        const channel = accept();
        const command = await takeCommand(channel);
        const [kind] = KINDS.find(([, part]) => command.includes(part)) ?? ['static'];
        commands.push(kind);
        const answer = answers[kind];
        if (typeof answer === 'function') return answer(channel);
        channel.write(answer);
        endWith(0)(channel);
      });
    },
  });
  knownHosts().add(server, server.hostKey);
  host = accessTo(server);
});
afterEach(async () => {
  vi.useRealTimers();
  await releaseForQuit();
  await server.close();
  handles.close();
});

const statuses = () => handles.events('monitoring').map(({ status }) => status);

async function open(): Promise<string> {
  const opening = await Monitoring.connection(host);
  if (!opening.ok) throw new Error(opening.error);
  await until(() => expect(statuses()).toEqual([0, 1]));
  return opening.data;
}

test('however many ask, the server is looked at once more after a second, then each ten, and its disks once a minute', async () => {
  const id = await open();
  vi.useFakeTimers({ toFake: ['performance'] });
  const figures = async () => {
    const answer = await Monitoring.get(id);
    if (!answer.ok) throw new Error(answer.error);
    return answer.data;
  };
  const [first, ...others] = await Promise.all([figures(), figures(), figures()]);
  expect(others.map(({ sampledAt }) => sampledAt)).toEqual([first?.sampledAt, first?.sampledAt]);
  await until(async () => expect(await figures()).toMatchObject({ disks: [{ mount: '/', percent: 50 }] }));
  expect(commands.toSorted()).toEqual(['disks', 'mounts', 'sample', 'static']);

  const asked = (kind: string) => commands.filter((one) => one === kind).length;
  for (const [ms, looks] of [
    [1000, 2],
    [9000, 2],
    [1001, 3],
  ] as const) {
    vi.advanceTimersByTime(ms);
    await figures();
    expect(asked('sample')).toBe(looks);
  }

  answers.disks = endWith(1);
  vi.advanceTimersByTime(50_000);
  await figures();
  await until(() => expect(asked('disks')).toBe(2));
  await until(async () => expect((await figures()).disks).toBeUndefined());
});

const flood = (channel: ServerChannel) => {
  const block = Buffer.alloc(65_536, 'x');
  const write = () => channel.writable && channel.write(block, write);
  write();
};

test.each<[string, Partial<typeof answers>, object, 'stays open' | 'is closed']>([
  ['has no /proc', { sample: endWith(1) }, { code: 'MONITOR_INVALID_DATA' }, 'stays open'],
  ['answers something else', { sample: 'Welcome!' }, { code: 'MONITOR_INVALID_DATA' }, 'stays open'],
  [
    'never stops talking',
    { sample: flood },
    { code: 'MONITOR_OUTPUT_LIMIT', error: '监控数据超过大小限制' },
    'is closed',
  ],
  [
    'drops the line',
    { sample: () => server.connections[0]?.end() },
    { code: 'MONITOR_DISCONNECTED', error: '监控连接已断开' },
    'is closed',
  ],
])(
  'a server that %s: the failure says so, and is not asked for again at once',
  async (_, changes, failure, then) => {
    const id = await open();
    Object.assign(answers, changes);
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    expect(await Monitoring.get(id)).toMatchObject({ ok: false, ...failure });

    const asked = commands.length;
    const closed = { code: 'MONITOR_DISCONNECTED', error: '监控连接已断开' };
    expect(await Monitoring.get(id)).toMatchObject(then === 'is closed' ? closed : failure);
    expect(commands).toHaveLength(asked);
  },
);

test('a connection that nobody asks for figures closes after half a minute, and one that was asked stays', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const asked = await open();
  await Monitoring.get(asked);
  const forgotten = await Monitoring.connection(host);
  expect(await Monitoring.get(forgotten.ok ? forgotten.data : '')).toMatchObject({
    code: 'MONITOR_NOT_READY',
  });
  await until(() => expect(statuses()).toEqual([0, 1, 0, 1]));
  await vi.advanceTimersByTimeAsync(30_000);
  expect(handles.events('monitoring').slice(4)).toEqual([
    {
      termId: forgotten.ok && forgotten.data,
      type: 'status',
      status: 4,
      message: '监控连接未开始采集，已自动关闭',
    },
  ]);
  expect(await Monitoring.get(asked)).toMatchObject({ ok: true });
  for (let times = 0; times < 2; times++) {
    expect(await Monitoring.disconnect(asked)).toEqual({ ok: true, data: null });
  }
  expect(await Monitoring.get(asked)).toMatchObject({ code: 'MONITOR_DISCONNECTED' });
});

test('what went wrong before the login is told apart, and a server that hangs up is a failure too', async () => {
  const last = () => handles.events('monitoring').at(-1);
  // A part of a name can't have 64 characters, so this name is refused without asking a name server.
  const nowhere = `${'x'.repeat(64)}.invalid`;
  for (const [mistake, level] of [
    [{ pass: 'wrong' }, 'client-authentication'],
    [{ host: nowhere }, 'client-dns'],
    [{ port: 1 }, 'client-socket'],
  ] as const) {
    await Monitoring.connection({ ...host, ...mistake });
    await until(() => expect(last()).toMatchObject({ status: 4, level }));
  }
  const mute = createServer((socket) => socket.end());
  await new Promise<void>((listening) => mute.listen(0, '127.0.0.1', listening));
  const { port } = mute.address() as AddressInfo;
  await Monitoring.connection({ ...host, port });
  const message = expect.stringContaining('服务器在登录前关闭了连接');
  await until(() => expect(last()).toMatchObject({ status: 4, message }));
  mute.close();
});

test.each<[Partial<HostAccess>, string, string?]>([
  [{ host: ' ' }, '服务器地址或端口无效', 'MONITOR_INVALID_PARAMS'],
  [{ port: 65_536 }, '服务器地址或端口无效', 'MONITOR_INVALID_PARAMS'],
  [{ auType: 3 }, '认证方式错误', 'MONITOR_INVALID_PARAMS'],
  [{ proxyType: 1, proxyId: 'http' }, 'SSH 只支持 SOCKS5 代理', 'MONITOR_INVALID_PARAMS'],
  [{ proxyType: 1, proxyId: 'gone' }, '此代理已不存在'],
  [{ proxyType: 1, proxyId: 'closed' }, '监控连接失败', 'MONITOR_CONNECTION_FAILED'],
  [{ proxyType: 2, jumpId: 'windows' }, '跳板机必须是 SSH 服务器', 'MONITOR_INVALID_PARAMS'],
  [{ proxyType: 2, jumpId: 'stubborn' }, '监控连接失败', 'MONITOR_CONNECTION_FAILED'],
  [{ auType: 1, privateKey: 'no key' }, '监控连接失败', 'MONITOR_CONNECTION_FAILED'],
])('%o: %s', async (fields, error, code) => {
  requireHandle('dataSource').transaction((tx) => {
    insertRow(tx, SavedProxy, { id: 'http', host: '127.0.0.1', port: 80, protocol: 0 });
    insertRow(tx, SavedProxy, { id: 'closed', host: '127.0.0.1', port: 1, protocol: 2 });
    insertRow(tx, Terminal, { id: 'windows', host: 'pc', port: 3389, osType: 1 });
    insertRow(tx, Terminal, { ...host, id: 'stubborn' });
  });
  const refused = code ? { ok: false, error, code } : { ok: false, error };
  expect(await Monitoring.connection({ ...host, ...fields })).toEqual(refused);
});
