import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { afterEach, expect, test, vi } from 'vitest';
import { alive } from '../../../test/peers/processes';
import { type PosixProcessRecord, parseProcesses, readPosixProcesses } from './posix_processes';
import {
  captureLocalPosixSession,
  type OwnedProcesses,
  type PosixSystem,
  terminateLocalPosixSession,
  UnreachableProcessesError,
} from './posix_session';

const started: ChildProcess[] = [];
afterEach(() => {
  for (const { pid } of started.splice(0)) {
    try {
      process.kill(-(pid ?? 0), 'SIGKILL');
    } catch {
      // The test has already ended the process.
    }
  }
});

/**
 * Starts a process with a session of its own, as a terminal's shell has. It prints the ids of the processes
 * that it starts.
 */
async function startLeader(script: string): Promise<{ pid: number; children: number[] }> {
  const child = spawn('/bin/bash', ['-c', `${script}; echo; read -r`], {
    detached: true,
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  started.push(child);
  let text = '';
  while (!text.endsWith('\n')) text += String(await once(child.stdout, 'data'));
  return { pid: child.pid ?? 0, children: text.trim().split(' ').map(Number) };
}

const end = (pid: number, force: boolean, owned: OwnedProcesses = new Map()) =>
  terminateLocalPosixSession(
    pid,
    'linux',
    () => force,
    null,
    () => undefined,
    owned,
  );

test('ends background jobs and what has left the session, but no other session', async () => {
  const other = await startLeader('sleep 99 & echo -n $!');
  // The first child leaves the session and ignores the hang-up, so a normal end can't reach it.
  const { pid, children } = await startLeader(
    `said=$(mktemp -u); setsid sh -c 'trap "" HUP; echo -n "$$ "; >$0; sleep 99; :' $said &
    until [ -e $said ]; do sleep 0.01; done; rm $said; set -m; sleep 99 & echo -n $!`,
  );
  const owned: OwnedProcesses = new Map();
  await expect(end(pid, false, owned)).rejects.toMatchObject({ code: 'LOCAL_OPERATION_TIMEOUT' });
  expect(alive([pid, ...children])).toEqual([children[0]]);

  // The child's parent has died, so only the entry in the map still leads to it.
  await end(pid, true, owned);
  expect(alive([pid, ...children])).toEqual([]);
  expect(alive([other.pid, ...other.children])).toHaveLength(2);
});

test('a change of mind turns the end under way into a forced one', async () => {
  const { pid } = await startLeader('trap "" HUP; echo -n 0');
  let force = false;
  setTimeout(() => {
    force = true;
  }, 100);
  await terminateLocalPosixSession(
    pid,
    'linux',
    () => force,
    null,
    () => undefined,
    new Map(),
  );
  expect(alive([pid])).toEqual([]);
});

test('a capture finds what has started since, and refuses another process with the same id', async () => {
  const { pid, children } = await startLeader('sleep 99 & echo -n $!');
  const owned: OwnedProcesses = new Map();
  expect(await captureLocalPosixSession(pid, 'linux', owned)).toBe(String(pid));
  expect([...owned.keys()].sort()).toEqual([pid, ...children].sort());

  owned.set(pid, 'another start');
  await expect(end(pid, true, owned)).rejects.toMatchObject({ code: 'LOCAL_OPERATION_TIMEOUT' });
  expect(alive([pid, ...children])).toHaveLength(2);
});

test('never aims at this process, at init or at a process that leads no session', async () => {
  for (const pid of [0, 1, 1.5, process.pid])
    await expect(end(pid, true)).rejects.toMatchObject({ code: 'LOCAL_PTY_START_FAILED' });
  const child = spawn('/bin/sleep', ['9']);
  await expect(end(child.pid ?? 0, true)).rejects.toMatchObject({ code: 'LOCAL_OPERATION_TIMEOUT' });
  expect(child.kill()).toBe(true);
});

test('requests share a listing until it begins, never after', async () => {
  const first = readPosixProcesses('linux');
  expect(readPosixProcesses('linux')).toBe(first);
  await new Promise(setImmediate);
  const later = readPosixProcesses('linux');
  expect(later).not.toBe(first);
  await Promise.all([first, later]);
});

/** A recorded system, macOS or another one. Its processes end when they get a signal, unless they refuse. */
function recorded(listing: string, refuses: number[] = []) {
  const signals: string[] = [];
  let processes = parseProcesses(listing) ?? [];
  const system: PosixSystem = {
    readProcesses: async (): Promise<PosixProcessRecord[]> => processes,
    signal(pid, signal) {
      signals.push(`${signal} ${pid}`);
      if (refuses.includes(pid)) throw Object.assign(new Error(), { code: 'EPERM' });
      processes = processes.filter((process) => process.pid !== pid);
    },
  };
  return { system, signals };
}

const LISTING = `
    1     0     1 Ss   Tue Sep 29 13:00:00 2026
  500     1   500 Ss   Tue Sep 29 14:00:00 2026
  501   500   501 S+   Tue Sep 29 14:00:01 2026
  502   501   501 Z    Tue Sep 29 14:00:02 2026
  600     1   600 Ss   Tue Sep 29 14:00:00 2026
`;
const endRecorded = (system: PosixSystem, force: boolean) =>
  terminateLocalPosixSession(
    500,
    'darwin',
    () => force,
    '500',
    () => undefined,
    new Map(),
    system,
  );

test('a program of another user stops a normal end, and a forced one goes on to the shell', async () => {
  const normal = recorded(LISTING, [501]);
  await expect(endRecorded(normal.system, false)).rejects.toMatchObject({ code: 'LOCAL_OPERATION_TIMEOUT' });
  expect(normal.signals).toEqual(['SIGHUP 501']);

  const forced = recorded(LISTING, [501]);
  await expect(endRecorded(forced.system, true)).rejects.toBeInstanceOf(UnreachableProcessesError);
  expect(forced.signals.slice(0, 3)).toEqual(['SIGKILL 501', 'SIGKILL 500', 'SIGKILL 501']);
});

test('an end that the machine has slept through is one all the same', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const { system } = recorded(LISTING);
  const signal: PosixSystem['signal'] = (pid, name) => {
    system.signal(pid, name);
    vi.advanceTimersByTime(60_000);
  };
  await endRecorded({ ...system, signal }, false);
  vi.useRealTimers();
});

test('a listing with a line of another form is no listing', () => {
  expect(parseProcesses(LISTING)).toHaveLength(5);
  expect(parseProcesses(`${LISTING}  700 1 700 S`)).toBeNull();
});
