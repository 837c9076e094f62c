/*
 * Checks what storeRun makes of a task request: the stored run, the history it gives the model,
 * and the requests it refuses. The tests go through parseTaskRequest and storeRun, then write the
 * end of a run straight into the store, so no model is called. The conversation id of the first
 * run is handed to the later ones, and a run has to be ended before the next can start in its
 * conversation. Handles are opened anew for each test, while the store object is shared.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { AgentConversation, AgentRun } from '../../../entity/agent_conversation';
import type { AgentTerminalStatus } from '../../../rules/agent_run_states';
import type { AgentToolCallStatus } from '../../../types/agent_tool_call';
import { updateRow } from '../../database/rows';
import { serverPlace } from '../../place';
import { withAgentTransaction } from '../records/database';
import { AgentEventStore } from '../records/event_store';
import { AgentFileChangeStore } from '../records/file_changes';
import { storeRun } from './new_run';
import { parseTaskRequest } from './task_request';

let handles: Handles;
/**
 * Made before any handles are open, so its constructor must not need an open database.
 */
const store = new AgentEventStore();
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => handles.close());

const facts = { boundTargets: [], permissionMode: 'confirm', modelId: 'model' } as const;
const start = (message: string, more: object = {}) =>
  storeRun(parseTaskRequest({ message, ...more }), { ...facts, boundTargets: [] });
/**
 * Ends the run at once, since a conversation with an open run takes no other. The status is part
 * of the closing text, so a test can see from an answer how its run ended.
 */
function startEnded(status: AgentTerminalStatus, text: string, more: object = {}) {
  const started = start(text, more);
  store.finish(started.run.id, status, `${status}: ${text}`);
  return started;
}
/**
 * Cuts each message to its first 20 characters, which tell the messages apart without comparing
 * thousands of others.
 */
const said = (history: { content: string }[]) => history.map(({ content }) => content.slice(0, 20));

test('a task goes on with what was said, and a repeated one takes the place of the first try', () => {
  const first = startEnded('completed', 'one');
  const conversationId = first.conversation.id;
  expect(first.conversation).toMatchObject({ title: 'one', lastRunId: first.run.id, modelId: 'model' });
  const failed = startEnded('failed', 'two', { conversationId });
  // The retry gets the parent of the failed run, not the failed run itself. The walk back from
  // "three" therefore meets the retry and then "one", and "two" is told once.
  const repeated = startEnded('completed', 'two', { conversationId, retryOfRunId: failed.run.id });
  expect(repeated.run).toMatchObject({ parentRunId: first.run.id, retryOfRunId: failed.run.id });
  expect(said(start('three', { conversationId }).history)).toEqual([
    '用户任务：one',
    'completed: one',
    '用户任务：two',
    'completed: two',
  ]);
});

// The cancelled task is short and holds no answer. The long one takes about 38,000 characters,
// over the limit of 32,000, but is kept because no completed task has been taken yet. After it
// there is an answer and no room, so "first" is only told in the shortened notice at the front.
test('the model is reminded of the latest answer, however long, and of as many others as there is room for', () => {
  const { conversation } = startEnded('completed', 'first');
  const conversationId = conversation.id;
  startEnded('completed', `long ${'x'.repeat(19_000)}`, { conversationId });
  startEnded('cancelled', 'stopped', { conversationId });
  expect(said(start('next', { conversationId }).history)).toEqual([
    expect.stringContaining('notice'),
    expect.stringContaining('long'),
    expect.stringContaining('long'),
    '用户任务：stopped',
    expect.stringContaining('任务没有完成'),
  ]);
});

test('what was found out on another day is told with it', () => {
  const { run, conversation } = startEnded('completed', 'is the disk full?');
  const createdTime = '2026-05-28 20:26:00';
  withAgentTransaction((tx) => tx.update(AgentRun).set({ createdTime }).where(eq(AgentRun.id, run.id)).run());
  const more = { conversationId: conversation.id };
  startEnded('completed', 'clean it', more);
  const { history } = start('is it still full?', more);
  // Of the four messages only the question of the older task carries its day; the task that was
  // just stored has none.
  expect(history.map(({ content }) => content.includes('2026-05-28'))).toEqual([true, false, false, false]);
});

