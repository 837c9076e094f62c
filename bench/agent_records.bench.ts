// Keys typed in a terminal while the agent writes down what it does, or deletes it, beside the same keys at rest.
import { spawn } from 'node:child_process';
import { agentDatabase, withAgentTransaction } from '../src/class/agent/records/database';
import { AgentEventStore } from '../src/class/agent/records/event_store';
import { deleteRunsCascade } from '../src/class/agent/upkeep/run_deletion';
import { agentMaintenance } from '../src/class/agent/upkeep/upkeep';
import { insertRow } from '../src/class/database/rows';
import { newId } from '../src/common/common';
import { AgentConversation, AgentRunEvent } from '../src/entity/agent_conversation';
import { DEFAULT_AGENT_HISTORY } from '../src/rules/agent_history';
import { PageSocket } from '../src/shell/browser/page_socket';
import { openBareWindow } from '../test/e2e/bare_window';
import { openHandles } from '../test/peers/handles';
import { median } from './report';

const ROUNDS = 5;
const KEYS = 100;
const RUNS = 3;
const EVENTS_A_SECOND = 200;
/** About as much as a model's answer or a tool's result. */
const PAYLOAD = { content: 'Jan 01 10:00:00 host sshd[1]: Accepted publickey for root\n'.repeat(50) };
const DELETED_EVENTS = 100_000;
const CONVERSATIONS = 1000;

const handles = openHandles();
const store = new AgentEventStore();

// A key's whole road: from the page to a program that echoes it, and back.
const terminal = spawn('cat');
let onEcho = () => {};
// The arrow reads onEcho anew for each piece of output. Passing onEcho itself would bind the empty
// function for good, and no key would ever resolve.
terminal.stdout.on('data', () => onEcho());
const socket = new PageSocket();
socket.handle('Bench:type', async () => {
  // The resolver is in place before the letter is written, so the echo cannot come too early to be
  // noticed.
  const echo = new Promise<void>((resolve) => {
    onEcho = resolve;
  });
  terminal.stdin.write('x');
  await echo;
});
const { evaluate, close } = await openBareWindow('<!doctype html>', socket);
/**
 * The code goes to the page as text, so the number of keys is written into it. Each key waits for
 * its echo and then 10 ms more, so no two are on the way at once.
 */
const typeKeys = () =>
  evaluate<number[]>(`(async () => {
    const times = [];
    for (let key = 0; key < ${KEYS}; key++) {
      const start = performance.now();
      await bench.type();
      times.push(performance.now() - start);
      await new Promise((done) => setTimeout(done, 10));
    }
    return times;
  })()`);

const newRun = () => store.createRun({ conversationId: 'bench', task: 'bench' }).id;

/** Types while the agent writes at its usual pace. */
async function typeBesideWriting(): Promise<number[]> {
  // The events are dealt out to the runs in turn: number 7 goes to the run at index 1.
  const runs = Array.from({ length: RUNS }, newRun);
  const start = performance.now();
  let written = 0;
  const writing = setInterval(() => {
    // The count follows the clock and not the timer's ticks. After 1.5 seconds 300 events are due,
    // and a tick that comes 50 ms late writes the 10 it missed at once, so the pace holds even
    // when the process is busy.
    const due = ((performance.now() - start) / 1000) * EVENTS_A_SECOND;
    for (; written < due; written++)
      store.append(runs[written % RUNS] ?? '', 'tool_call_completed', 'observing', PAYLOAD);
  }, 1);
  const times = await typeKeys();
  clearInterval(writing);
  return times;
}

/** An ended run with very many events. */
function addLongRun(): string {
  const runId = newRun();
  withAgentTransaction((tx) => {
    for (let sequence = 2; sequence <= DELETED_EVENTS; sequence++)
      insertRow(tx, AgentRunEvent, { id: newId(), runId, sequence, state: 'observing', payload: '{}' });
  });
  // The run is ended only after its rows are in, so that what follows deals with a finished run.
  store.finish(runId, 'completed');
  return runId;
}

async function typeBesideDeletion(): Promise<number[]> {
  // The long run is written before the deletion and the typing begin, so its cost is not in the
  // times. The deletion is not awaited until the keys are done, because both have to overlap;
  // awaiting it then keeps its rest out of the next measurement.
  const deletion = deleteRunsCascade([addLongRun()]);
  const times = await typeKeys();
  await deletion;
  return times;
}

/** The same events, all of them old, while their run stays. */
async function typeBesideUpkeep(): Promise<number[]> {
  addLongRun();
  // There is no condition, so every event in the table becomes old, also those that earlier
  // measurements left behind.
  agentDatabase().$client.exec("UPDATE agent_run_events SET created_time = '2020-01-01 10:00:00'");
  const upkeep = deleteOldEvents();
  const times = await typeKeys();
  await upkeep;
  return times;
}

async function deleteOldEvents(): Promise<void> {
  const options = { historyPolicy: DEFAULT_AGENT_HISTORY, batchLimit: 500 };
  // Asks for one round after another until a round purges nothing. The condition does all the
  // work, so the loop has no body.
  while ((await agentMaintenance().request(options)).purgedEvents > 0);
}

const quiet: number[] = [];
const writing: number[] = [];
const deleting: number[] = [];
const upkeep: number[] = [];
// The four kinds take turns within each round, so that a slow spell of the machine does not fall
// on one of them alone.
for (let round = 0; round < ROUNDS; round++) {
  quiet.push(...(await typeKeys()));
  writing.push(...(await typeBesideWriting()));
  deleting.push(...(await typeBesideDeletion()));
  upkeep.push(...(await typeBesideUpkeep()));
}
/**
 * Five rounds of 100 keys give 500 times, of which this takes index 475 in ascending order. An
 * empty list gives NaN.
 */
const slowest = (times: number[]) =>
  times.toSorted((a, b) => a - b)[Math.floor(0.95 * times.length)] ?? Number.NaN;
for (const [name, times] of [
  [`while ${RUNS} runs write ${EVENTS_A_SECOND} events a second`, writing],
  [`while a run with ${DELETED_EVENTS} events is deleted`, deleting],
  [`while the upkeep deletes ${DELETED_EVENTS} old events`, upkeep],
] as const) {
  const [ours, rest] = [slowest(times), slowest(quiet)];
  console.log(
    `typed key ${name}, 95th percentile: ${ours.toFixed(1)} ms to ${rest.toFixed(1)} ms at rest (goal: at most 3 ms more)`,
  );
}

// Added only after the keys are measured, so that these rows do not weigh on them.
withAgentTransaction((tx) => {
  for (let talk = 0; talk < CONVERSATIONS; talk++)
    insertRow(tx, AgentConversation, {
      id: newId(),
      title: 'x'.repeat(60),
      lastMessageAt: `2026-01-01 ${talk}`,
    });
});
const pages = Array.from({ length: 100 }, () => {
  // The call is synchronous, so the two readings enclose all of its work.
  const start = performance.now();
  store.listConversations();
  return performance.now() - start;
});
console.log(`first page of ${CONVERSATIONS} conversations: ${median(pages).toFixed(1)} ms (goal: 10 ms)`);

// The child process would otherwise keep this one from ending.
terminal.kill();
await close();
handles.close();
