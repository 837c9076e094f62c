// The agent's panel with a year's conversations: a long one beside one of a single run, and keys beside those that a
// bare text field takes while three runs are in progress.
import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { agentDatabase, withAgentTransaction } from '../src/class/agent/records/database';
import { AgentEventStore } from '../src/class/agent/records/event_store';
import { insertRow } from '../src/class/database/rows';
import { AgentConversation } from '../src/entity/agent_conversation';
import { saveAgentWork } from '../test/e2e/agent_work';
import { openDisplay } from '../test/e2e/program';
import { openHandles } from '../test/peers/handles';
import { improvise, type ModelQuestion, ModelService } from '../test/peers/model_service';
import { accessByKey, startSshServer } from '../test/peers/sshd';
import { removeFolder } from '../test/remove_folder';
import { startMeasuredProgram } from './measured_program';
import { compare, compareSlowest, median } from './report';

const RUNS = 200;
const STEPS_A_RUN = 25;
const OPENINGS = 30;
const FRAMES = 600;
const KEYS = 100;
const ANSWER = `It is **busy** with \`nginx\`.\n\n- one\n- two\n\n${'A line of the answer. '.repeat(20)}`;

/**
 * A fresh folder is the program's home, and the history goes into it before the program starts.
 * The copy in writeHistory relies on this too, since VACUUM INTO refuses a target that already has
 * content.
 */
const home = mkdtempSync(join(tmpdir(), 'kv-bench-'));
writeHistory(join(home, 'data/db'));
const display = await openDisplay();
const [program, server] = [await startMeasuredProgram({ home, display }), await startSshServer()];
const model = new ModelService();
server.trustIn(program.dataDir);
await program.run(saveAgentWork, {
  baseUrl: `http://127.0.0.1:${await model.listen()}`,
  host: accessByKey(server),
});
// Both page changes are put off by a timer, so that the call can return before the page that runs
// it is replaced.
await program.run(() => setTimeout(() => location.replace('#/ai-agent')), null);
await program.run(() => setTimeout(() => location.reload()), null);
await new Promise((loaded) => setTimeout(loaded, 3000));

/**
 * Each conversation is opened in turn with the other one. Opening one that is already shown would
 * measure nothing, because its text is there from the start.
 */
const [long, short] = [
  await program.run(openAndScroll, { title: 'long', other: 'short', openings: OPENINGS, frames: FRAMES }),
  await program.run(openAndScroll, { title: 'short', other: 'long', openings: OPENINGS, frames: FRAMES }),
];
compare(
  `${RUNS} runs with ${RUNS * STEPS_A_RUN} steps open, beside one run`,
  long.openings,
  short.openings,
  1.3,
);
/**
 * A frame counts as missed when it took over one and a half times the median. With a median of 16
 * ms the limit is 24 ms, and 9 longer ones among 600 give 1.5 in 100.
 */
const missed = (frames: number[]) =>
  (100 * frames.filter((time) => time > 1.5 * median(frames)).length) / FRAMES;
console.log(
  `frames missed while scrolling them: ${missed(long.frames).toFixed(1)} in 100, of one run ${missed(short.frames).toFixed(1)} (goal: at most 1 more)`,
);

// Four calls at once, as often as a run may ask: some 200 events a second in all, for as long as the keys take.
const calls = Array.from({ length: 4 }, () => ({ name: 'artifact_search', arguments: {} }));
/**
 * A question that offers no tools cannot be answered with a tool call, so it gets an improvised
 * answer instead.
 */
const callTools = (question: ModelQuestion) =>
  question.tools.length === 0
    ? improvise(question)
    : { toolCalls: calls, eventCharacters: 1e6, pauseMs: 150 };
model.script.push(...Array.from({ length: 1000 }, () => callTools));
const typed = await program.run(typeBesideRuns, KEYS);
console.log(`from Enter to the start of the task: ${typed.start.toFixed(1)} ms (goal: 17, one frame)`);
console.log(`while they write: ${Math.round(typed.eventsASecond)} events a second`);
compareSlowest(
  'a key in the composer meanwhile, beside a bare field',
  typed.keys,
  typed.bareKeys,
  '17 ms, one frame',
);

// The program stops before the peers that it talks to, and its folder is removed last.
await program.stop();
await server.stop();
model.close();
display.close();
removeFolder(home);

/**
 * Builds the history in the database of the test handles, then copies it to the folder as
 * agent.db. The events go through the store's own methods: 201 runs with 25 steps each, 5025 steps
 * in all.
 */
function writeHistory(folder: string): void {
  mkdirSync(folder, { recursive: true });
  const handles = openHandles();
  const store = new AgentEventStore();
  withAgentTransaction((tx) => {
    for (const [title, count] of [
      ['long', RUNS],
      ['short', 1],
    ] as const) {
      // The title is also the id and the start of each task, such as "long task 0". The page
      // functions find the row by the title and recognise the open conversation by that task text.
      insertRow(tx, AgentConversation, { id: title, title, lastMessageAt: '2026-01-01 00:00:00' });
      for (let run = 0; run < count; run++) {
        const { id } = store.createRun({ conversationId: title, task: `${title} task ${run}` });
        for (let step = 0; step < STEPS_A_RUN; step++)
          store.append(id, 'tool_call_completed', 'observing', {
            callId: `${step}`,
            toolName: `tool_${step % 7}`,
            result: { ok: true, data: { stdout: ANSWER } },
          });
        // The panel goes on showing the steps of a run that was stopped.
        store.finish(id, run % 2 ? 'completed' : 'cancelled', ANSWER);
      }
    }
  });
  // SQLite cannot vacuum inside a transaction, so this comes after it. The result is one complete
  // file, with no separate log that would have to be copied along, and the handles must still be
  // open for it.
  agentDatabase().$client.exec(`VACUUM INTO '${join(folder, 'agent.db')}'`);
  handles.close();
}

