import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import type { AgentGrantScope } from '../../../rules/agent_permissions';
import type { AgentResourceRef } from '../../../types/agent_resource';
import type { AgentDecision } from './approval_store';
import { AgentEventStore } from './event_store';
import type { AgentToolCallRow, NewAgentToolCall } from './tool_call_store';

let handles: Handles;
let runId: string;
const store = new AgentEventStore();
beforeEach(() => {
  handles = openHandles();
  runId = store.createRun({ conversationId: 'talk', task: '', terminalId: 'first' }).id;
});
afterEach(() => handles.close());

const second: AgentResourceRef = { kind: 'terminal', connectionId: 'second' };
const newCall = (fields: Partial<NewAgentToolCall> = {}) =>
  store.createToolCall({
    runId,
    callId: 'call',
    toolName: 'service_restart',
    toolVersion: '1.0.0',
    arguments: { name: 'nginx' },
    risk: 'controlled',
    approval: 'pending',
    targetRef: second,
    ...fields,
  });
const decide = (decision: Partial<AgentDecision> = {}, callId = 'call') =>
  store.decideToolCall(runId, callId, { approved: true, ...decision });
const current = (call: AgentToolCallRow) => store.getToolCall(call.runId, call.callId) as AgentToolCallRow;
const stored = () => [
  store.listToolCalls(runId),
  store.listApprovals(runId),
  store.listPermissionGrants(runId),
  store.listEvents(runId),
];

test('a call that waits runs once after a yes, and never again', async () => {
  const call = newCall();
  expect(newCall({ arguments: { name: 'other' } })).toEqual(call);
  expect(store.listApprovals()).toMatchObject([{ terminalId: 'second', status: 'pending', decidedAt: '' }]);
  expect(await store.claimToolCall(call)).toBe(false);
  expect(decide()).toEqual(current(call));
  expect(() => decide()).toThrow('此操作已经决定过了');
  expect(await Promise.all([store.claimToolCall(call), store.claimToolCall(call)])).toEqual([true, false]);
  // The end of the call is recorded with a row from before the decision, which must stay.
  store.updateToolCall(call.id, { status: 'unknown', output: { ok: false }, error: 'lost', durationMs: 5 });
  expect(current(call)).toMatchObject({ approval: 'approved', status: 'unknown', output: '{"ok":false}' });
  expect(await store.claimToolCall(call)).toBe(false);
  expect(store.listPermissionGrants()).toEqual([]);
  expect(store.listEvents(runId).at(-1)).toMatchObject({
    type: 'approval_granted',
    state: 'waiting_approval',
  });
});

test('a claim that might not outlast a power cut is taken back, and the call does not run', async () => {
  const call = newCall({ approval: 'not_required' });
  rmSync(join(handles.userData, 'db/agent.db-wal'));
  await expect(store.claimToolCall(call)).rejects.toThrow('ENOENT');
  expect(current(call)).toEqual(call);
});

test('an approval of more than one call lasts for a while, and the next one renews it', () => {
  const minutes = [undefined, 5000, -10].map((expiresInMinutes, index) => {
    const callId = `call ${index}`;
    newCall({ callId });
    decide({ scope: 'tool_run', expiresInMinutes }, callId);
    const [grant, ...others] = store.listPermissionGrants(runId);
    expect(others).toEqual([]);
    expect(grant).toMatchObject({
      terminalId: 'second',
      targetRef: JSON.stringify(second),
      argumentHash: '',
    });
    return Math.round((Date.parse(grant?.expiresAt ?? '') - Date.now()) / 60_000);
  });
  expect(minutes).toEqual([60, 1440, 1]);

  const exact = newCall({ callId: 'exact' });
  decide({ scope: 'call_signature' }, 'exact');
  const [grant] = store.listPermissionGrants(runId);
  expect(grant).toMatchObject({
    scope: 'call_signature',
    argumentHash: exact.argumentHash,
    status: 'active',
  });
  expect(store.revokePermissionGrant(grant?.id ?? '')).toMatchObject({ status: 'revoked' });
  expect(() => store.revokePermissionGrant('x')).toThrow('此授权已被删除');
});

