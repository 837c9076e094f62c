/*
 * Tests the agent's session from the side of its user, against a page from the test helpers that
 * has a store of runs and a wire for calls and events. Tests put runs into `page.store`, open a
 * session, and then compare what it shows with what is stored. `page.wire.detours` replaces the
 * answer to a named call, and `page.wire.deliver` decides which events arrive for one that was
 * sent. Much of this happens in the background, so `until` repeats an expectation until it holds.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { watch } from 'vue';
import { type AgentPage, type Answer, openAgentPage } from '../../../../test/peers/agent_page';
import { until } from '../../../../test/peers/until';
import type { AgentEventDTO } from '../../../types/agent_contract';
import { NO_ANSWER } from '../../../types/service_result';

/**
 * The answer to a call of which nobody knows whether it was carried out. The code sets it apart
 * from a refusal.
 */
const LOST = { ok: false, error: 'lost', code: NO_ANSWER } as const;

// It would load the widgets' styles.
vi.mock('../../open_parts', () => ({ registerOpenPart: () => {} }));

let page: AgentPage;
beforeEach(async () => {
  page = await openAgentPage();
});
afterEach(() => page.close());

/**
 * Counts requests that went out, whatever their answers were.
 */
const started = (operation: string) => page.wire.calls.filter(([name]) => name === operation);

test('a task shows the same steps, however its events arrive, and after a reload', async () => {
  const session = await page.open();
  const held: AgentEventDTO[] = [];
  page.wire.deliver = (event) => {
    // The first event comes late, every third one is lost, and the others come twice.
    if (event.sequence === 1) held.push(event);
    if (event.sequence === 1 || event.sequence % 3 === 0) return [];
    // `splice` empties `held`, so the first event goes out once, behind the second: 2, 1, 2, then
    // nothing for 3, then 4, 4.
    return [event, ...held.splice(0), event];
  };
  session.draft = ' look around\n';
  // Not awaited yet, so that the draft can change while the task is on its way.
  const sending = session.startTask(session.draft);
  // An impatient person goes on pressing keys.
  session.draft += ' ';
  expect(await sending).toBe(true);
  await until(() => expect(session.activeRun?.result).toContain('look around'));
  // The blank added meanwhile is no new text, so the draft is emptied although it differs from
  // what was sent.
  expect([session.activePhase, session.draft]).toEqual(['completed', '']);

  const { id } = session.activeRun ?? { id: '' };
  const steps = page.store.listEvents(id).map(({ sequence, type }) => [sequence, type]);
  const shown = ({ state }: typeof session) =>
    state.eventsByRun.get(id)?.map(({ sequence, type }) => [sequence, type]);
  // The store has the events that were dropped on the way, so the lists agree only once the
  // session has fetched those and sorted out the doubles.
  await until(() => expect(shown(session)).toEqual(steps));

  const reloaded = await page.open();
  expect(reloaded.activeRun).toEqual(session.activeRun);
  await reloaded.loadRun(id);
  expect(shown(reloaded)).toEqual(steps);
});

test('the end of a run is shown together with what came of it', async () => {
  const session = await page.open();
  // The event about what is remembered of the run comes after the run's end.
  page.wire.deliver = (event) => {
    const { sequence, type } = event;
    // The additional event takes the next number and arrives together with the end of the run.
    return type === 'run_completed'
      ? [event, { ...event, sequence: sequence + 1, type: 'memory_recorded' }]
      : [event];
  };
  const seen = new Set<string>();
  const look = () => session.activePhase === 'completed' && seen.add(session.activeRun?.result ?? '');
  // With 'sync', `look` runs at each change. A later flush could merge two changes and hide a
  // moment in which the run was completed but its result still empty.
  watch(() => session.activeRun, look, { flush: 'sync' });
  await session.startTask('look');
  await until(() => expect(session.activePhase).toBe('completed'));
  expect([...seen]).toEqual([expect.stringContaining('look')]);
});

test.each([
  ['was carried out', true],
  ['never arrived', false],
])('a start whose answer is lost and that %s', async (_, isCarriedOut) => {
  page.storeRun('before', '', 'completed');
  const session = await page.open();
  session.newConversation();
  session.draft = 'once';
  page.wire.detours.set('agent.start', async (carryOut) => {
    // Carrying out the call and dropping its answer leaves a run that the page wasn't told about.
    if (isCarriedOut) await carryOut();
    return LOST;
  });
  expect(await session.startTask('once')).toBe(isCarriedOut);
  // If the task did not start, its text stays in the draft, ready to be sent again.
  expect([session.activeRun?.task, session.draft]).toEqual(isCarriedOut ? ['once', ''] : [undefined, 'once']);
  expect(session.state.error).toEqual(isCarriedOut ? undefined : { message: expect.any(String) });
});

test('what is written goes with its conversation, also while a task is being sent', async () => {
  const { conversation: old } = page.storeRun('old', '', 'completed');
  const session = await page.open();
  session.draft = 'for the old one';
  session.newConversation();
  session.draft = 'new task';
  const sending = session.startTask(session.draft);
  // This replaces the draft while the task is being sent. Success must not empty it, since it no
  // longer holds the text of that task.
  session.draft = 'and then';
  expect(await sending).toBe(true);
  expect(session.draft).toBe('and then');
  await session.selectConversation(old.id);
  expect(session.draft).toBe('for the old one');
});

