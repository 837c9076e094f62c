/*
 * Sends rows that the agent's stores have really written through the converters for the page, and
 * checks what is told, what is held back and how damaged texts are treated. Each test makes its
 * own run or memory between the opening and the closing of the handles, while the store object is
 * shared. Events and plans are appended to a run first and then read back as rows, since the
 * converters take rows and not ids.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import { agentDatabase } from './database';
import { AgentEventStore } from './event_store';
import { DatabaseAgentMemoryStore } from './memory/store';
import {
  agentEventPage,
  planFromEvents,
  toAgentApprovalDTO,
  toAgentMemoryDTO,
  toAgentPermissionGrantDTO,
  toAgentRunDTO,
  toAgentToolCallDTO,
} from './page_records';

let handles: Handles;
const store = new AgentEventStore();
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => handles.close());

const newRun = (terminalId = '') => store.createRun({ conversationId: 'talk', task: 'a', terminalId });
const terminal = (connectionId: string) => ({ kind: 'terminal', connectionId });

test('the page gets a run, its calls and its approvals without what only the agent may know', async () => {
  const { id: runId } = newRun('web');
  const checkpoint: AgentCheckpoint = {
    version: 1,
    messages: [{ role: 'user', content: 'hidden text' }],
    iterations: 1,
    boundTargets: [],
    boundResources: [],
    platformCapabilities: [],
  };
  // This puts the hidden text into the run's own row, so that the last check below fails as soon
  // as the checkpoint is told.
  await store.saveCheckpoint(runId, checkpoint);
  const shared = { runId, toolVersion: '1.0.0', approval: 'pending', arguments: { path: '/a' } } as const;
  for (const [toolName, risk, scope] of [
    ['file_mkdir', 'write', 'call_signature'],
    ['service_restart', 'controlled', 'tool_run'],
  ] as const) {
    // A pending call also gets an approval row, which is what `decideToolCall` decides on. The
    // tool's name serves as the call's id, as it differs between the two.
    store.createToolCall({ ...shared, toolName, risk, callId: toolName });
    store.decideToolCall(runId, toolName, { approved: true, scope });
  }

  const run = store.getRun(runId);
  const told = {
    run: run && toAgentRunDTO(run),
    calls: store.listToolCalls(runId).map(toAgentToolCallDTO),
    approvals: store.listApprovals(runId).map((row) => toAgentApprovalDTO(row, ['once'])),
    grants: store.listPermissionGrants(runId).map(toAgentPermissionGrantDTO),
  };
  // Neither call has been carried out, so both count in `all` and none in `changes`. The calls
  // named no target and tell null, but their approvals fall back on the run's terminal.
  expect(told).toMatchObject({
    run: { localExecutions: null, boundTargets: [terminal('web')], steps: { all: 2, changes: 0 } },
    calls: [{ targetRef: null, arguments: { path: '/a' }, output: null }, {}],
    approvals: [{ targetRef: terminal('web'), allowedGrantScopes: ['once'] }, {}],
    grants: [{ argumentBound: false }, { argumentBound: true }],
  });
  const hash = store.listToolCalls(runId)[0]?.argumentHash;
  // If the hash were missing, the next check would look for the word "undefined" and pass without
  // having shown anything.
  expect(hash).toHaveLength(64);
  expect(JSON.stringify(told)).not.toMatch(`${hash}`);
  expect(JSON.stringify(told)).not.toMatch('hidden text');
});

test('a damaged run is told as such, and one of an earlier version as it was', () => {
  const run = newRun('local:1');
  expect(toAgentRunDTO(run).requestedRefs).toEqual([terminal('local:1')]);
  // A damaged reference throws instead of becoming an empty list, which would look like a run that
  // is bound to nothing. The row is copied, so the stored one stays whole.
  expect(() => toAgentRunDTO({ ...run, boundTargets: '{' })).toThrow('Agent 资源引用损坏');
  expect(() => toAgentRunDTO({ ...run, localExecutions: '{' })).toThrow('LOCAL_AGENT_INVALID_INPUT');
});

test('events come in pages that follow each other', async () => {
  const { id } = newRun();
  for (const text of ['first', 'second']) store.append(id, 'plan_failed', 'planning', { error: text });
  // The creation of the run is event 1, so the two texts are events 2 and 3. With a limit of 2,
  // the first page also fetches event 3, and that is how it knows of more.
  const page = (after: number) => agentEventPage(store.listEvents(id, after, 2), after, 2);
  expect(await page(0)).toMatchObject({
    items: [{ sequence: 1 }, { sequence: 2 }],
    nextSequence: 2,
    hasMore: true,
  });
  expect(await page(2)).toMatchObject({
    items: [{ payload: { error: 'second' } }],
    nextSequence: 3,
    hasMore: false,
  });
  // An empty page gives back the number it was asked with, so the next question starts at the same
  // place.
  expect(await page(3)).toMatchObject({ items: [], nextSequence: 3, hasMore: false });
});

test('the latest plan counts, in either form', () => {
  const { id } = newRun();
  const plan = (payload: object) => {
    store.append(id, 'plan_generated', 'planning', payload);
    return planFromEvents(store.listEvents(id));
  };
  expect(planFromEvents(store.listEvents(id))).toBeUndefined();
  expect(plan({ objective: 'earlier', steps: [] })).toMatchObject({ version: 1, objective: 'earlier' });
  const current = { version: 1, objective: 'current', steps: [], createdAt: '2026-01-01T00:00:00.000Z' };
  expect(plan({ plan: current })).toEqual(current);
  // The good plan before it doesn't count any more: a damaged latest plan means that there is
  // none.
  expect(plan({ plan: 'damaged' })).toBeUndefined();
});

test('a memory that was searched for has a score', async () => {
  const memories = new DatabaseAgentMemoryStore();
  agentDatabase();
  const added = await memories.add({ kind: 'semantic', content: 'nginx listens on port 8080' });
  expect(toAgentMemoryDTO(added)).not.toHaveProperty('score');
  expect(toAgentMemoryDTO(added)).not.toHaveProperty('fingerprint');
  const [found] = await memories.search({ query: 'nginx port' });
  // If nothing is found, `found` is undefined and the comparison fails, so an empty result can't
  // pass.
  expect(found && toAgentMemoryDTO(found).score).toBeGreaterThan(0);
});