// Of 30 tasks the latest 8 are told in full, as two messages each, and the other 22 share one
// notice: 17 messages. Each of the 22 gets 12,000 / 22 = 545 characters, of which 436 go to the
// task and 109 to the answer, so the short first request stays whole.
test('what the person has said once holds in a conversation of any length', () => {
  const { conversation } = startEnded('completed', 'never touch /srv/data');
  const more = { conversationId: conversation.id };
  for (let task = 2; task <= 30; task += 1) startEnded('completed', `task ${task} ${'x'.repeat(900)}`, more);
  const { history } = start('next', more);
  expect(history).toHaveLength(1 + 2 * 8);
  const { tasks } = JSON.parse(history[0]?.content ?? '');
  expect(tasks[0]).toMatchObject({ task: 'never touch /srv/data' });
  // The limits for full and for shortened tasks, 32,000 and 12,000, add up to 44,000, which leaves
  // a little for the JSON around them.
  expect(JSON.stringify(history).length).toBeLessThan(45_000);
});

test('after any end the model is told what was done, where, and what nobody knows', async () => {
  const place = serverPlace('ssh', '', '10.0.0.5', 22, 'deploy');
  const ref = { kind: 'terminal', connectionId: 'web' } as const;
  const request = parseTaskRequest({ message: 'move the sites' });
  const { run, conversation } = storeRun(request, {
    ...{ boundTargets: [ref], boundMachines: [place] },
    ...{ permissionMode: 'auto', modelId: 'model' },
  });
  // Takes a call through its stored stages: created, claimed, then ended. Without a status it
  // stays claimed, as if the program had died in the middle of it.
  const call = async (callId: string, status: AgentToolCallStatus | undefined, output: object = {}) => {
    const tool = { toolName: 'terminal_exec', toolVersion: '1', risk: 'destructive' } as const;
    const args = { command: `move ${callId}` };
    const asked = { runId: run.id, callId, ...tool, arguments: args, targetRef: ref };
    const row = store.createToolCall({ ...asked, approval: 'not_required' });
    await store.claimToolCall(row);
    if (status) store.updateToolCall(row.id, { status, output });
  };
  await call('shop', 'completed', { ok: true, data: { stdout: 'moved' } });
  // The call itself completed, but its data says that the command is still running, so its outcome
  // is told as unknown.
  await call('blog', 'completed', { ok: true, data: { status: 'running', running: 3 } });
  // The output shows that this call was stopped in its midst and may have done a part, so it is
  // unknown too. A call cancelled before it began has no such output and is told as cancelled.
  await call('shop again', 'cancelled', { ok: false, data: { status: 'cancelled' } });
  await call('wiki', undefined);
  // Stores a call without claiming it. One that is denied from the start has no approval on record
  // and is told as forbidden; one that was pending and then refused is told as denied.
  const ask = (callId: string, approval: 'pending' | 'denied') => {
    const tool = { toolName: 'file_delete', toolVersion: '1', risk: 'destructive' } as const;
    store.createToolCall({ runId: run.id, callId, ...tool, arguments: {}, approval });
  };
  ask('refused by the mode', 'denied');
  ask('refused by the person', 'pending');
  store.transition(run.id, 'waiting_approval');
  store.decideToolCall(run.id, 'refused by the person', { approved: false });
  ask('not decided', 'pending');
  store.cancelUnbegunToolCalls(run.id, 'stopped');
  store.interrupt(run.id, 'killed');

  const { history } = start('go on', { conversationId: conversation.id });
  expect(history.map(({ role }) => role)).toEqual(['user', 'assistant']);
  // The steps follow the question after an empty line, as JSON. An added day would come after a
  // single line break and so doesn't disturb the split.
  const [, told = ''] = history[0]?.content.split('\n\n') ?? [];
  const machine = 'web（deploy@10.0.0.5:22）';
  expect(JSON.parse(told).steps).toMatchObject([
    {
      machine,
      arguments: { command: 'move shop' },
      outcome: 'completed',
      output: { data: { stdout: 'moved' } },
    },
    { machine, arguments: { command: 'move blog' }, outcome: 'unknown' },
    { machine, arguments: { command: 'move shop again' }, outcome: 'unknown' },
    { machine, arguments: { command: 'move wiki' }, outcome: 'unknown' },
    { outcome: 'forbidden' },
    { outcome: 'denied' },
    { outcome: 'cancelled' },
  ]);
});

