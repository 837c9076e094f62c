/*
 * Runs the event store against a database file on disk and compares what it stores, what it
 * returns and what it tells its listener. The handles, the store and the list `told` are made anew
 * before each test, and the listener puts published events into that list. So `told` shows the
 * order of the news, while `listEvents` and `getRun` show what was stored. The builders for runs,
 * checkpoints and local sessions make valid input, from which the tests depart where they expect a
 * refusal.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { localSnapshot } from '../../../../test/peers/native_call';
import { AgentConversation } from '../../../entity/agent_conversation';
import type { AgentEventType } from '../../../rules/agent_events';
import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import type { LocalSessionState } from '../../../types/local_agent_session';
import { insertRow } from '../../database/rows';
import { agentDatabase, withAgentTransaction } from './database';
import type { AgentRunEventRow } from './event_log';
import { AgentEventStore } from './event_store';

let handles: Handles;
let told: AgentRunEventRow[];
let store: AgentEventStore;
beforeEach(() => {
  handles = openHandles();
  told = [];
  store = new AgentEventStore((event) => void told.push(event));
});
afterEach(() => handles.close());

/**
 * The spaces around the id are there to be trimmed: the run belongs to `talk`, under which the
 * tests look for it. The run's first event is stored but not published, so `told` stays empty
 * until `publishCreated`.
 */
const newRun = () => store.createRun({ conversationId: ' talk ', task: 'look' }).id;
const checkpoint = (iterations: number, content = ''): AgentCheckpoint => ({
  version: 1,
  messages: [{ role: 'tool', toolCallId: 'call', content }],
  iterations,
  boundTargets: [],
  boundResources: [],
  platformCapabilities: [],
});

test('a run is told of in order, and whoever comes after its end changes nothing', async () => {
  const runId = newRun();
  expect(told).toEqual([]);
  store.publishCreated(runId);
  store.transition(runId, 'preparing');
  store.markStarted(runId);
  store.addUsage(runId, 10);
  store.addUsage(runId, 5);
  store.transition(runId, 'model_call', ['a list']);
  await store.saveCheckpoint(runId, checkpoint(3));
  expect(JSON.parse(await store.readCheckpoint(runId))).toEqual(checkpoint(3));
  // Ending the run also clears its checkpoint, so the checkpoint has to be read before this line.
  store.finish(runId, 'cancelled', 'stopped');

  // The run's loop hasn't heard of the stop yet and tries to go on.
  expect(() => store.transition(runId, 'tool_running')).toThrow('任务已经结束');
  // The update behind `finish` and `interrupt` only matches unfinished runs. It changes no row
  // here, so both give undefined instead of an event.
  expect(store.finish(runId, 'failed', 'too late')).toBeUndefined();
  expect(store.interrupt(runId, 'too late')).toBeUndefined();
  await store.saveCheckpoint(runId, checkpoint(4));

  // The numbers run from 1 to 4 without a gap, as `markStarted`, `addUsage` and `saveCheckpoint`
  // store no event, nor do the late calls. A payload that isn't a plain record, like the array
  // here, is put under `value`, since the status has to stand beside it.
  expect(
    told.map(({ sequence, type, state, payload }) => [sequence, type, state, JSON.parse(payload)]),
  ).toEqual([
    [1, 'run_created', 'created', expect.objectContaining({ conversationId: 'talk', task: 'look' })],
    [2, 'state_changed', 'preparing', { status: 'running' }],
    [3, 'state_changed', 'model_call', { status: 'running', value: ['a list'] }],
    [4, 'run_cancelled', 'cancelled', { status: 'cancelled', content: 'stopped' }],
  ]);
  expect(store.listEvents(runId)).toEqual(told);
  // The tokens add up, 10 + 5 = 15. Three iterations show that the checkpoint with 4, which came
  // after the end, was not stored.
  expect(store.getRun(runId)).toMatchObject({
    status: 'cancelled',
    state: 'cancelled',
    result: '',
    error: '',
    iterations: 3,
    totalTokens: 15,
    startedAt: expect.stringMatching(/^\d{4}-\d\d-\d\dT.*Z$/),
    finishedAt: expect.stringMatching(/Z$/),
  });
  expect(await store.readCheckpoint(runId)).toBe('');
});

test('of a run that is refused at the last moment nothing is left', () => {
  const refuse = () => {
    throw new Error('no longer');
  };
  // `refuse` is called inside the transaction, before the row is inserted. The blank id in the
  // next call is refused before a transaction begins.
  expect(() => store.createRun({ conversationId: 'talk', task: '' }, refuse)).toThrow('no longer');
  expect(() => store.createRun({ conversationId: ' ', task: '' })).toThrow('Agent 会话 ID 不能为空');
  expect(store.listRuns()).toEqual([]);
});