test('whoever goes elsewhere is not called back by a late answer', async () => {
  const [first, second] = [page.storeRun('first', '', 'completed'), page.storeRun('second', '', 'completed')];
  const session = await page.open();
  const answers: (() => void)[] = [];
  // Holds back the call itself and not just its answer: `carryOut` runs when the test calls the
  // stored function.
  const hold = (carryOut: () => Promise<Answer>) =>
    new Promise<Answer>((resolve) => answers.push(() => resolve(carryOut())));
  page.wire.detours.set('agent.conversationRuns', hold).set('agent.start', hold);

  const selecting = [
    session.selectConversation(first.conversation.id),
    session.selectConversation(second.conversation.id),
  ];
  await until(() => expect(answers).toHaveLength(2));
  // The second conversation is answered first, so the answer for the first arrives last and must
  // not replace what is shown.
  for (const answer of answers.splice(0).reverse()) answer();
  await Promise.all(selecting);
  expect(session.conversationRuns.map(({ task }) => task)).toEqual(['second']);

  // Selecting has to work normally again from here, while the start is still held.
  page.wire.detours.delete('agent.conversationRuns');
  const starting = session.startTask('goes on');
  await until(() => expect(answers).toHaveLength(1));
  await session.selectConversation(first.conversation.id);
  answers[0]?.();
  // False although the task was started: the person has left its conversation, so the page stays
  // where it is. The run goes on to its end all the same.
  expect(await starting).toBe(false);
  expect(session.state.activeConversationId).toBe(first.conversation.id);
  await until(() =>
    expect(page.store.listRuns(1)[0]).toMatchObject({ task: 'goes on', status: 'completed' }),
  );
});

test('what waits since the last start is found and shown, and a yes is sent once', async () => {
  const { run: waiting } = page.storeRun('dangerous');
  const call = { runId: waiting.id, callId: 'call', toolName: 'terminal_exec', toolVersion: '1' } as const;
  page.store.transition(waiting.id, 'waiting_approval');
  page.store.createToolCall({ ...call, arguments: {}, risk: 'destructive', approval: 'pending' });
  // A hundred newer runs make sure that the waiting one isn't found merely by being among the
  // latest.
  for (let count = 0; count < 100; count++) page.storeRun(`later ${count}`, '', 'completed');

  const session = await page.open();
  expect(session.waitingRuns).toMatchObject([{ id: waiting.id }]);
  await session.revealApproval(waiting.id);
  expect([session.activeConversation?.title, session.state.revealedRunId]).toEqual(['dangerous', waiting.id]);
  const approval = session.activeApproval;
  if (!approval) throw new Error('Nothing waits.');
  // This answers without carrying out the call, so the approval stays pending in the store. The
  // second yes must therefore be held back by the session itself.
  page.wire.detours.set('agent.approve', () => ({ ok: true, data: null }));
  await Promise.all([session.decideApproval(approval, true), session.decideApproval(approval, true)]);
  expect(started('agent.approve')).toEqual([['agent.approve', waiting.id, 'call', true, { scope: 'once' }]]);
});

test('what could not be read of a run is read when it is asked for again', async () => {
  const { run } = page.storeRun('look', '', 'completed');
  const session = await page.open();
  page.wire.detours.set('agent.snapshot', () => ({ ok: false, error: 'disk busy' }));
  await session.loadRun(run.id);
  // The failed read is remembered by the run's id, and the successful one below clears that mark.
  expect([...session.state.unreadRuns]).toEqual([run.id]);
  page.wire.detours.delete('agent.snapshot');
  await session.loadRun(run.id);
  expect([session.state.unreadRuns.size, session.state.snapshotsByRun.has(run.id)]).toEqual([0, true]);
});

test('long lists are read on, and every conversation stands in one of them', async () => {
  const ids = Array.from({ length: 230 }, (_, at) => page.storeRun(`${at}`, '', 'completed').conversation.id);
  const session = await page.open();
  const { state } = session;
  const oldest = ids[0] ?? '';
  // The oldest conversation is changed before the rest of the list is read, when it may not be
  // loaded yet.
  await session.updateConversation(oldest, { title: 'renamed' });
  while (state.hasMoreConversations) await session.readMoreConversations(false);
  // Comparing sorted ids leaves the order open, but a conversation that is missing or listed twice
  // would fail here.
  expect(state.conversations.map(({ id }) => id).sort()).toEqual([...ids].sort());

  page.storeRun('in progress', ids[1]);
  await (await page.open()).bootstrap();
  const counts = await session.bulkArchive([oldest, 'unknown']);
  // An id that isn't known counts as skipped, not as failed.
  expect(counts).toEqual({ done: 1, failed: 0, skipped: 1 });
  await session.showArchivedView();
  expect(state.archivedConversations).toMatchObject([{ id: oldest, title: 'renamed' }]);
  await session.restoreConversation(oldest);
  // Restoring moves the conversation back, so the lists hold 0 and 230 again.
  expect([state.archivedConversations.length, state.conversations.length]).toEqual([0, ids.length]);
});

test('after a broken connection the page knows again what there is', async () => {
  const { run, conversation } = page.storeRun('old', '', 'completed');
  const session = await page.open();
  let isBroken = true;
  page.wire.detours.set('agent.updateConversation', async (carryOut) => {
    // The new title is stored although the page hears nothing of it.
    await carryOut();
    return LOST;
  });
  page.wire.detours.set('agent.conversations', async (carryOut) => {
    // The timer lets other work run between attempts. `isBroken` is looked at afterwards, so a
    // read that is already waiting notices the repair.
    await new Promise((next) => setTimeout(next));
    return isBroken ? LOST : carryOut();
  });
  expect(await session.updateConversation(conversation.id, { title: 'new' })).toBe(false);
  expect(session.state.error?.code).toBe(NO_ANSWER);
  isBroken = false;
  // The test asks for nothing here: the session has to read the list again by itself, and to
  // withdraw its error once that works.
  await until(() => expect(session.activeConversation?.title).toBe('new'));
  await until(() => expect(session.state.error).toBeUndefined());
  expect(session.activeRun?.id).toBe(run.id);
});