// Forty steps share 24,000 characters, 600 each, so arguments and output are cut to 300 apiece and
// their 2,000-character texts can't fit. The path and the change id are told outside those texts,
// which is why they survive even if the steps are told shorter still.
test('the next task can undo all of forty changes that still stand, also after a question in between', async () => {
  const ref = { kind: 'terminal', connectionId: 'web' } as const;
  const { run, conversation } = storeRun(parseTaskRequest({ message: 'move the sites' }), {
    ...{ boundTargets: [ref], permissionMode: 'auto', modelId: 'model' },
  });
  const changes = new AgentFileChangeStore();
  const long = 'x'.repeat(2000);
  const ids = Array.from({ length: 40 }, (_, at) => `change-${at}`);
  for (const id of ids) {
    const path = `/etc/nginx/${id}`;
    const tool = { toolName: 'file_patch_atomic', toolVersion: '1', risk: 'write' } as const;
    const asked = { runId: run.id, callId: id, ...tool, arguments: { find: long, path }, targetRef: ref };
    const row = store.createToolCall({ ...asked, approval: 'not_required' });
    // The change carries the id of its tool call, by which the history finds the change that
    // belongs to a step.
    const call = { runId: run.id, toolCallId: id, terminalId: 'web' };
    const digests = { expectedSha256: 'old', appliedSha256: 'new' };
    const change = await changes.create(call, { id, path, ...digests, backupPath: '', validator: 'none' });
    changes.markApplied(change, 'old');
    store.updateToolCall(row.id, { status: 'completed', output: { ok: true, data: { text: long } } });
    if (id === 'change-3') changes.markRollbackOutcome(change, { runId: '' }, 'rolled_back');
  }
  store.finish(run.id, 'completed', 'moved');
  const more = { conversationId: conversation.id };
  // In the first round the task with the changes is the direct parent. In the second "undo that"
  // lies in between, yet the changes must still be told in the first message.
  for (const message of ['undo that', 'undo all that']) {
    const { history } = startEnded('completed', message, more);
    const [, told = ''] = history[0]?.content.split('\n\n') ?? [];
    expect(JSON.parse(told).steps).toMatchObject(
      ids.map((id) => ({
        path: `/etc/nginx/${id}`,
        ...(id === 'change-3' ? { outcome: 'undone' } : { outcome: 'completed', changeId: id }),
      })),
    );
  }
});

test('a run that can have no place in its conversation leaves nothing behind', () => {
  const open = start('one');
  const conversationId = open.conversation.id;
  const elsewhere = startEnded('failed', 'other').run.id;
  // Compares all runs and conversations before and after the refusal, so a run stored halfway
  // would show.
  const refuses = (more: object, reason: string) => {
    const before = [store.listRuns(), store.listConversations()];
    expect(() => start('next', more)).toThrow(reason);
    expect([store.listRuns(), store.listConversations()]).toEqual(before);
  };
  refuses({ conversationId }, '此会话还有任务在进行');
  // The cases depend on this order: the run is open for the first refusal and completed for the
  // retry, which is only possible after a failure or a stop.
  store.finish(open.run.id, 'completed', 'done');
  refuses({ conversationId: 'gone' }, '会话已被删除');
  refuses({ retryOfRunId: open.run.id }, '重试必须指定 Agent 会话');
  refuses({ conversationId, retryOfRunId: open.run.id }, '只有失败或已停止的任务可以重新运行');
  refuses({ conversationId, retryOfRunId: elsewhere }, '重试运行不属于当前 Agent 会话');
  // Archived last, because the cases above use the same conversation.
  withAgentTransaction((tx) => updateRow(tx, AgentConversation, conversationId, { archived: 1 }));
  refuses({ conversationId }, '会话已归档，取消归档后可以继续');
});

// Blanks around the task are taken off before it is measured: 20,000 characters between a space
// and a line break pass, while 20,001 are refused. A terminalId is trimmed as well and becomes a
// reference to a terminal.
test('a request is read exactly, or refused', () => {
  const host = { kind: 'terminal', connectionId: 'web' };
  expect(parseTaskRequest({ message: ` ${'x'.repeat(20_000)}\n`, terminalId: ' web ' })).toMatchObject({
    task: 'x'.repeat(20_000),
    requestedRefs: [host],
    enableReview: false,
  });
  // Even an empty requestedRefs conflicts with a terminalId. The reason is also given to expect as
  // its message, so a failing case can be told from the others.
  for (const [request, reason] of [
    [[], 'Agent 参数不合法'],
    [{ message: ' \n' }, '请输入任务'],
    [{ message: 'x'.repeat(20_001) }, '任务内容过长'],
    [{ message: 'a', terminalId: 'web', requestedRefs: [] }, 'terminalId 与 requestedRefs 冲突'],
    [{ message: 'a', terminalId: 'local:1' }, 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE'],
    [{ message: 'a', localContexts: [{}] }, 'LOCAL_AGENT_CONTEXT_MISMATCH'],
    [{ message: 'a', platformCapabilities: ['all'] }, 'platformCapabilities[0]无效'],
  ] as const)
    expect(() => parseTaskRequest(request), reason).toThrow(reason);
});
