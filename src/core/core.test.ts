import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { siteSettings } from '../common/build_settings';
import { common } from '../common/common';
import { ServiceBase } from '../services/base';
import { RecordingShell } from '../shell/recording';
import { Core } from './core';

/** What the stand-ins of the domains were asked, in order; a test gives some of them an answer of its own. */
const asked: string[] = [];
const answers = new Map<string, () => unknown>();

vi.mock('../services/list.generated', () => {
  const standIn = (name: string, operations: string[]) => {
    const service = class extends ServiceBase {};
    Object.defineProperty(service, 'name', { value: name });
    for (const operation of operations) {
      Object.defineProperty(service, operation, {
        value: async (...args: unknown[]) => {
          asked.push([`${name}.${operation}`, ...args.filter((one) => typeof one === 'string')].join(' '));
          return answers.get(`${name}.${operation}`)?.();
        },
      });
    }
    return service;
  };
  const services = {
    Ssh: standIn('Ssh', ['_disconnectAll']),
    Monitoring: standIn('Monitoring', ['_disconnectAll']),
    Agent: standIn('Agent', ['_openHistory', '_maintainHistory', '_cleanupOwner', '_shutdown']),
    LocalTerminal: standIn('LocalTerminal', ['_cleanupOwner', '_shutdown']),
    LocalFile: standIn('LocalFile', ['_cleanupOwner', '_shutdown']),
    LocalTransfer: standIn('LocalTransfer', ['_cleanupOwner', '_shutdown']),
    Sftp: standIn('Sftp', ['_shutdown']),
    Cloud: standIn('Cloud', ['login', 'initSyncSnapshot', 'startSync', 'record']),
  };
  return {
    serviceFiles: [
      ['broken', () => Promise.reject(new Error('no such package'))],
      ['all', async () => services],
    ],
  };
});
vi.mock('./address_scheme', async (original) => ({
  ...(await original<object>()),
  registerAddressScheme: vi.fn(),
}));

let userData: string;
let shell: RecordingShell;

async function start(): Promise<Core> {
  const core = new Core(shell);
  await core.run();
  return core;
}

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'kv-core-'));
  shell = new RecordingShell({ userData });
  asked.length = 0;
  answers.clear();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  common.mainWindow = null;
  rmSync(userData, { recursive: true });
});

test('a domain that fails at start costs only itself', async () => {
  for (const operation of ['Agent._openHistory', 'Agent._maintainHistory', 'Cloud.startSync']) {
    answers.set(operation, () => {
      throw new Error(`${operation} is broken`);
    });
  }
  shell.answers.trayFailure = 'no place for it';
  const core = await start();
  expect(asked).toEqual([
    'Agent._openHistory',
    'Agent._maintainHistory',
    'Cloud.initSyncSnapshot',
    'Cloud.startSync',
  ]);
  expect(core.window.getRuntimeInfo()).toMatchObject({
    trayAvailable: false,
    backgroundFallback: 'minimize',
  });
  expect(shell.windows).toHaveLength(1);
  expect(vi.mocked(console.error).mock.calls.flat().join('\n')).toContain(
    '导入文件失败 broken: no such package',
  );
});

test('an installation gets its id once', async () => {
  await start();
  const id = common.store?.get<string>('installId');
  expect(id).toMatch(/^[\da-f-]{36}$/);
  shell = new RecordingShell({ userData });
  await start();
  expect(common.store?.get('installId')).toBe(id);
});

test('a new page document and a quit release what the domains hold', async () => {
  const core = await start();
  asked.length = 0;
  shell.windows[0]?.contents.reload();
  await vi.waitFor(() => expect(asked).toHaveLength(6));
  expect(asked).toEqual([
    'Ssh._disconnectAll',
    'Monitoring._disconnectAll',
    'Agent._cleanupOwner',
    'LocalTerminal._cleanupOwner',
    'LocalFile._cleanupOwner',
    'LocalTransfer._cleanupOwner',
  ]);

  asked.length = 0;
  answers.set('Ssh._disconnectAll', () => Promise.reject(new Error('gone')));
  let saved = false;
  answers.set('LocalTransfer._shutdown', async () => {
    await new Promise((done) => setTimeout(done, 50));
    saved = true;
  });
  core.window.exit();
  await vi.waitFor(() => expect(shell.calls.at(-1)).toEqual(['end']));
  // One that fails takes no time from the others.
  expect(saved).toBe(true);
  expect(asked.filter((one) => one.endsWith('_shutdown'))).toEqual([
    'LocalTerminal._shutdown',
    'LocalFile._shutdown',
    'LocalTransfer._shutdown',
    'Sftp._shutdown',
    'Agent._shutdown',
  ]);
  expect(shell.tray?.destroyed).toBe(true);
});

test('a quit while the page still loads releases what it has opened', async () => {
  const createWindow = shell.createWindow.bind(shell);
  vi.spyOn(shell, 'createWindow').mockImplementation((options) => {
    const window = createWindow(options);
    vi.spyOn(window.contents, 'load').mockReturnValue(new Promise(() => {}));
    return window;
  });
  void start();
  await vi.waitFor(() => expect(shell.windows).toHaveLength(1));
  shell.quit();
  await vi.waitFor(() => expect(shell.calls.at(-1)).toEqual(['end']));
  expect(asked).toContain('LocalTerminal._shutdown');
});

test('a shutdown that hangs holds the end back for 2500 ms and no longer', async () => {
  const core = await start();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  answers.set('Sftp._shutdown', () => new Promise(() => {}));
  core.window.exit();
  await vi.waitFor(() => expect(asked).toContain('Sftp._shutdown'), { interval: 1 });
  vi.advanceTimersByTime(2499);
  await new Promise((turn) => setImmediate(turn));
  expect(shell.calls).not.toContainEqual(['end']);
  vi.advanceTimersByTime(1);
  vi.useRealTimers();
  await vi.waitFor(() => expect(shell.calls).toContainEqual(['end']));
  expect(console.error).toHaveBeenCalledWith('退出时本机资源未在时限内确认全部释放。');
});

test('a cloud login that nobody has started here needs a yes', async () => {
  await start();
  const contents = shell.windows[0]?.contents;
  const events = () =>
    contents?.sent.filter(([channel]) => channel === 'cloud_login').map(([, event]) => event);
  answers.set('Cloud.login', () => ({ ok: true, data: null }));
  const callBack = (address: string) => {
    shell.emit('second-instance', ['--flag', address]);
    return new Promise((done) => setTimeout(done, 10));
  };

  for (const address of ['kv://login', 'kv://login?code=', 'kv://%']) await callBack(address);
  expect(shell.calls.filter(([name]) => name === 'ask')).toHaveLength(0);
  await callBack('kv://login?code=stranger');
  expect(shell.calls.filter(([name]) => name === 'ask')).toHaveLength(1);
  expect(asked).not.toContain('Cloud.login stranger');

  shell.emit('opened-external', `${siteSettings.userSite}/login/authorize?pageType=kv-term`);
  await callBack('kv://login?code=mine');
  // One sign-in page is good for one login.
  await callBack('kv://login?code=second');
  shell.answers.yes = true;
  answers.set('Cloud.login', () => ({ ok: false, error: '验证码已过期' }));
  await callBack('kv://login?code=late');
  expect(asked.filter((one) => one.startsWith('Cloud.login'))).toEqual([
    'Cloud.login mine',
    'Cloud.login late',
  ]);
  expect(events()).toEqual([
    { type: 'success', message: '登录成功' },
    { type: 'error', message: '验证码已过期' },
  ]);
});