/** Runs in the page. */
async function openAndScroll(asked: { title: string; other: string; openings: number; frames: number }) {
  // Resolves with the frame's own timestamp, which the scrolling below subtracts to get the time
  // between frames.
  const nextFrame = () => new Promise(requestAnimationFrame);
  const find = (name: string) =>
    [...document.querySelectorAll<HTMLElement>('[role=treeitem]')].find((row) =>
      row.textContent?.includes(name),
    );
  const isOpen = (name: string) => document.querySelector('.messages')?.textContent?.includes(`${name} task`);
  // The time runs from the click until the task text is in the page and a picture with it had its
  // chance to be drawn. If the row does not exist, nothing is clicked and the wait does not end.
  async function open(name: string): Promise<number> {
    const start = performance.now();
    find(name)?.click();
    while (!isOpen(name)) await nextFrame();
    // This goes on from a frame's callback, so the timer fires only after that frame's layout and
    // painting, and their cost is counted.
    await new Promise((drawn) => setTimeout(drawn));
    return performance.now() - start;
  }
  const openings: number[] = [];
  // Only the second opening is kept; the first just leads away from the measured conversation. The
  // rests let work that is left over from one opening end before the next.
  for (let round = 0; round < asked.openings; round++) {
    await open(asked.other);
    await new Promise((rested) => setTimeout(rested, 300));
    openings.push(await open(asked.title));
    await new Promise((rested) => setTimeout(rested, 300));
  }
  const scroller = document.querySelector('.messages .scroller');
  const frames: number[] = [];
  let before = (await nextFrame()) as number;
  let step = -60;
  for (let frame = 0; frame < asked.frames; frame++) {
    if (!scroller) throw new Error('No conversation is open.');
    const place = scroller.scrollTop;
    scroller.scrollTop += step;
    // At either end the browser clamps the position, so it stays the same and the direction turns.
    // At 0, for example, a step of -60 changes nothing and the next frame moves by 60.
    if (scroller.scrollTop === place) step = -step;
    const now = (await nextFrame()) as number;
    frames.push(now - before);
    before = now;
  }
  return { openings, frames };
}

/** Runs in the page. */
async function typeBesideRuns(count: number) {
  const nextFrame = () => new Promise(requestAnimationFrame);
  const button = (name: string) => document.querySelector<HTMLElement>(`[aria-label="${name}"]`);
  const isShort = () => document.querySelector('.messages')?.textContent?.includes('short task');
  // The bare field sits in the same page, so its keys meet the same load and differ only in what
  // the composer itself does.
  const bare = document.body.appendChild(document.createElement('textarea'));
  bare.style.cssText = 'position: fixed; inset: auto auto 0 0; width: 20px';
  // Looked up at each use, because the page may have put another element in its place since.
  const field = () => document.querySelector<HTMLTextAreaElement>('#agent-task-input') ?? bare;
  /** Until the picture with the key in it is drawn; the wait for the frame to begin is none of ours. */
  async function type(into: HTMLTextAreaElement): Promise<number[]> {
    const times: number[] = [];
    into.focus();
    for (let key = 0; key < count; key++) {
      await nextFrame();
      const start = performance.now();
      // Inserts the letter by the browser's own editing, which fires input events as typing does.
      // Setting the value from a script would fire none.
      document.execCommand('insertText', false, 'x');
      await nextFrame();
      await new Promise((drawn) => setTimeout(drawn));
      times.push(performance.now() - start);
      await new Promise((rested) => setTimeout(rested, 10 + Math.random() * 10));
    }
    return times;
  }

  let events = 0;
  window.agent_callbacks.on(() => {
    events += 1;
  });
  let start = 0;
  const { agent } = window;
  // The real function is kept once, before the loop. Each wrapper below calls it directly, so the
  // wrappers do not nest.
  const send = agent.start;
  for (let run = 0; run < 3; run++) {
    // A conversation with a task in progress is left first.
    [...document.querySelectorAll<HTMLElement>('[role=treeitem]')]
      .find((row) => row.textContent?.includes('short'))
      ?.click();
    while (!isShort()) await nextFrame();
    button('新对话')?.click();
    while (isShort()) await nextFrame();
    field().focus();
    document.execCommand('insertText', false, `run ${run}`);
    await nextFrame();
    const pressed = performance.now();
    agent.start = (task) => {
      // Keeps the slowest of the three starts: 12, 19 and 15 ms give 19.
      start = Math.max(start, performance.now() - pressed);
      return send(task);
    };
    field().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
    await new Promise((begun) => setTimeout(begun, 300));
  }
  // Counting begins here, so events from the starts are left out. If 800 more arrive in 4000 ms of
  // typing, the rate is 200 a second.
  const before = { events, at: performance.now() };
  const keys = await type(field());
  const eventsASecond = (1000 * (events - before.events)) / (performance.now() - before.at);
  // The bare field gets its keys only now, after the rate is taken, so that its time does not thin
  // out the events counted for the composer.
  return { start, eventsASecond, keys, bareKeys: await type(bare) };
}
