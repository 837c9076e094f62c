/*
 * Runs commands through the router on real SSH servers, and checks when logins are shared,
 * replaced and ended, and what a refusal tells. Most tests share one server and count its
 * connections in its log, so they compare with a count taken beforehand. Whether a command still
 * runs is seen from the processes of this machine, where each long sleep can be found by its
 * command line. Tests that need other settings, a server nobody knows or a line that can be cut
 * start their own.
 */
import { eq } from 'drizzle-orm';
import { expect, test, vi } from 'vitest';
import { saveHost, startAgentCall } from '../../../../test/peers/agent_call';
import { trustedOptions } from '../../../../test/peers/file_session';
import { commandsWith, longSleep } from '../../../../test/peers/processes';
import { shareServer } from '../../../../test/peers/shared_server';
import { startSlowLine } from '../../../../test/peers/slow_line';
import { type SshServer, startSshServer } from '../../../../test/peers/sshd';
import { until } from '../../../../test/peers/until';
import { common } from '../../../common/common';
import { Terminal } from '../../../entity/terminal';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { HostAuth, HostRoute } from '../../../types/saved_host';
import { addCredential } from '../../hosts/credentials';
import { addGroup } from '../../hosts/groups';
import { dismiss, openNotices, trust } from '../../trust/notices';
import type { ResourceScope } from './operations';
import { createCurrentAgentExecutionRouter } from './router';
import { logOutRun } from './run_logins';

const router = createCurrentAgentExecutionRouter();
let server: SshServer;
let host: AgentResourceRef;
// `trustedOptions` comes before any login: a server that isn't known yet makes a command wait for
// a person's answer, as a later test shows.
shareServer(startSshServer, (started) => {
  server = started;
  trustedOptions(server);
  host = saveHost(server);
});

/**
 * The default is evaluated at each call, so it finds the host although that is saved later than
 * this line runs.
 */
const run = (call: ResourceScope, command: string, ref = host) =>
  router.command(call, ref, 'command.exec', { command });
const idOf = (ref: AgentResourceRef) => (ref.kind === 'local' ? '' : ref.connectionId);
/**
 * Splitting gives one part more than there are matches: two connections make three parts.
 */
const connections = (to = server) => to.log().split('Connection from').length - 1;

test('the commands of a call share one login, which ends with it and with whatever still runs', async () => {
  const before = connections();
  const call = await startAgentCall([host]);
  // An exit code other than 0 is a result like any other, and doesn't reject.
  const results = await Promise.all([run(call, 'echo one'), run(call, 'echo two >&2; exit 3')]);
  expect(results).toMatchObject([
    { stdout: 'one\n', exitCode: 0, signal: '', truncated: false },
    { stderr: 'two\n', exitCode: 3 },
  ]);
  const sleep = longSleep();
  // The expectation is attached now, because the rejection comes while `endCall` is still being
  // awaited.
  const left = expect(run(call, sleep)).rejects.toThrow('SSH 命令已取消');
  await until(() => expect(commandsWith(sleep)).toHaveLength(1));
  await router.endCall(call);
  // Checked without `until`: when `endCall` resolves, the process must already be gone.
  expect(commandsWith(sleep)).toEqual([]);
  await left;
  await expect(run(call, 'echo late')).rejects.toMatchObject({
    name: 'AbortError',
    message: 'SSH 命令已取消',
  });
  // Four commands, one of them after the end of the call, have led to a single login.
  expect(connections()).toBe(before + 1);
  // The log may lag behind, so this is polled. It compares the counts of the whole log, not just
  // those of this test.
  await until(() => expect(server.log().split('Disconnected from').length - 1).toBe(connections()));
});

test('a stop kills the command, and is heard while the server lets nobody in', async () => {
  const stop = new AbortController();
  const call = await startAgentCall([host], stop.signal);
  const sleep = longSleep();
  const stopped = expect(run(call, sleep)).rejects.toThrow('SSH 命令已取消');
  await until(() => expect(commandsWith(sleep)).toHaveLength(1));
  stop.abort();
  await stopped;
  // The rejection has to come after the process has ended, so there is no waiting here either.
  expect(commandsWith(sleep)).toEqual([]);

  const next = new AbortController();
  const waiting = await startAgentCall([host], next.signal);
  // The frozen server can't finish a login, so the stop has to end the wait by itself.
  server.freeze();
  const refused = expect(run(waiting, 'true')).rejects.toThrow('SSH 命令已取消');
  next.abort();
  await refused;
  // The tests below use the same server.
  server.thaw();
});

