import { expect, test } from 'vitest';
import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import type { AgentModelToolCall } from '../../../types/agent_message';
import type { AgentResourceRef } from '../../../types/agent_resource';
import {
  localAgentCallSummary,
  localAgentCheckpointSummary,
  localAgentModelObservation,
  summarizeLocalAgentResult,
} from './local_audit';

const here = { kind: 'local', deviceId: 'device', environmentId: 'environment' } as const;
const host = { kind: 'terminal', connectionId: 'host' } as const;

const call = (name: string, args: unknown): AgentModelToolCall => ({
  id: name,
  name,
  arguments: typeof args === 'string' ? args : JSON.stringify(args),
});
const checkpoint = (boundTargets: AgentResourceRef[], fields: Partial<AgentCheckpoint>): AgentCheckpoint => ({
  version: 1,
  messages: [],
  iterations: 1,
  boundTargets,
  boundResources: [],
  platformCapabilities: [],
  ...fields,
});

test('of a call that changes this machine only its outline is kept', () => {
  const write = call('local_file_write_atomic', {
    path: '/a',
    content: '密码',
    mode: undefined,
    note: 'BODY',
  });
  expect(JSON.parse(localAgentCallSummary(write).arguments)).toEqual({
    bodyOmitted: true,
    path: '/a',
    contentSha256: expect.stringMatching(/^[0-9a-f]{64}$/),
    contentBytes: 6,
  });
  for (const args of ['{"content":"BODY', '["BODY"]'])
    expect(localAgentCallSummary(call('local_file_delete', args)).arguments).toBe('{"bodyOmitted":true}');
  const run = call('local_command_exec', { command: 'ls', cwd: '/a', missingCapability: 'BODY' });
  expect(JSON.parse(localAgentCallSummary(run).arguments)).toEqual({
    bodyOmitted: true,
    command: 'ls',
    cwd: '/a',
  });
  const remote = call('file_read', { path: '/a' });
  expect(localAgentCallSummary(remote)).toBe(remote);
  expect(JSON.parse(localAgentCallSummary(call('web_search', { query: 'BODY' }), true).arguments)).toEqual({
    bodyOmitted: true,
  });
});

test('of a result from this machine its facts are kept, and the model gets a cut text of the rest', () => {
  const result = {
    ok: false,
    data: {
      status: 'unknown',
      changeId: '1',
      recoveryPath: '/b',
      stdout: 'BODY '.repeat(4000),
      matches: ['BODY'],
    },
    error: 'LOCAL_OPERATION_OUTCOME_UNKNOWN',
    metadata: { localWorkspace: true, note: 'BODY' },
  };
  expect(summarizeLocalAgentResult(result)).toEqual({
    ok: false,
    data: { bodyOmitted: true, status: 'unknown', changeId: '1', recoveryPath: '/b', matchCount: 1 },
    error: 'LOCAL_OPERATION_OUTCOME_UNKNOWN',
    metadata: { localWorkspace: true },
  });
  const observation = localAgentModelObservation(result, 1000);
  expect(observation.length).toBeLessThan(1400);
  expect(JSON.parse(observation)).toMatchObject({
    data: { status: 'unknown', stdout: expect.stringMatching(/^BODY BODY.*\n.*省略.*\n.*BODY $/) },
    metadata: { localWorkspace: true },
  });
  const remote = { ok: true, data: 'BODY' };
  expect(summarizeLocalAgentResult(remote)).toBe(remote);
});

test.each([
  ['has ended without success', { exitCode: 1 }, '命令退出码：1'],
  ['was killed', { exitCode: null }, '命令没有自行结束'],
  ['is none', {}, 'LOCAL_AGENT_INTERNAL_ERROR'],
])('a model hears what has gone wrong with a command that %s', (_, data, error) => {
  const result = { ok: false, data, error: 'LOCAL_AGENT_INTERNAL_ERROR' };
  expect(JSON.parse(localAgentModelObservation(result, 1000)).error).toContain(error);
});

test('a stored checkpoint repeats nothing of what was done here, and all else', () => {
  const local = call('native_file_read', { targetRef: here, path: '/a', query: 'BODY' });
  const remote = call('file_read', { targetRef: host, path: '/b', query: 'kept' });
  const full = checkpoint([here, host], {
    messages: [
      { role: 'user', content: 'kept' },
      {
        role: 'assistant',
        content: 'BODY',
        reasoning: 'BODY',
        providerState: { a: 'BODY' },
        toolCalls: [local, remote],
      },
      { role: 'tool', toolCallId: 'a', content: localAgentModelObservation({ ok: true, data: 'BODY' }, 100) },
      { role: 'assistant', content: 'kept', providerState: { a: 'kept' }, toolCalls: [remote] },
      { role: 'tool', toolCallId: 'b', content: 'kept {' },
    ],
    pendingToolCall: local,
    remainingToolCalls: [remote, local],
    inFlightToolCall: local,
    inFlightToolCalls: [local],
  });
  const before = structuredClone(full);
  const summary = localAgentCheckpointSummary(full);
  expect(full).toEqual(before);
  expect(JSON.stringify(summary)).not.toContain('BODY');
  for (const at of [0, 3, 4]) expect(summary.messages[at]).toBe(full.messages[at]);
  expect([summary.messages[1]?.toolCalls?.[1], summary.remainingToolCalls?.[0]]).toEqual([remote, remote]);
  expect(summary.messages[1]).not.toHaveProperty('reasoning');
});

test.each([
  [[here], '{}', true],
  [[here], '{"targetRef":{"kind":"terminal"}}', false],
  [[here, host], '{}', false],
  [[here, host], '{', true],
  [[host], '{', false],
])('a call without a clear target: %j, %s', (targets, args, isSummarized) => {
  const pendingToolCall = call('web_search', args);
  const summary = localAgentCheckpointSummary(checkpoint(targets, { pendingToolCall }));
  expect(summary.pendingToolCall?.arguments.includes('bodyOmitted')).toBe(isSummarized);
});
