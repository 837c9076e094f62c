import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import type { AgentFileChangeStatus } from '../../../types/agent_file_change';
import { LocalAgentContextError } from '../policy/local_errors';
import { AgentFileChangeStore, type NativeFileChangeCall } from './file_changes';

const flush = vi.hoisted(() => vi.fn());
vi.mock('./flush', async (original) => {
  const { flushAgentDatabase } = await original<typeof import('./flush')>();
  return { flushAgentDatabase: flush.mockImplementation(flushAgentDatabase) };
});

let handles: Handles;
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => handles.close());

const store = new AgentFileChangeStore();
const change = (id: string) => ({
  id,
  path: '/etc/hosts',
  backupPath: '/etc/hosts.backup',
  expectedSha256: 'old',
  appliedSha256: 'new',
  validator: 'none' as const,
});
const server = { runId: 'first', toolCallId: 'write', terminalId: 'server' };

const id = (digit: number) => `0000000a-0000-4000-8000-00000000000${digit}`;
const target = { kind: 'local', deviceId: id(1), environmentId: id(2) } as const;
const native = (fields: Partial<NativeFileChangeCall> = {}): NativeFileChangeCall => ({
  runId: 'first',
  operationId: 'write',
  snapshot: { target },
  assertCurrent() {},
  ...fields,
});

test('a change is written down, applied and taken back by another run of the same server', async () => {
  const created = await store.create(server, change('1'));
  expect(created).toMatchObject({
    status: 'preparing',
    targetRef: null,
    localMetadata: '',
    originalSha256: '',
  });
  expect(() => store.getForRollback('1', 'server')).toThrow('从未写入');

  store.markApplied(created, 'old');
  expect(() => store.getForRollback('1', 'other')).toThrow('Agent 文件变更记录不存在');
  const second = { ...server, runId: 'second', toolCallId: 'undo' };
  const failed = store.markRollbackOutcome(
    store.getForRollback('1', 'server'),
    second,
    'rollback_failed',
    'password=a',
  );
  expect(failed).toMatchObject({ error: 'password=[redacted]', rolledBackAt: '' });
  store.markRollbackOutcome(failed, second, 'rolled_back');
  expect(store.list({ terminalId: 'server' })).toEqual([
    expect.objectContaining({
      runId: 'first',
      originalSha256: 'old',
      status: 'rolled_back',
      error: '',
      rollbackRunId: 'second',
      rollbackToolCallId: 'undo',
      rolledBackAt: expect.stringMatching(/Z$/),
    }),
  ]);
  expect(() => store.getForRollback('1', 'server')).toThrow('已恢复');
  await expect(store.create({ runId: 'first' }, change('2'))).rejects.toThrow('文件变更缺少目标终端');
});

test.each<[AgentFileChangeStatus, boolean]>([
  ['unknown', true],
  ['rollback_unknown', true],
  ['failed', false],
  ['rolled_back_validation_failed', false],
])('a write that ended as %s', async (status, canRollBack) => {
  const written = store.markWriteOutcome(await store.create(server, change('1')), status, '', 'old');
  expect(store.markWriteOutcome(written, status).originalSha256).toBe('old');
  const find = () => store.getForRollback('1', 'server').id;
  if (canRollBack) expect(find()).toBe('1');
  else expect(find).toThrow('已恢复');
});

test('a change of this machine belongs to one of its environments', async () => {
  const created = await store.createNative(native(), null, change('1'));
  store.markApplied({ ...created, localMetadata: '{"version":"a"}' }, 'old');
  const upperCase = { ...target, deviceId: target.deviceId.toUpperCase() };
  expect(store.getNativeChange('1', upperCase)).toMatchObject({
    status: 'applied',
    localMetadata: '{"version":"a"}',
  });
  const other = { ...target, environmentId: id(3) };
  expect(store.getNativeChange('1', other)).toBeUndefined();
  const mismatch = new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
  expect(() => store.getNativeChange('1', { kind: 'terminal', connectionId: 'server' })).toThrow(mismatch);

  const revoked = native({
    runId: 'second',
    assertCurrent() {
      throw new LocalAgentContextError('LOCAL_AGENT_AUTHORIZATION_REVOKED');
    },
  });
  await expect(store.createNative(revoked, null, change('2'))).rejects.toThrow(
    'LOCAL_AGENT_AUTHORIZATION_REVOKED',
  );
  await expect(store.createNative(native(), null, change('1'))).rejects.toThrow(
    'LOCAL_AGENT_REQUEST_CONFLICT',
  );
  expect(store.list()).toHaveLength(1);

  const elsewhere = { ...revoked, snapshot: { target: other } };
  expect(() => store.markNativeRollbackOutcome(created, elsewhere, 'rolled_back')).toThrow(mismatch);
  // The file was changed back already, so that is recorded even without a right to act.
  expect(store.markNativeRollbackOutcome(created, revoked, 'rolled_back').rollbackRunId).toBe('second');
});

test('no file is changed of which a power cut could take the record', async () => {
  flush.mockRejectedValueOnce(new Error('EIO'));
  await expect(store.create(server, change('1'))).rejects.toThrow('EIO');
  expect(store.list()).toMatchObject([{ status: 'failed', error: 'EIO' }]);
});

test('a page of changes has a usual length and a longest one, newest first', async () => {
  flush.mockResolvedValue(undefined);
  for (let number = 0; number < 201; number++) await store.create(server, change(`${number}`));
  expect(store.list({ limit: 0 })).toHaveLength(50);
  expect(store.list({ runId: 'other' })).toEqual([]);
  const all = store.list({ limit: 500 });
  expect([all.length, all[0]?.id]).toEqual([200, '200']);
});