test('where a login takes one command at a time, the next one gets a login of its own', async () => {
  // `MaxSessions 1` lets sshd open a single session for each connection.
  const narrow = await startSshServer({ config: ['MaxSessions 1'] });
  trustedOptions(narrow);
  const ref = saveHost(narrow);
  const call = await startAgentCall([ref]);
  // The first command waits for a file that the second one creates. One after the other over a
  // single login, they would never end, so both must run at the same time.
  const both = [run(call, 'until [ -e go ]; do sleep 0.1; done', ref), run(call, 'touch go', ref)];
  await Promise.all(both);
  for (const command of ['echo 1', 'echo 2', 'echo 3']) await run(call, command, ref);
  // The three later commands ran one by one and found a free login, so it is still two.
  expect(connections(narrow)).toBe(2);
  await router.endCall(call);
  await narrow.stop();
});

test('a lost line fails the command, which is never sent again; the next one logs in anew', async () => {
  const line = await startSlowLine(server.port, 1_000_000);
  // The line has a port of its own, so trust must be given for that port too.
  trustedOptions({ ...server, port: line.port });
  const ref = saveHost(server, { port: line.port });
  const call = await startAgentCall([ref]);
  const sleep = longSleep();
  const lost = expect(run(call, sleep, ref)).rejects.toThrow('无法确认服务器上的命令是否已结束');
  await until(() => expect(commandsWith(sleep)).toHaveLength(1));
  const before = connections();
  line.cut();
  await lost;
  // Nobody can tell how far the command got. Sending it again over a new login might run it twice.
  expect(connections()).toBe(before);
  expect(await run(call, 'true', ref)).toMatchObject({ exitCode: 0 });
  expect(connections()).toBe(before + 1);
  await router.endCall(call);
  line.close();
});

test('a command that takes long outlives a server that is slow to answer, and a line that is cut between two waits', async () => {
  const line = await startSlowLine(server.port, 1_000_000);
  trustedOptions({ ...server, port: line.port });
  const ref = saveHost(server, { port: line.port });
  const call = await startAgentCall([ref]);
  const sleep = longSleep();
  // Within a second the server has told of the command's shell.
  const asked = { command: `sleep 1; ${sleep}`, mayTakeLong: true, timeoutMs: 2000 };
  // The sleep outlasts the two seconds, so the answer is a number by which the command can be
  // waited for. The default of 0 is there for the type.
  const { running = 0 } = await router.command(call, ref, 'command.exec', asked);
  const wait = () => router.waitFor(call, ref, 'command.exec', running, 1);
  expect(await wait()).toMatchObject({ running });

  // The clock jumps ahead by 70 seconds, so the login seems to have been unused for that long. The
  // next command then meets a server that is silent at first.
  const later = performance.now() + 70_000;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => later);
  line.rest(true);
  const next = run(call, 'true', ref);
  // For five seconds the program waits for an answer from the silent server.
  await new Promise((resolve) => setTimeout(resolve, 6000));
  clock.mockRestore();
  line.rest(false);
  expect(await next).toMatchObject({ exitCode: 0 });
  // The same login must have survived the silence, as a new one would know nothing of this
  // command.
  expect(await wait()).toMatchObject({ running });

  line.cut();
  // The first attempts may still go over the lost login and fail, so they are repeated until one
  // gets through.
  await until(async () => expect(await run(call, 'true', ref)).toMatchObject({ exitCode: 0 }));
  await expect(wait()).rejects.toMatchObject({ code: 'COMMAND_UNKNOWN', left: { mayEnd: true } });
  // The cut has ended the login but not the process, so the refusal above may not claim that the
  // command has ended.
  expect(commandsWith(sleep)).not.toEqual([]);
  await router.endCall(call);
  line.close();
});

test('a run logs in to a server once, until it has ended or the saved host was changed', async () => {
  const ref = saveHost(server);
  const before = connections();
  // Counts the parts and not the matches, so it is one too high. That cancels out, as it is
  // compared with `partedBefore`, which is counted the same way.
  const partings = () => server.log().split('Disconnected from').length;
  const partedBefore = partings();
  const step = async (work: (call: ResourceScope) => Promise<unknown>) => {
    // Each step is a call of its own. The common `runId` is what lets them share a login.
    const call = { ...(await startAgentCall([ref])), runId: 'long' };
    await work(call).finally(() => router.endCall(call));
  };
  const sleep = longSleep();
  await step(async (call) => {
    const left = expect(run(call, sleep, ref)).rejects.toThrow('SSH 命令已取消');
    await until(() => expect(commandsWith(sleep)).toHaveLength(1));
    // The end of a call stops its command, but the login stays for the run. `step` ends the call
    // once more afterwards, which must do no harm.
    await router.endCall(call);
    await left;
  });
  await step((call) => run(call, 'true', ref));
  await step((call) => router.list(call, ref, 'file.list', server.home));
  // Two commands and a listing of files, in three calls, have used one login.
  expect(connections()).toBe(before + 1);
  // The host still lets the key in, so the login works. The address and user are unchanged too, so
  // the call isn't refused, but a login made from the old row may not be used any more.
  const change = { auType: HostAuth.privateKey, pass: 'other' };
  common.dataSource
    ?.update(Terminal)
    .set(change)
    .where(eq(Terminal.id, idOf(ref)))
    .run();
  await step((call) => run(call, 'true', ref));
  expect(connections()).toBe(before + 2);
  await logOutRun('long', false);
  // Both logins must be closed: the one from before the change and the one after it.
  await until(() => expect(partings()).toBe(partedBefore + 2));
});

