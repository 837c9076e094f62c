/*
 * Starts commands on an SSH server, takes away the call that waits for them, and checks that they
 * are followed until they are over. One test instead begins from stored records, as after a
 * restart. What is reported, the list of left commands and the server's own processes are
 * compared, since each could be wrong alone.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { saveHost, startAgentCall } from '../../../../test/peers/agent_call';
import { trustedOptions } from '../../../../test/peers/file_session';
import { commandsWith, longSleep } from '../../../../test/peers/processes';
import { shareServer } from '../../../../test/peers/shared_server';
import { startSlowLine } from '../../../../test/peers/slow_line';
import { type SshServer, startSshServer } from '../../../../test/peers/sshd';
import { until } from '../../../../test/peers/until';
import type { LeftCommand } from '../../server/command';
import { AgentEventStore } from '../records/event_store';
import { leftCommandsOf, waitForLeft } from '../records/left_commands';
import { endLeftCommands, followCommand, followLeftCommands } from './follow_command';
import { createCurrentAgentExecutionRouter } from './router';

const router = createCurrentAgentExecutionRouter();
let server: SshServer;
let hostId: string;
shareServer(startSshServer, (started) => {
  server = started;
  trustedOptions(server);
  const host = saveHost(server);
  hostId = host.kind === 'local' ? '' : host.connectionId;
});

/**
 * Turns the failure of a call into the command it left behind. Both handlers go to one `then`, so
 * the error thrown for a command that ended normally isn't taken for such a failure.
 */
const leftBy = (command: Promise<unknown>): Promise<LeftCommand> =>
  command.then(
    () => {
      throw new Error('It has ended.');
    },
    (error) => error.left,
  );

/** Follows a command and collects what is reported: false while it runs, true when it is over. */
function follow(runId: string, left: LeftCommand): boolean[] {
  // The first false is there as soon as this returns, because `followCommand` reports a known
  // command before it first waits.
  const told: boolean[] = [];
  void followCommand(runId, hostId, left, (isOver) => told.push(isOver));
  return told;
}

test('a command behind a line that was cut is followed until somebody ends it', async () => {
  const line = await startSlowLine(server.port, 1_000_000);
  const cut = { ...server, port: line.port };
  trustedOptions(cut);
  const host = saveHost(cut);
  const call = await startAgentCall([host]);
  const sleep = longSleep();
  // Within two seconds the server has told of the command's shell.
  const asked = { command: `sleep 2; ${sleep}`, mayTakeLong: true, timeoutMs: 60_000 };
  // Not awaited yet, since the call fails only after the line is closed below.
  const left = leftBy(router.command(call, host, 'command.exec', asked));
  await until(() => expect(commandsWith(sleep)).toHaveLength(1));
  line.close();
  // `hostId` has the server's own port, so the follower doesn't depend on the closed line.
  const told = follow('cut', await left);
  expect(leftCommandsOf('cut')).toMatchObject([{ mayEnd: true }]);
  expect(commandsWith(sleep)).toHaveLength(1);
  const number = leftCommandsOf('cut')[0]?.number ?? 0;
  const waitFor = (limitMs: number) => waitForLeft(hostId, number, limitMs, new AbortController().signal);
  expect(await waitFor(1)).toBe(true);
  // This wait begins before the command is ended and must resolve to false by that, long before
  // its limit of 60 seconds.
  const end = waitFor(60_000);
  await endLeftCommands('cut');
  expect(commandsWith(sleep)).toEqual([]);
  expect(await end).toBe(false);
  // The follower hears of the end through its own request to the server, so true may arrive a
  // little later.
  await until(() => expect(told).toEqual([false, true]));
  expect(leftCommandsOf('cut')).toEqual([]);
});

test('what was left at work when the program ended is followed again', async () => {
  const store = new AgentEventStore();
  const boundTargets = [{ kind: 'terminal', connectionId: hostId }] as const;
  const runId = store.createRun({ conversationId: 'c', task: 't', boundTargets: [...boundTargets] }).id;
  const over = { connectionId: hostId, shell: '1/1', asRoot: false, mayEnd: true };
  // The shell 1/1 is recorded as left and then as over, so only 1/2 below remains open.
  for (const type of ['command_left', 'command_over'] as const) store.append(runId, type, 'created', over);
  store.append(runId, 'command_left', 'created', { ...over, shell: '1/2' });
  followLeftCommands(store);
  expect(leftCommandsOf(runId)).toHaveLength(1);
  // The process id of the recorded shell belongs to another process by now.
  await until(() => expect(leftCommandsOf(runId)).toEqual([]));
  // This needs no waiting: the follower removes the command from the list and records its end
  // without a pause in between.
  expect(store.listOpenCommands()).toEqual([]);
});

test('what may not stop in its middle is followed to its end', async () => {
  const host = { kind: 'terminal', connectionId: hostId } as const;
  const stop = new AbortController();
  const call = await startAgentCall([host], stop.signal);
  const [begun, go] = ['begun', 'go'].map((name) => join(server.home, name)) as [string, string];
  const command = `sleep 2; touch ${begun}; until [ -e ${go} ]; do sleep 0.1; done`;
  const left = leftBy(router.command(call, host, 'command.exec', { command, runsToEnd: true }));
  // The file appears only after the two seconds of sleep, so the stop comes in the middle of the
  // command's work.
  await until(() => expect(existsSync(begun)).toBe(true));
  stop.abort();
  const told = follow('stopped', await left);
  expect(leftCommandsOf('stopped')).toMatchObject([{ mayEnd: false }]);
  // Does nothing here, because a command with `mayEnd` false never registers a function that ends
  // it.
  await endLeftCommands('stopped');
  expect(told).toEqual([false]);
  // Lets the command's loop finish by itself, which is the only way to its end in this test.
  writeFileSync(go, '');
  await until(() => expect(told).toEqual([false, true]));
});
