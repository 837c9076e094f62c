/*
 * Runs the signal tool against real child processes on two kinds of test server and reads the
 * outcome from how each child ends. Plain calls carry no findings; `lookFirst` yields a call that
 * does, and that call is replayed both unchanged and with another PID. The last test needs no
 * server, as it only builds commands.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { userInfo } from 'node:os';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { type Handles, openHandles } from '../../../../../test/peers/handles';
import { buildProcessSignalCommand, processSignalTool } from './process_signal';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

test.each([
  ['bash and dash', () => ServerFiles.start()],
  ['BusyBox', () => ServerFiles.startSmall()],
])('a signal reaches its process, and a missing process is a failure, with %s', async (_, start) => {
  const server = await start();
  const sleeper = spawn('sleep', ['600']);
  // Listening starts before the signal is sent, so the exit can't be missed.
  const ended = once(sleeper, 'exit');
  const signal = (pid: unknown) => server.asRoot.call(processSignalTool, { pid, signal: 'USR1' });
  // The PID goes in as a string of digits and comes back as a number.
  expect(await signal(String(sleeper.pid))).toMatchObject({
    ok: true,
    data: { pid: sleeper.pid, signal: 'USR1' },
  });
  expect(await ended).toEqual([null, 'SIGUSR1']);
  const other = spawn('sleep', ['601']);
  const otherEnded = once(other, 'exit');
  const { call } = await server.asRoot.lookFirst(processSignalTool, { pid: other.pid, signal: 'TERM' });
  expect(call.found).toMatchObject({ program: 'sleep 601', user: userInfo().username });
  // The findings describe `sleep 601`, but the PID is that of the test runner. The comparison has
  // to fail before `kill`, or the runner itself would get the TERM.
  const again = server.asRoot.call(processSignalTool, { ...call, pid: process.pid });
  expect(await again).toMatchObject({ ok: false, error: expect.stringContaining('sleep 601') });
  expect(await server.asRoot.call(processSignalTool, call)).toMatchObject({ ok: true });
  expect(await otherEnded).toEqual([null, 'SIGTERM']);
  // This is the highest PID that passes validation, and Linux gives out only lower ones, so no
  // process has it.
  const gone = server.asRoot.lookFirst(processSignalTool, { pid: 4_194_304, signal: 'TERM' });
  await expect(gone).rejects.toThrow('进程不存在');
  // Without findings nothing compares the process first, so the failure comes from `kill` itself.
  expect(await signal(4_194_304)).toMatchObject({
    ok: false,
    error: expect.stringContaining('No such process'),
    data: { execution: { exitCode: 1 } },
  });
  // A copy of `sleep` named `sshd` is enough, because the refusal goes by the name in `/proc`.
  const wayIn = spawn(server.copyCommand('sleep', 'sshd'), ['600']);
  const hangUp = { pid: wayIn.pid, signal: 'HUP' };
  expect(await server.call(processSignalTool, hangUp)).toMatchObject({
    ok: false,
    error: expect.stringContaining('无法再登录'),
  });
  await expect(server.lookFirst(processSignalTool, hangUp)).rejects.toThrow('无法再登录');
  // `kill` gives true only if the child was still there, so the refused HUP never reached it.
  expect(wayIn.kill()).toBe(true);
  await server.stop();
});

test('only one process gets only a known signal', () => {
  // To `kill`, 0 and -1 would mean whole groups of processes; 4194305 is one above the limit.
  for (const pid of [0, 4_194_305, '12; id', -1, 1.5, undefined, ''])
    expect(() => buildProcessSignalCommand(pid, 'TERM')).toThrow('进程 PID 不合法');
  for (const signal of ['STOP; id', 'term', 'SIGTERM', undefined])
    expect(() => buildProcessSignalCommand(1234, signal)).toThrow('进程信号不受支持');
});
