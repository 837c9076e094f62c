/*
 * Runs `NativeHelper` against real child processes and real files, to see which process serves a
 * call and how a call settles when its process is stopped, killed or hung. The tests rename one
 * small file back and forth in a fresh folder. Most let a first call finish, so that its process
 * lies idle and is the one that the next call takes; its id can then be stopped or watched.
 */
import { mkdtempSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canMount, hungFolder } from '../../../test/peers/bad_disks';
import { identityOf } from '../../../test/peers/native_identity';
import { ownHelpers } from '../../../test/peers/processes';
import { until } from '../../../test/peers/until';
import { NativeHelper } from './native_helper';

let folder = '';
let helper = new NativeHelper();
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-native-'));
  helper = new NativeHelper();
  writeFileSync(join(folder, 'old'), 'text');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The identity is read when this is called, so the file must already have the name `name`. Each
 * request therefore has to be built after the rename before it is over.
 */
const request = (name: string, newName: string) => {
  const path = join(folder, name);
  return { path, target: join(folder, newName), expected: identityOf(path) };
};
const { signal } = new AbortController();

test('one process serves call after call, gets nothing of our environment and stands in no folder', async () => {
  const others = ownHelpers();
  await helper.change('rename', request('old', 'new'), { signal });
  await helper.change('rename', request('new', 'old'), { signal });
  const [pid, ...more] = ownHelpers().filter((process) => !others.includes(process));
  expect(more).toEqual([]);
  const environment = readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').filter(Boolean);
  const names = environment.map((line) => line.split('=')[0]);
  expect(names.filter((name) => !name?.startsWith('NODE_CHANNEL_'))).toEqual([
    'PATH',
    'LANG',
    'LC_ALL',
    'UV_THREADPOOL_SIZE',
  ]);
  expect(readlinkSync(`/proc/${pid}/cwd`)).toBe('/');
});

test.runIf(canMount())(
  'a call in a hung folder holds up nobody, and is over when its process has gone',
  async () => {
    await helper.change('rename', request('old', 'new'), { signal });
    const [pid = 0] = ownHelpers().slice(-1);
    const hung = await hungFolder();
    try {
      const [settled, onStuck] = [vi.fn(), vi.fn()];
      // The identity comes from the healthy file `new`; only the path then leads into the hung
      // folder.
      const inHungFolder = { ...request('new', 'old'), path: join(hung.path, 'file') };
      const call = { signal, silenceMs: 1000, onStuck };
      const stuck = helper.change('rename', inHungFolder, call).catch(settled);
      await helper.change('rename', request('new', 'old'), { signal });
      // The process has been killed, but the system hasn't ended its call yet.
      await until(() => expect(readFileSync(`/proc/${pid}/status`, 'utf8')).toMatch(/ShdPnd:\s+0*100$/m));
      // Silence ends the call after 1000 ms, and `onStuck` follows 2000 ms after the kill, as the
      // process still exists.
      await until(() => expect(onStuck).toBeCalled());
      expect(settled).not.toBeCalled();
      hung.end();
      await stuck;
      expect(settled.mock.lastCall).toMatchObject([{ code: 'LOCAL_OPERATION_OUTCOME_UNKNOWN' }]);
      expect(ownHelpers()).not.toContain(pid);
    } finally {
      hung.end();
    }
  },
);

test('what a call answers when it is stopped depends on how far it had come', async () => {
  await helper.change('rename', request('old', 'new'), { signal });
  const [pid = 0] = ownHelpers().slice(-1);
  const call = new AbortController();
  // A stopped process can't answer, so the request waits.
  process.kill(pid, 'SIGSTOP');
  // The stopped process is still connected and idle, so this call takes it. The request counts as
  // asked, which is why a cancel gives an unknown outcome.
  const canceled = helper.change('rename', request('new', 'old'), { signal: call.signal });
  // While that request waits, the next one gets a process of its own.
  await helper.change('rename', request('new', 'newer'), { signal });
  call.abort();
  await expect(canceled).rejects.toMatchObject({ code: 'LOCAL_OPERATION_OUTCOME_UNKNOWN' });
  expect(ownHelpers()).not.toContain(pid);

  const [next = 0] = ownHelpers().slice(-1);
  process.kill(next, 'SIGSTOP');
  const died = helper.change('rename', request('newer', 'old'), { signal });
  process.kill(next, 'SIGKILL');
  await expect(died).rejects.toMatchObject({ code: 'LOCAL_OPERATION_OUTCOME_UNKNOWN' });

  const before = ownHelpers();
  // A signal that was aborted beforehand is noticed before a process is taken. Nothing can have
  // changed, so the code is a plain cancel.
  await expect(
    helper.change('rename', request('newer', 'old'), { signal: call.signal }),
  ).rejects.toMatchObject({ code: 'LOCAL_OPERATION_CANCELED' });
  expect(ownHelpers()).toEqual(before);
});

test('a machine that slept does not take what works for hung', async () => {
  await helper.change('rename', request('old', 'new'), { signal });
  const renamed = helper.change('rename', request('new', 'old'), { signal, silenceMs: 2000 });
  // Lets the request go out before the thread is blocked.
  await setImmediate();
  // Blocks for 2500 ms, longer than the limit of 2000 ms. The silence is counted in ten parts of
  // 200 ms, and the block uses up only one, so the answer is still heard.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2500);
  await renamed;
});

test('one process stands ready as long as somebody wants it to', async () => {
  const others = ownHelpers();
  const own = () => ownHelpers().filter((process) => !others.includes(process));
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  try {
    const letGo = [helper.keepReady(), helper.keepReady()];
    await helper.isAvailable();
    letGo[0]?.();
    // Letting go twice counts once: the keepers go from 2 to 1, not to 0.
    letGo[0]?.();
    vi.advanceTimersByTime(120_000);
    const [pid, ...more] = own();
    expect(more).toEqual([]);
    await helper.change('rename', request('old', 'new'), { signal });
    expect(own()).toEqual([pid]);
    letGo[1]?.();
    // With no keeper left, the first idle check after 30 s dismisses the process.
    vi.advanceTimersByTime(60_000);
    await until(() => expect(own()).toEqual([]));
  } finally {
    vi.useRealTimers();
  }
});
