/*
 * Checks system queries end to end through a test launcher: what they answer, and how they fail
 * when the folder, host or distribution is no longer the one expected. One call context is made
 * for the whole suite and shared, so a test that changes it has to put it back. Failures while
 * preparing reject, whereas failures while executing come back as a result with ok false.
 */
import { mkdirSync, renameSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { wslCall } from '../../../../../test/peers/wsl_call';
import { canBeGuest, WslLauncher } from '../../../../../test/peers/wsl_launcher';
import { LocalAgentContextError } from '../../policy/local_errors';
import type { LocalNativeCallContext } from '../calls/call_context';
import type { NativeSystemToolName } from '../queries/queries';
import { prepareWslSystemOperation, probeWslSystemCapabilities } from './queries';

describe.skipIf(!canBeGuest)('a distribution', () => {
  const launcher = new WslLauncher();
  const { folder } = launcher;
  const { signal } = new AbortController();
  let call: LocalNativeCallContext;
  beforeAll(async () => {
    call = await wslCall(launcher, folder);
  });
  afterAll(() => launcher.remove());

  // The host is passed explicitly, since requireGuest refuses any host but Windows.
  const prepare = (tool: NativeSystemToolName, request: object = {}) =>
    prepareWslSystemOperation(call, tool, request, 'windows');
  const ask = async (tool: NativeSystemToolName, request?: object) =>
    (await prepare(tool, request)).execute(signal);
  const failed = (code: string) => ({ ok: false, error: code, data: { status: 'failed', code } });

  test('answers', async () => {
    // Port 0 lets the system pick a free port, which can be read only once the server is
    // listening.
    const server = createServer().listen(0, '127.0.0.1');
    await new Promise((resolve) => server.once('listening', resolve));
    const address = server.address();
    const port = typeof address === 'object' ? address?.port : undefined;
    const ports = await ask('native_port_list', { port, protocol: 'tcp' });
    server.close();
    const row = { protocol: 'tcp', address: '127.0.0.1', port, pid: null };
    expect(ports.data).toMatchObject({ items: [row], total: 1 });
    // The guest program sees the processes of the machine that runs this test, so the test can
    // look itself up.
    const own = await ask('native_process_list', { pid: process.pid });
    expect(own.data).toMatchObject({ items: [{ pid: process.pid, parentPid: process.ppid }], total: 1 });
    const facts = await ask('native_system_info');
    expect(Object.keys(facts.data as object)).toHaveLength(7);
    expect(facts.data).toMatchObject({ platform: 'linux', architecture: process.arch });
    const versions = await ask('native_tool_versions', { tools: ['python'] });
    expect(versions.data).toMatchObject({
      items: [{ tool: 'python', availability: 'available', code: null }],
    });
  });

  test('tells what can be asked', async () => {
    const { executable, wsl } = call;
    const probe = (host: 'windows' | 'linux', caller = signal) =>
      probeWslSystemCapabilities(executable, 'Ubuntu', wsl?.guestIdentity ?? '', vi.fn(), caller, host);
    expect(await probe('windows')).toEqual([
      'system.snapshot',
      'command.lookup',
      'process.list',
      'network.ports',
    ]);
    // Another host is no error: the list is just empty, and no launcher is started.
    expect(await probe('linux')).toEqual([]);
    // An aborted caller is noticed before anything is asked.
    await expect(probe('windows', AbortSignal.abort())).rejects.toThrow('LOCAL_AGENT_CANCELLED');
  });

  test('runs nothing in a folder that took the place of the one that was prepared', async () => {
    const work = join(folder, 'work');
    mkdirSync(work);
    const prepared = await prepare('native_system_info', { cwd: 'work' });
    // The path stays the same but now leads to a different folder. Comparing paths would miss
    // this; the identity noted while preparing does not.
    renameSync(work, `${work}-before`);
    mkdirSync(work);
    expect(await prepared.execute(signal)).toEqual(failed('LOCAL_AGENT_DIRECTORY_INVALID'));
  });

  test('is asked nothing on another host, or in the name of another one', async () => {
    const { environment } = call;
    // Only the environment is renamed here, so it disagrees with the snapshot and the guest of the
    // same call.
    const other = { ...call, environment: { ...environment, distribution: 'Debian' } };
    for (const [context, host] of [
      [call, 'linux'],
      [other, 'windows'],
    ] as const)
      await expect(prepareWslSystemOperation(context, 'native_system_info', {}, host)).rejects.toThrow(
        'LOCAL_AGENT_CAPABILITY_UNAVAILABLE',
      );
  });

  test('that has changed is asked nothing, and keeps no place', async () => {
    const changed = async () => {
      throw new LocalAgentContextError('LOCAL_AGENT_ENVIRONMENT_CHANGED');
    };
    // All five are prepared while the guest still verifies, so that each fails only when it is
    // executed.
    const operations = await Promise.all([1, 2, 3, 4, 5].map(() => prepare('native_system_info')));
    const { wsl } = call;
    if (!wsl) throw new Error('no guest');
    const { verify } = wsl;
    wsl.verify = changed;
    for (const operation of operations)
      expect(await operation.execute(signal)).toEqual(failed('LOCAL_AGENT_ENVIRONMENT_CHANGED'));
    // With verify restored, a further query must succeed. It could be refused if the five failures
    // had kept their places in the budget.
    wsl.verify = verify;
    expect(await ask('native_system_info')).toMatchObject({ ok: true });
  });
});