test('no secret reaches the disk, wherever it stands, and what is stored can be read again', async () => {
  const secret = 'hunter2-QfWx';
  const runId = newRun();
  // The secret stands in JSON that is itself a string in a message, and below in JSON nested once
  // more. The port after it is harmless and shows later that the rest of the text was kept.
  const output = JSON.stringify({ ok: true, data: `DB_PASSWORD=${secret}\npassword=${secret}\nport=22` });
  const call = {
    id: 'call',
    name: 'exec',
    arguments: JSON.stringify({ command: `run --password="${secret}" -v` }),
  };
  const state = checkpoint(1, output);
  state.messages.push({
    role: 'assistant',
    content: '',
    toolCalls: [call],
    providerState: { items: [call] },
  });
  await store.saveCheckpoint(runId, state);
  store.append(runId, 'tool_call_completed', 'observing', { output, nested: JSON.stringify({ output }) });
  const command = `docker run -e TOKEN=${secret} nginx`;
  const tool = {
    toolName: 'terminal_exec',
    toolVersion: '1.0.0',
    risk: 'destructive',
    approval: 'pending',
  } as const;
  const row = store.createToolCall({ runId, callId: 'call', ...tool, arguments: { command } });
  store.updateToolCall(row.id, { status: 'failed', output: { output, command }, error: command });
  // This takes a second run, because `finish` would delete the checkpoint of the first, which is
  // still to be read below.
  const failed = newRun();
  store.finish(failed, 'failed', `{"password": "${secret}"}`);

  // With a write-ahead log, fresh changes may stand only in the `-wal` file until they are moved
  // to the main one. Looking at just one of the two could miss the secret.
  for (const name of ['agent.db', 'agent.db-wal'])
    expect(readFileSync(join(handles.userData, 'db', name)).includes(secret)).toBe(false);
  const { messages } = JSON.parse(await store.readCheckpoint(runId)) as AgentCheckpoint;
  // The output must still parse as JSON after the secret was taken out, or the model's history
  // would be broken when the run goes on.
  expect(JSON.parse(messages[0]?.content ?? '')).toMatchObject({
    ok: true,
    data: expect.stringMatching(/port=22$/),
  });
  expect(JSON.parse(messages[1]?.toolCalls?.[0]?.arguments ?? '').command).toMatch(/^run --password.* -v$/);
  // The provider would refuse its state if anything in it had changed, so it is left out.
  expect(messages[1]).not.toHaveProperty('providerState');
});

test('lists give as much as is asked for, within bounds, and the order in which things came', () => {
  // The clock is set back between them, as after a flight to the west.
  vi.useFakeTimers({ toFake: ['Date'] });
  // Later runs get earlier times, from 9 down to 6 o'clock. Sorting by time would turn the list
  // around, so the store goes by `rowid`.
  const runs = [9, 8, 7, 6].map((hour) => {
    vi.setSystemTime(new Date(2030, 0, 1, hour));
    return newRun();
  });
  vi.useRealTimers();
  const listed = (...args: [number?, number?]) =>
    store.listConversationRuns('talk', ...args).map(({ id }) => id);
  expect(listed()).toEqual(runs);
  expect(listed(2)).toEqual(runs.slice(2));
  // Skipping counts from the newest run: of four, the last is left out, and the two before it are
  // given, the older one first.
  expect(listed(2, 1)).toEqual(runs.slice(1, 3));
  // A negative limit is raised to 1, which leaves the newest run.
  expect(store.listRuns(-3).map(({ id }) => id)).toEqual(runs.slice(3));

  const [runId = ''] = runs;
  for (let count = 1; count < 5; count++) store.append(runId, 'context_prepared', 'created', {});
  const sequences = (...args: [number?, number?]) =>
    store.listEvents(runId, ...args).map(({ sequence }) => sequence);
  // One event more than the limit is given if there is one, which tells the caller that the list
  // goes on: 2 become 3 here. After event 3 only two are left, so the next call gets no extra one.
  expect(sequences(0, 2)).toEqual([1, 2, 3]);
  expect(sequences(3, 2)).toEqual([4, 5]);
  expect(sequences(-1, 0)).toHaveLength(5);
  // A start that isn't a number counts as 0, and the limit of -3 becomes 1, plus the one extra
  // event.
  expect(sequences(Number.NaN, -3)).toEqual([1, 2]);

  withAgentTransaction((tx) => {
    const rows = [
      { id: 'old', lastMessageAt: '2026-01-01 10:00:00' },
      { id: 'new', lastMessageAt: '2026-01-02 10:00:00' },
      { id: 'pinned', pinned: 1 },
      { id: 'archived', archived: 1 },
    ];
    for (const row of rows) insertRow(tx, AgentConversation, row);
  });
  const conversations = (...args: [number?, boolean?, number?]) =>
    store.listConversations(...args).map(({ id }) => id);
  expect(conversations()).toEqual(['pinned', 'new', 'old']);
  // The pinned conversation comes first and is skipped, so the next one is that with the latest
  // message.
  expect(conversations(1, false, 1)).toEqual(['new']);
  expect(conversations(0, true)).toEqual(['archived']);
});