test('a server that nobody knows yet, also on the way, is asked about while the time of the call stands still', async () => {
  // There is no `trustedOptions` for this server, so the first login has to ask.
  const stranger = await startSshServer();
  const direct = saveHost(stranger);
  // The target is known here, but the way to it leads through the stranger.
  const behind = saveHost(server, { proxyType: HostRoute.jumpHost, jumpId: idOf(direct) });
  const answer = async (ref: AgentResourceRef, give: (id: string) => void) => {
    // Collects what the call is told: true when the waiting for a person begins, false when it is
    // over.
    const told: boolean[] = [];
    const call = { ...(await startAgentCall([ref])), waiting: (begun: boolean) => told.push(begun) };
    const done = run(call, 'echo hello', ref).finally(() => router.endCall(call));
    await until(() => expect(openNotices()).toMatchObject([{ kind: 'unknown', port: stranger.port }]));
    expect(told).toEqual([true]);
    give(openNotices()[0]?.id ?? '');
    // The check runs after a refusal as well as after a success, and `finally` passes the refusal
    // on to the caller.
    await done.finally(() => expect(told).toEqual([true, false]));
  };
  await expect(answer(direct, dismiss)).rejects.toThrow('未获信任');
  await expect(answer(behind, dismiss)).rejects.toThrow('未获信任');
  // Both refusals came before any key was offered to the stranger.
  expect(stranger.log()).not.toContain('publickey');
  // Trust is given last, because a server that is known raises no more questions.
  await answer(behind, trust);
  await stranger.stop();
});

test('the model learns of a host what is no secret, and a host that has changed is refused', async () => {
  addGroup(null, 'Live', 'live');
  const details = { name: 'Known', remark: 'Careful', homeDir: '/srv', groupId: 'live' };
  const ref = saveHost(server, details);
  const call = await startAgentCall([ref]);
  const known = await router.context(call, ref, 'resource.context');
  expect(known).toEqual({
    ...{ id: idOf(ref), name: 'Known', host: server.host, port: server.port, user: server.user },
    ...{ osType: 'linux', homeDir: '/srv', remark: 'Careful', group: 'Live' },
    ...{ usesCredential: false, usesProxy: false, usesJumpHost: false },
  });
  // Writes straight into the saved row, as if somebody edited the host while the task is running.
  const change = (fields: Partial<typeof Terminal.$inferInsert>) =>
    common.dataSource
      ?.update(Terminal)
      .set(fields)
      .where(eq(Terminal.id, idOf(ref)))
      .run();
  const { host: address, port, user } = server;
  // The jump host has the same address as the target, so the refusal below names that address as
  // the new way.
  const jump = saveHost(server, { name: 'Jump' });
  addCredential({ name: 'shared', auType: 0, user: 'root', pass: 'p', privateKey: '', passphrase: '' }, '7');
  // Undoes each change before the next one, so that a refusal tells of a single difference. The
  // ids of the credential and the jump host stay in the row, but count for nothing once both types
  // are back.
  const own = { host: address, port, user, auType: HostAuth.privateKey, proxyType: HostRoute.direct };
  for (const [other, told] of [
    [{ host: 'localhost' }, `地址 ${address}:${port} → localhost:${port}`],
    [{ port: port + 1 }, `地址 ${address}:${port} → ${address}:${port + 1}`],
    [{ auType: HostAuth.credential, credentialId: '7' }, `用户 ${user} → root`],
    [{ proxyType: HostRoute.jumpHost, jumpId: idOf(jump) }, `代理或跳板机 无 → ${address}:${port}`],
  ] as const) {
    change(other);
    const refusal = `此连接在任务开始后已更改，未执行任何操作；请发起新的任务（${told}）`;
    await expect(run(call, 'true', ref)).rejects.toThrow(refusal);
    change(own);
  }
  // With the old values back the same call works again: a refusal doesn't end it.
  expect(await run(call, 'true', ref)).toMatchObject({ exitCode: 0 });
  // Comes last, as it isn't undone. Commands and context refuse such a host with different
  // messages.
  change({ osType: 1 });
  await expect(run(call, 'true', ref)).rejects.toThrow('当前工具只支持 Linux SSH 终端');
  await expect(router.context(call, ref, 'resource.context')).rejects.toThrow('目标终端不存在');
});
