import { expect, test } from 'vitest';
import { authorizedFolder } from '../../../../../test/peers/authorized_folder';
import { until } from '../../../../../test/peers/until';
import { common } from '../../../../common/common';
import { sha256 } from '../../../../common/digest';
import type { BoundAgentResourceSnapshot } from '../../../../types/agent_resource';
import {
  assertLocalAgentSnapshot,
  createLocalAgentExecutionAdapter,
  LocalAgentResourceProvider,
  shutdownLocalAgentExecutions,
} from './resources';
import {
  localCommandExecTool,
  localFileDeleteTool,
  localFileRollbackTool,
  localFileWriteAtomicTool,
  localWorkspaceSearchTool,
  type WorkspaceTool,
  type WorkspaceToolContext,
} from './tools';

const peer = authorizedFolder();
const { at, text } = peer;
const { signal } = new AbortController();
const adapter = createLocalAgentExecutionAdapter();
const terminal = (connectionId: string) => ({ kind: 'terminal', connectionId }) as const;

test('the folder is the one resource, and no saved host is ever taken for it', async () => {
  const provider = new LocalAgentResourceProvider();
  const [resource, ...others] = await provider.listAvailable();
  expect(others).toEqual([]);
  expect(resource).toMatchObject({
    ref: terminal(peer.id),
    label: peer.folder,
    providerId: 'local-workspace',
  });
  expect(await provider.resolve(terminal(peer.id))).toEqual(resource);
  for (const ref of [
    terminal('saved-host'),
    terminal(`${peer.id}0`),
    { ...terminal(peer.id), kind: 'ftp' } as const,
  ])
    expect(await provider.resolve(ref)).toBeUndefined();
  common.deviceStore = null;
  expect(await provider.listAvailable()).toEqual([]);
  await expect(adapter.stat(peer.id, at('notes'), signal)).rejects.toThrow('LOCAL_AGENT_STATE_INVALID');
});

test('only what is described as the folder may go by such an id', async () => {
  const [genuine] = await new LocalAgentResourceProvider(peer.workspaces).listAvailable();
  if (!genuine) throw new Error('no folder');
  const host = { ref: terminal('1'), capabilities: [], providerId: 'x', executorIds: [] };
  for (const resource of [genuine, host]) expect(() => assertLocalAgentSnapshot(resource)).not.toThrow();
  const forged: Partial<BoundAgentResourceSnapshot>[] = [
    { capabilities: [...genuine.capabilities, 'file.chmod'] },
    { executorIds: [...genuine.executorIds, 'ftp'] },
    { providerId: 'x' },
    { ref: terminal('1') },
    { ref: { kind: 'local', deviceId: '', environmentId: '' } },
  ];
  for (const part of forged)
    expect(() => assertLocalAgentSnapshot({ ...genuine, ...part })).toThrow('LOCAL_AGENT_RESOURCE_REVOKED');
});

test('what the system says of a failure stays here', async () => {
  await expect(adapter.read(peer.id, at('none'), 0, 1, signal)).rejects.toThrow(/^LOCAL_FILE_NOT_FOUND$/);
});

/** Leads a tool's call to the folder, as a router would. */
function callOf(tool: WorkspaceTool, args: Record<string, unknown>, ref = terminal(peer.id)) {
  const { localWrite, localRollback, localDelete, localCommand, searchWorkspace } = adapter;
  const call = peer.call();
  const context: WorkspaceToolContext = {
    targetRef: ref,
    boundTargets: [terminal(peer.id)],
    executionRouter: {
      localWrite: (_, __, input) => localWrite(peer.id, call, input, signal),
      localRollback: (_, __, input) => localRollback(peer.id, call, input, signal),
      localDelete: (_, __, input) => localDelete(peer.id, call, input, signal),
      localCommand: (_, __, input) => localCommand(peer.id, call, input, signal),
      searchWorkspace: (_, __, input) => searchWorkspace(peer.id, input, signal),
    },
  };
  return tool.execute(context, args);
}
const command = (text: string) => ({ command: text, cwd: peer.folder, missingCapability: 'a test' });

test('a model finds, changes and restores a text, and runs a command', async () => {
  expect(await callOf(localWorkspaceSearchTool, { query: 'old', mode: 'content' })).toMatchObject({
    ...{ ok: true, data: { matches: [{ path: at('notes'), line: 1 }] } },
  });
  const args = {
    path: at('notes'),
    expectedSha256: sha256('old'),
    content: 'new',
    targetRef: terminal(peer.id),
  };
  const written = await callOf(localFileWriteAtomicTool, args);
  expect([written.ok, text('notes')]).toEqual([true, 'new']);
  const { changeId } = written.data as { changeId: string };
  expect(await callOf(localFileRollbackTool, { changeId })).toMatchObject({ ok: true });
  expect(text('notes')).toBe('old');
  expect(await callOf(localCommandExecTool, command('cat notes'))).toMatchObject({
    ...{ ok: true, data: { stdout: 'old' } },
  });
  expect(await callOf(localCommandExecTool, command('exit 1'))).toMatchObject({
    ...{ ok: false, error: 'LOCAL_AGENT_COMMAND_FAILED', data: { exitCode: 1 } },
  });
});

const DIGEST = 'a'.repeat(64);
test.each<[error: string, tool: WorkspaceTool, args: object, id?: string]>([
  [
    'LOCAL_REQUEST_INVALID',
    localFileWriteAtomicTool,
    { path: '/a', expectedSha256: DIGEST, content: 'password: [redacted]' },
  ],
  ['LOCAL_REQUEST_INVALID', localFileRollbackTool, { changeId: 'a'.repeat(48), force: true }],
  ['LOCAL_REQUEST_INVALID', localFileDeleteTool, { path: '/a', expectedSha256: DIGEST, mode: 'forever' }],
  ['LOCAL_AGENT_COMMAND_DENIED', localCommandExecTool, { ...command('rm -rf .'), cwd: '/a' }],
  ['LOCAL_INTERNAL_ERROR', localFileRollbackTool, { changeId: 'a'.repeat(48) }, 'other'],
  ['LOCAL_REQUEST_INVALID', localWorkspaceSearchTool, { query: 'a', mode: 'all' }],
  ['目标资源不属于当前 Agent 运行', localWorkspaceSearchTool, { query: 'a', mode: 'name' }, 'other'],
])('%s is told of a call that leads nowhere', async (error, tool, args, id) => {
  const target = id === undefined ? undefined : terminal(id);
  expect(await callOf(tool, { ...args }, target)).toEqual({ ok: false, error });
});

// This has to be the last test: after it, this process refuses every change.
test('at the end of the program, commands have ended before it goes on', async () => {
  const request = command('touch begun; sleep 900');
  const running = adapter.localCommand(peer.id, peer.call(), request, signal);
  await until(() => expect(peer.names()).toContain('begun'));
  let isOver = false;
  void running.then(() => {
    isOver = true;
  });
  await shutdownLocalAgentExecutions();
  expect(isOver).toBe(true);
  expect(await running).toMatchObject({ status: 'cancelled' });
  const late = adapter.localCommand(peer.id, peer.call(), request, signal);
  await expect(late).rejects.toThrow('LOCAL_OPERATION_CANCELED');
  expect(await adapter.stat(peer.id, at('notes'), signal)).toMatchObject({ sizeBytes: 3 });
});
