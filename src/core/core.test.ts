/*
 * Starts a whole `Core` on a recording shell and checks what reaches the windows, the store and
 * the shell's list of calls when a domain fails, the browser crashes, a quit comes or a login
 * address arrives. The cloud modules and the list of services are replaced. Each test has its own
 * folder and shell, but `common`, the note of a quit and the functions registered with `onQuit`
 * outlive a test, so they are reset after it.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RecordingShell } from '../../test/peers/recording_shell';
import { until } from '../../test/peers/until';
import { removeFolder } from '../../test/remove_folder';
import { buildSettings } from '../common/build_settings';
import { common } from '../common/common';
import { Refusal } from '../common/errors';
import { noteQuit, onQuit } from '../common/quit';
import { CancelableEvent, NoDisplayError } from '../shell/types';
import { Core } from './core';
import { MainWindow } from './main_window';

/**
 * `vi.mock` is moved above the imports, so what its factories use has to be created as early, by
 * `vi.hoisted`.
 */
const cloud = vi.hoisted(() => ({
  start: vi.fn(),
  lookUp: vi.fn(async (code: string) => ({ mail: `${code}@example.com` })),
}));
vi.mock('../class/cloud/start', () => ({ startCloud: cloud.start }));
vi.mock('../class/cloud/account', () => ({ cloudAccount: () => ({ lookUp: cloud.lookUp }) }));
vi.mock('../services/list.generated', () => ({
  serviceFiles: [
    { name: 'broken', load: () => Promise.reject(new Error('no such package')), operations: ['Broken:get'] },
  ],
}));

let userData: string;
let shell: RecordingShell;
/** The functions that release what a test has registered. */
const domains: (() => void)[] = [];

/**
 * Tests in which the report or the page never answers call this with `void`, since they can't
 * count on `run` to finish.
 */
async function start(): Promise<Core> {
  const core = new Core(shell, new MainWindow(shell, async () => 'http://localhost:3008/'));
  await core.run();
  return core;
}

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'kv-core-'));
  shell = new RecordingShell({ userData });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterEach(() => {
  // A test that fails halfway would otherwise leave its fake clock to the next one.
  vi.useRealTimers();
  vi.restoreAllMocks();
  for (const signOff of domains.splice(0)) signOff();
  common.mainWindow = null;
  // `exit` does nothing while a quit is noted, so the next test could not quit.
  noteQuit(false);
  removeFolder(userData);
});

test('a domain that fails at start costs only itself', async () => {
  cloud.start.mockImplementationOnce(() => {
    throw new Error('执行周期无效');
  });
  shell.answers.trayFailure = 'no place for it';
  const core = await start();
  // Outside macOS the fallback is `minimize` only if there is no tray, so this shows that the
  // tray's failure was taken into account.
  expect(core.window.closing.getRuntimeInfo()).toMatchObject({
    trayAvailable: false,
    backgroundFallback: 'minimize',
  });
  expect(shell.windows).toHaveLength(1);
  const logged = vi.mocked(console.error).mock.calls.flat().join('\n');
  expect(logged).toContain('导入文件失败 broken: no such package');
  expect(logged).toContain('执行周期无效');
});

test('an installation gets its id once', async () => {
  await start();
  const id = common.store?.get<string>('installId');
  expect(id).toMatch(/^[\da-f-]{36}$/);
  shell = new RecordingShell({ userData });
  await start();
  expect(common.store?.get('installId')).toBe(id);
});

test('the sync of a new installation begins while its report still waits for an answer', async () => {
  // Calls from earlier tests must not end the wait below.
  cloud.start.mockClear();
  vi.spyOn(buildSettings, 'api', 'get').mockReturnValue('http://127.0.0.1');
  // This request never settles. If the start waited for the report before the sync, `cloud.start`
  // would not be called and the wait would fail.
  vi.spyOn(globalThis, 'fetch').mockReturnValue(new Promise(() => {}));
  void start();
  await until(() => expect(cloud.start).toHaveBeenCalled());
  expect(fetch).toHaveBeenCalled();
});