/**
 * Takes a single digit, as a longer number would break the form of a UUID: 2 gives
 * `20000000-0000-4000-8000-000000000000`.
 */
const uuid = (digit: number) => `${digit}0000000-0000-4000-8000-000000000000`;
const target = (digit: number) => ({ kind: 'local' as const, deviceId: uuid(1), environmentId: uuid(digit) });
const execution = (digit: number) => localSnapshot({ sessionId: uuid(digit), target: target(digit) });
const session = (digit: number, state: LocalSessionState['state']): LocalSessionState => ({
  schemaVersion: 1,
  sessionId: uuid(digit),
  target: target(digit),
  state,
  outcome: state === 'closed' ? 'completed' : null,
  reasonCode: null,
});

test('work on this machine is noted for each environment, and only ever moves forward', () => {
  const localExecutions = [execution(2), execution(3)];
  const { id } = store.createRun({ conversationId: 'talk', task: '', localExecutions });
  store.transition(id, 'preparing');
  const states = () => JSON.parse(store.getRun(id)?.localSessionStates ?? '') as LocalSessionState[];
  const steps = [session(3, 'preparing'), session(2, 'ready'), session(3, 'stopping'), session(3, 'closed')];
  for (const step of steps) store.updateLocalSession(id, step);
  // The same state again is no step back, so it is accepted and stores another event. That is why
  // `local_session_closed` is expected twice below.
  store.updateLocalSession(id, session(3, 'closed'));
  // A session keeps the place where it was first noted. Session 3 came first, so it stays ahead of
  // session 2, although it changed last.
  expect(states()).toEqual([session(3, 'closed'), session(2, 'ready')]);

  const before = store.listEvents(id);
  // In order: ready to preparing, closed to stopping, a session the run doesn't have, a session
  // with the target of another, a run without local executions, and an outcome for a session that
  // isn't closed.
  const refusals: [string, LocalSessionState, string][] = [
    [id, session(2, 'preparing'), 'Agent 本机会话状态不能回退'],
    [id, session(3, 'stopping'), 'Agent 本机会话状态不能回退'],
    [id, session(4, 'ready'), 'Agent 本机会话目标不匹配'],
    [id, { ...session(2, 'ready'), target: target(3) }, 'Agent 本机会话目标不匹配'],
    [newRun(), session(2, 'ready'), 'Agent 本机会话所属运行不存在'],
    [id, { ...session(2, 'ready'), outcome: 'failed' }, 'LOCAL_AGENT_INVALID_INPUT'],
  ];
  for (const [runId, state, reason] of refusals)
    expect(() => store.updateLocalSession(runId, state)).toThrow(reason);
  expect(store.listEvents(id)).toEqual(before);
  // The first two events are the run's creation and its change to `preparing`. The session step to
  // `preparing` stores no event, so four remain of five steps.
  expect(before.slice(2).map(({ type, state }) => [type, state])).toEqual([
    ['local_session_ready', 'preparing'],
    ['local_session_stopping', 'preparing'],
    ['local_session_closed', 'preparing'],
    ['local_session_closed', 'preparing'],
  ]);
});

test('a command counts as at work until its own end is heard, whichever others of its run have ended', () => {
  const runId = newRun();
  const hear = (type: AgentEventType, shell: string) => store.append(runId, type, 'tool_running', { shell });
  hear('command_begun', 'long');
  // A short command is first recorded when its line is cut.
  hear('command_left', 'short');
  hear('command_over', 'short');
  // There are three events now and one `command_over`. As 3 is more than 2 × 1, the run is looked
  // into, and only `long` is left open. With its end it is 4 against 2 × 2, and the run is passed
  // over.
  expect(store.listOpenCommands()).toEqual([{ runId, type: 'command_begun', payload: { shell: 'long' } }]);
  hear('command_over', 'long');
  expect(store.listOpenCommands()).toEqual([]);
});

test('news that nobody depends on never stop the work that they are about', () => {
  const runId = newRun();
  const { $client } = agentDatabase();
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  // SQLite refuses writes from here on but still reads. So `note` finds the run and fails only
  // when it stores the event, which it logs instead of throwing.
  $client.pragma('query_only = ON');
  expect(() => store.append(runId, 'model_waiting', 'model_call', {})).toThrow();
  store.note(runId, 'model_waiting', {});
  $client.pragma('query_only = OFF');
  store.note(runId, 'model_waiting', { reason: 'outage' });
  // Only the last note was stored, so only that one is told. Its state is `created`, because
  // `note` takes the run's own state.
  expect(told.map(({ type, state }) => [type, state])).toEqual([['model_waiting', 'created']]);
});
