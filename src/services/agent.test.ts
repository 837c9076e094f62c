/*
 * Calls the agent's service as a page would, on handles opened anew for each test, and checks both
 * the answers and what the records hold afterwards. `newRun` and the stores write records
 * directly, so runs, calls and artifacts can be there without a model having worked. `ask` unwraps
 * answers that have to succeed. Expected refusals come from calling `Agent` itself, since `ask`
 * would throw on them.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../test/peers/handles';
import { PageDocument } from '../../test/peers/page_document';
import { agentStore } from '../class/agent/records/agent_store';
import { DatabaseAgentArtifactStore } from '../class/agent/records/artifacts';
import { DatabaseAgentMemoryStore } from '../class/agent/records/memory/store';
import { storeRun } from '../class/agent/runs/new_run';
import { parseTaskRequest } from '../class/agent/runs/task_request';
import { addHost } from '../class/hosts/hosts';
import type { AgentTerminalStatus } from '../rules/agent_run_states';
import type { LocalIpcContext } from '../types/local_ipc_context';
import type { ServiceResult } from '../types/service_result';
import { Agent } from './agent';

let handles: Handles;
let page: PageDocument;
beforeEach(() => {
  // The page is built on the user data of the handles, so these are opened first and closed last.
  handles = openHandles();
  page = new PageDocument(handles.userData);
});
afterEach(() => {
  page.close();
  handles.close();
});

/** Makes a call that has to succeed, and gives its data. */
async function ask<Args extends unknown[], Data>(
  method: (context: LocalIpcContext, ...args: Args) => Promise<ServiceResult<Data>>,
  ...args: Args
): Promise<Data> {
  // The owner is read at each call. After `page.reload()` this therefore asks for the new
  // document, while a context kept from before still stands for the old one.
  const result = await method(page.owner, ...args);
  if (!result.ok) throw new Error(result.error);
  return result.data;
}

/**
 * Stores a run without starting it. An empty `conversationId` begins a new conversation. Without
 * `end` the run stays `created`, which counts as able to go on, so that neither it nor its
 * conversation can be deleted.
 */
function newRun(conversationId = '', end?: AgentTerminalStatus) {
  const request = parseTaskRequest({ message: 'look', conversationId });
  const { run } = storeRun(request, { boundTargets: [], permissionMode: 'confirm', modelId: '' });
  if (end) agentStore().finish(run.id, end, 'done');
  return run;
}

test('a conversation is named, put on top and put away', async () => {
  const { conversationId: id } = newRun();
  const latest = newRun().conversationId;
  const shown = async (archived: boolean) =>
    (await ask(Agent.conversations, 50, archived)).items.map((conversation) => conversation.id);
  // With its spaces the title has 102 characters. All 100 inner ones come back, so the spaces are
  // taken off before any limit on the length could cut it.
  const changed = await ask(Agent.updateConversation, id, { title: ` ${'x'.repeat(100)} `, pinned: 1 });
  expect(changed).toMatchObject({ title: 'x'.repeat(100), pinned: 1, archived: 0 });
  // The older conversation comes first only because it is pinned.
  expect(await shown(false)).toEqual([id, latest]);
  // Skipping one and taking one gives the second of the two, so pages follow the same order as the
  // whole list.
  expect((await ask(Agent.conversations, 1, false, 1)).items).toMatchObject([{ id: latest }]);
  await ask(Agent.updateConversation, id, { archived: 1 });
  expect([await shown(false), await shown(true)]).toEqual([[latest], [id]]);
});

test('a run goes with all that hangs on it, and its conversation still holds together', async () => {
  const first = newRun('', 'completed');
  const { conversationId } = first;
  const second = newRun(conversationId, 'completed');
  const third = newRun(conversationId);
  const [learnt, episode] = [
    { kind: 'semantic', content: 'nginx runs there', sourceRunId: second.id },
    { kind: 'episodic', content: 'looked at it', sourceRunId: second.id },
  ];
  // Both memories come from the second run, which is deleted first, so that the two kinds can be
  // told apart by what becomes of them.
  for (const memory of [learnt, episode]) await new DatabaseAgentMemoryStore().add(memory);

  // The third run hasn't ended, which protects both itself and the conversation around it.
  expect(await Agent.deleteRun(page.owner, third.id)).toMatchObject({
    ok: false,
    code: 'AGENT_INVALID_STATE',
  });
  expect(await Agent.deleteConversation(page.owner, conversationId)).toMatchObject({ ok: false });
  // The episodic memory goes with its run. The semantic one stays, and merely loses the link to
  // it.
  expect(await ask(Agent.deleteRun, second.id)).toMatchObject({
    runs: 1,
    deletedEpisodic: 1,
    detachedMemories: 1,
  });
  // With the middle run gone, the third names the first as its parent, so the chain has no gap.
  expect((await ask(Agent.get, third.id)).run.parentRunId).toBe(first.id);

  // Once the run has an end it can be deleted, and the conversation's last run falls back to the
  // first one.
  agentStore().finish(third.id, 'cancelled');
  await ask(Agent.deleteRun, third.id);
  expect(await ask(Agent.conversation, conversationId)).toMatchObject({ lastRunId: first.id });
  // The empty id holds the draft that belongs to no conversation yet. It has to outlive the
  // deletion below, while the other draft goes with its conversation.
  for (const id of ['', conversationId]) await ask(Agent.saveDraft, id, `for ${id}`);
  expect(await ask(Agent.deleteConversation, conversationId)).toMatchObject({ conversationId, runs: 1 });
  expect((await ask(Agent.drafts)).items).toEqual([{ conversationId: '', text: 'for ' }]);
  // The page may still store what was written there.
  await ask(Agent.saveDraft, conversationId, 'too late');
  // The late draft was accepted without an error but not kept, so only the one under the empty id
  // is left.
  expect((await ask(Agent.drafts)).items).toHaveLength(1);
  expect((await ask(Agent.list)).items).toEqual([]);
  // What was learnt outlives the whole conversation. Its empty `sourceRunId` shows that no link to
  // a deleted run remains.
  expect((await ask(Agent.memories)).items).toMatchObject([{ content: learnt?.content, sourceRunId: '' }]);
});