test('a browser that ends by itself brings the window again as it was, and without a screen the program ends', async () => {
  await start();
  // Only `closed` is emitted, without a `close` before it, so `ClosingTalk` is not asked. The
  // window is looked up at each call, so the second crash hits the replacement.
  const crash = () => {
    shell.windows.at(-1)?.contents.destroy();
    shell.windows.at(-1)?.emit('closed');
  };
  // Bound before the spy is set, or the mock would call itself.
  const createWindow = shell.createWindow.bind(shell);
  // The spy reads this variable at each load, so the assignment further down decides how the next
  // window's load ends.
  let load = () => Promise.resolve();
  vi.spyOn(shell, 'createWindow').mockImplementation((options) => {
    const window = createWindow(options);
    vi.spyOn(window.contents, 'load').mockImplementation(() => load());
    return window;
  });
  shell.windows[0]?.minimize();
  crash();
  await until(() => expect(shell.windows[1]?.state).toMatchObject({ minimized: true, visible: true }));
  expect(common.mainWindow).toBe(shell.windows[1]);
  expect(shell.calls).not.toContainEqual(['end']);

  load = () => Promise.reject(new NoDisplayError('no screen'));
  crash();
  await until(() => expect(shell.calls).toContainEqual(['end']));
});

test('a quit lets every domain save, whatever becomes of the others', async () => {
  const core = await start();
  let saved = false;
  domains.push(
    onQuit('broken', () => Promise.reject(new Error('gone'))),
    onQuit('slow', async () => {
      await new Promise((done) => setTimeout(done, 50));
      saved = true;
    }),
  );
  core.window.closing.exit();
  // `end` may come only after the slow function's 50 ms, although the other one has already failed
  // by then.
  await until(() => expect(shell.calls.at(-1)).toEqual(['end']));
  expect(saved).toBe(true);
  // The arguments are compared exactly, so `slow` must not be named among the failures.
  expect(console.error).toHaveBeenCalledWith('退出时本机资源未在时限内确认全部释放。', 'broken');
  expect(shell.tray?.destroyed).toBe(true);
});

test('a quit while the page still loads releases what it has opened', async () => {
  const createWindow = shell.createWindow.bind(shell);
  vi.spyOn(shell, 'createWindow').mockImplementation((options) => {
    const window = createWindow(options);
    // The load never ends, so the quit arrives in the middle of the start.
    vi.spyOn(window.contents, 'load').mockReturnValue(new Promise(() => {}));
    return window;
  });
  const release = vi.fn();
  domains.push(onQuit('any', release));
  void start();
  await until(() => expect(shell.windows).toHaveLength(1));
  // The shell is told directly, because `start` has not returned a `Core` yet.
  shell.quit();
  await until(() => expect(shell.calls.at(-1)).toEqual(['end']));
  expect(release).toHaveBeenCalledOnce();
});

test('a domain that hangs holds the end back for 2500 ms and no longer', async () => {
  const core = await start();
  // `setImmediate` stays real, so the test can still let a turn of the event loop pass while the
  // clock stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const hangs = new Promise<void>((begun) => {
    const hang = () => {
      begun();
      return new Promise(() => {});
    };
    domains.push(onQuit('hanging', hang));
  });
  core.window.closing.exit();
  // The clock may move only once the quit has reached the hanging function.
  await hangs;
  vi.advanceTimersByTime(2499);
  // Gives pending promises a turn, so that an end at 2499 ms would already be recorded. The one
  // millisecond after it completes the 2500.
  await new Promise((turn) => setImmediate(turn));
  expect(shell.calls).not.toContainEqual(['end']);
  vi.advanceTimersByTime(1);
  vi.useRealTimers();
  await until(() => expect(shell.calls).toContainEqual(['end']));
  expect(console.error).toHaveBeenCalledWith('退出时本机资源未在时限内确认全部释放。', 'hanging');
});

test("a cloud login from the browser is the page's to ask about, with the account's name", async () => {
  await start();
  const callBack = (address: string) => {
    shell.emit('second-instance', ['--flag', address], new CancelableEvent());
    return new Promise((done) => setTimeout(done, 10));
  };
  // None of these yields a code: without the parameter `get('code')` returns null, and `code=`
  // gives an empty string. Both stop before the account is looked up.
  for (const address of ['kv://login', 'kv://login?code=', 'kv://%']) await callBack(address);
  expect(cloud.lookUp).not.toHaveBeenCalled();
  await callBack('kv://login?code=stranger');
  cloud.lookUp.mockRejectedValueOnce(new Refusal('验证码已过期'));
  await callBack('kv://login?code=late');
  const events = shell.windows[0]?.contents.sent.filter(([channel]) => channel === 'cloud_login');
  expect(events?.map(([, event]) => event)).toEqual([
    { type: 'offer', offer: { code: 'stranger', name: 'stranger@example.com' } },
    { type: 'error', message: '验证码已过期' },
  ]);
});
