/*
 * Checks the rule that a run with a loop is ended by that loop alone, while a run without one is
 * ended directly by whoever stops it. Each test launches a small controllable loop or none, stops
 * the run, waits with settled until the loop is gone, and then reads the stored status and events.
 * The register gets no machine here, so forgetting a run only clears its checkpoint and owner.
 */
import Sqlite from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { until } from '../../../../test/peers/until';
import type { AgentTerminalStatus } from '../../../rules/agent_run_states';
import { agentDatabase } from '../records/database';
import { AgentEventStore } from '../records/event_store';
import { listUnfinishedRuns } from '../upkeep/run_deletion';
import { RunRegister } from './register';

const owner = { webContentsId: 1, rendererGenerationId: 'document' };

let handles: Handles;
let store: AgentEventStore;
let runs: RunRegister;
let runId: string;
beforeEach(() => {
  handles = openHandles();
  store = new AgentEventStore();
  runs = new RunRegister(store);
  runId = store.createRun({ conversationId: 'talk', task: 'look' }).id;
});
afterEach(() => handles.close());

/** Launches a run that goes on until it is told to end, or is stopped. */
function launch(onStop: AgentTerminalStatus | 'pause' = 'cancelled') {
  const told = new AbortController();
  runs.launch(runId, owner, async (signal) => {
    const end = AbortSignal.any([signal, told.signal]);
    // The register starts the loop a microtask after launch, so a stop may already have come. An
    // aborted signal fires no further event, and waiting for one would never end.
    if (!end.aborted) await new Promise((resolve) => end.addEventListener('abort', resolve));
    if (onStop !== 'pause') store.finish(runId, onStop, 'by its loop');
  });
  return () => told.abort();
}
const ends = () => store.listEvents(runId).filter(({ type }) => type !== 'run_created');

test('a run that is carried out is ended by its loop alone, and once', async () => {
  launch();
  expect(() => launch()).toThrow('任务仍在进行');
  runs.stop(runId, 'stopped');
  runs.stop(runId, 'stopped');
  expect(() => launch()).toThrow('任务仍在进行');
  // Stopping has only aborted the signal so far; the loop hasn't had its turn yet.
  expect(store.getRun(runId)?.status).toBe('created');
  await runs.settled([runId]);
  // The register also ends a stopped run after its loop returns, but the run has ended by then, so
  // the loop's words stay and no second event appears.
  expect(ends().map(({ payload }) => JSON.parse(payload))).toEqual([
    { status: 'cancelled', content: 'by its loop' },
  ]);
  expect(runs.ownedBy(owner)).toEqual([]);
  expect(() => launch()).toThrow('任务已经结束');
});

test('a stopped run is over, also when its loop had just come to a pause or broke', async () => {
  const goOn = launch('pause');
  goOn();
  await runs.settled([runId]);
  // The copy shows that owners are compared by their two fields, not by identity. A paused run
  // keeps its owner.
  expect(runs.ownedBy({ ...owner })).toEqual([runId]);
  launch('pause');
  runs.stop(runId, 'stopped');
  await runs.settled([runId]);
  expect(store.getRun(runId)?.status).toBe('cancelled');

  runId = store.createRun({ conversationId: 'talk', task: 'look' }).id;
  // The loop's own error is only logged; the run stores a general text instead.
  runs.launch(runId, owner, () => Promise.reject(new Error('broken')));
  await runs.settled([runId]);
  expect(store.getRun(runId)).toMatchObject({ status: 'failed', error: '任务已无法继续，请重新运行' });
  runs.stop(runId, 'stopped');
  expect(ends()).toHaveLength(1);
});

test('an end that the locked records can’t take holds at once, and is stored later', async () => {
  const heard: string[] = [];
  store = new AgentEventStore(({ type }) => heard.push(type));
  runs = new RunRegister(store);
  const stored = () => new Sqlite(agentDatabase().$client.name, { readonly: true });
  const statusIn = (records: Sqlite.Database) =>
    records.prepare('SELECT status FROM agent_runs WHERE id = ?').pluck().get(runId);
  const backup = new Sqlite(agentDatabase().$client.name);
  // This takes SQLite's write lock on a second connection, so the register can't write, while
  // reading still works.
  backup.exec('BEGIN IMMEDIATE');
  runs.stop(runId, 'stopped');
  expect(store.getRun(runId)?.status).toBe('cancelled');
  expect(store.listRuns()).toMatchObject([{ status: 'cancelled' }]);
  expect(listUnfinishedRuns('talk')).toEqual([]);
  expect(heard).toEqual(['run_cancelled']);
  const records = stored();
  // A separate connection sees only what is in the database file, unlike the store, which already
  // answers with the new end.
  expect(statusIn(records)).toBe('created');
  backup.exec('ROLLBACK');
  await until(() => expect(statusIn(records)).toBe('cancelled'));
  // The creation of the run was event 1, so the late write neither skips a number nor adds a
  // second end.
  expect(ends().map(({ sequence }) => sequence)).toEqual([2]);
  records.close();
  backup.close();
});

test('an end that could not be stored is tried again by the next stop', async () => {
  launch('pause');
  const { finish } = store;
  store.finish = () => {
    throw new Error('disk full');
  };
  runs.stop(runId, 'stopped');
  // The failure is caught and logged in the background, so settled doesn't reject, and the loop is
  // removed all the same.
  await runs.settled([runId]);
  // Without a loop, stop ends the run itself and its caller gets the error.
  expect(() => runs.stop(runId, 'stopped')).toThrow('disk full');
  store.finish = finish;
  runs.stop(runId, 'stopped');
  expect(store.getRun(runId)?.status).toBe('cancelled');
});