test('a run is shown whole, and its events in pages', async () => {
  const { id } = newRun();
  const plan = { version: 1, objective: 'see', steps: [], createdAt: '' };
  agentStore().append(id, 'plan_generated', 'planning', { plan });
  const call = { runId: id, callId: 'call', toolVersion: '1.1.0', approval: 'pending' } as const;
  const args = { command: 'TOKEN=a1 sh', missingCapability: 'none' };
  // Storing a call with a pending approval is enough to make it wait, and to list it among the
  // approvals in the snapshot below.
  agentStore().createToolCall({ ...call, toolName: 'terminal_exec', arguments: args, risk: 'destructive' });
  const { id: artifactId } = await new DatabaseAgentArtifactStore().storeText(id, 'call', 'long text');

  const snapshot = await ask(Agent.snapshot, id, { eventLimit: 1 });
  expect(snapshot).toMatchObject({
    run: { id, status: 'created' },
    plan,
    toolCalls: [{ callId: 'call', status: 'waiting_approval' }],
    approvals: [{ toolCallId: 'call', status: 'pending' }],
    artifacts: [{ id: artifactId }],
    events: { items: [{ type: 'run_created' }], hasMore: true },
  });
  // `nextSequence` is passed back as `afterSequence`. The first page ended with `run_created`, so
  // the next starts with `plan_generated`, and nothing is repeated or left out.
  const { nextSequence } = snapshot.events;
  expect((await ask(Agent.events, id, nextSequence)).items).toMatchObject([{ type: 'plan_generated' }]);
  // The offset 5 skips "long " and leaves "text", which reaches the end, so `done` is true.
  expect(await ask(Agent.artifact, id, artifactId, 5)).toMatchObject({ content: 'text', done: true });
});

const login = { auType: 0, user: 'me', pass: 'secret' };

test('the person can tell the agent what to remember, of hosts that there are', async () => {
  const { id: terminalId } = addHost({
    ...login,
    name: 'web',
    host: 'web',
    port: 22,
    osType: 0,
    proxyType: 0,
  });
  const input = { kind: 'semantic', content: 'nginx runs there', scope: 'terminal' };
  // The page names a `source` of its own, but what comes through this call is stored as `manual`.
  const memory = await ask(Agent.addMemory, { ...input, terminalId, source: 'run_completed' });
  expect(memory).toMatchObject({ source: 'manual', terminalId });
  expect(await ask(Agent.updateMemory, memory.id, { content: 'apache runs there' })).toMatchObject({
    terminalId,
  });
  // In turn: a kind that can't be added by hand, the scope `terminal` without a terminal, and a
  // terminal that isn't saved.
  for (const [changes, code] of [
    [{ kind: 'episodic' }, 'AGENT_INVALID_INPUT'],
    [{}, 'AGENT_INVALID_INPUT'],
    [{ terminalId: 'gone' }, 'AGENT_NOT_FOUND'],
  ] as const)
    expect(await Agent.addMemory(page.owner, { ...input, ...changes })).toMatchObject({ ok: false, code });
  expect(await Agent.searchMemories(page.owner, { query: ' ' })).toMatchObject({
    code: 'AGENT_INVALID_INPUT',
  });
});

test('a page that has gone is told nothing, and changes nothing', async () => {
  const { conversationId } = newRun('', 'completed');
  const { owner } = page;
  // Neither call is awaited before the reload. Both pass the first check of the caller at once,
  // and meet the second one only after the document has gone.
  const deleting = Agent.deleteConversation(owner, conversationId);
  const starting = Agent.start(owner, { message: 'look' });
  page.reload();
  const refused = { ok: false, error: 'LOCAL_AGENT_CALLER_INVALID', code: 'LOCAL_AGENT_CALLER_INVALID' };
  // The deletion had begun, so it is finished, though the answer is a refusal.
  expect(await deleting).toEqual(refused);
  expect(await starting).toEqual(refused);
  // The deletion has taken effect, and the refused start has left no conversation behind.
  expect((await ask(Agent.conversations)).items).toEqual([]);
  expect(await Agent.list(owner)).toEqual(refused);
  expect(await Agent.addMemory(owner, { kind: 'semantic', content: 'a' })).toEqual(refused);
  expect((await ask(Agent.memories)).total).toBe(0);
});