test('a decision that fails leaves the call waiting', () => {
  newCall();
  newCall({ callId: 'write', risk: 'write' });
  const before = stored();
  const gone = () => {
    throw new Error('the page has gone');
  };
  const refusals: [Partial<AgentDecision>, string, string][] = [
    [{ assertCurrent: gone }, 'call', 'the page has gone'],
    [{}, 'other', '记录中已没有此操作'],
    [{ scope: 'ever' as AgentGrantScope }, 'call', '不能授权这么久'],
    [{ scope: 'tool_run' }, 'write', '此操作只能允许一次，或允许完全相同的操作'],
    [{ scope: 'tool_run', approved: false }, 'write', '此操作只能允许一次，或允许完全相同的操作'],
  ];
  for (const [decision, callId, reason] of refusals) expect(() => decide(decision, callId)).toThrow(reason);
  expect(stored()).toEqual(before);
  expect(decide({ approved: false })).toMatchObject({ approval: 'denied', status: 'denied' });
  expect(store.listApprovals(runId).at(-1)).toMatchObject({ status: 'denied', grantScope: 'once' });
});

const id = (digit: number) => `0000000a-0000-4000-8000-00000000000${digit}`;
const target = { kind: 'local' as const, deviceId: id(2), environmentId: id(3) };

test('of a change on this machine only a summary is kept, and a yes is for exactly that change', () => {
  const args = { cwd: '/home/me', path: '/etc/hosts', content: 'the whole body' };
  const fields = {
    toolName: 'local_file_write_atomic',
    toolVersion: '3.0.0',
    targetRef: target,
    risk: 'write',
  } as const;
  expect(() => newCall({ ...fields, arguments: args })).toThrow('本机工具缺少精确参数摘要');
  newCall({ ...fields, arguments: args, argumentHash: 'a'.repeat(64) });
  expect(readFileSync(join(handles.userData, 'db/agent.db-wal')).includes('the whole body')).toBe(false);

  const before = stored();
  expect(() => decide()).toThrow('操作与询问时不同');
  const yesTo = (digest: string) => () => decide({ call: { digest: () => digest } });
  expect(yesTo('b'.repeat(64))).toThrow('操作与询问时不同');
  expect(stored()).toEqual(before);
  expect(yesTo('a'.repeat(64))()).toMatchObject({ approval: 'approved', status: 'pending' });
});

test('a run that ends leaves nothing open on this machine, and of what had begun nobody claims to know the end', async () => {
  const local = { targetRef: target, argumentHash: '0'.repeat(64) };
  const begun = newCall({ ...local, callId: 'begun', approval: 'not_required' });
  await store.claimToolCall(begun);
  newCall({ ...local, callId: 'waiting' });
  newCall({ callId: 'remote' });
  const statuses = () => store.listToolCalls(runId).map(({ status, error }) => [status, error]);
  store.settleLocalToolCalls(runId);
  const unknown = ['unknown', 'LOCAL_AGENT_RESULT_UNKNOWN'];
  expect(statuses()).toEqual([unknown, ['waiting_approval', ''], ['waiting_approval', '']]);
  store.finish(runId, 'cancelled');
  expect(statuses()).toEqual([unknown, ['cancelled', 'LOCAL_AGENT_CANCELLED'], ['waiting_approval', '']]);
});

test('what waits in a run and what it may do are taken back together', () => {
  newCall({ callId: 'granted' });
  decide({ scope: 'tool_run' }, 'granted');
  newCall();
  const otherRun = store.createRun({ conversationId: 'talk', task: '' }).id;
  newCall({ runId: otherRun });
  store.invalidateLocalApprovals(runId);
  const after = stored();
  expect(after).toMatchObject([
    [{ status: 'pending' }, { status: 'cancelled', approval: 'denied' }],
    [{ status: 'denied' }, { status: 'approved' }],
    [{ status: 'revoked' }],
    [{}, {}],
  ]);
  store.invalidateLocalApprovals(runId);
  expect(stored()).toEqual(after);
  expect(store.getToolCall(otherRun, 'call')?.status).toBe('waiting_approval');
});
