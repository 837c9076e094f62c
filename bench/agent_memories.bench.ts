// What a run waits for before it starts: a search in all that the agent remembers, and how long terminals wait with it.
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { withAgentTransaction } from '../src/class/agent/records/database';
import { normalizeMemory } from '../src/class/agent/records/memory/input';
import { DatabaseAgentMemoryStore } from '../src/class/agent/records/memory/store';
import { insertRow } from '../src/class/database/rows';
import { newId } from '../src/common/common';
import { AgentMemory } from '../src/entity/agent_memory';
import { openHandles } from '../test/peers/handles';
import { median } from './report';

const MEMORIES = 10_000;
const SEARCHES = 100;
/** What a run usually leaves, and the most that a memory can hold. */
const LENGTHS = [1500, 12_000];

/** The same words in every run of the bench, rare ones and common ones. */
function* words(): Generator<string> {
  for (let seed = 1; ; seed = (seed * 48_271) % 2_147_483_647) {
    const rank = Math.floor(5000 * (seed / 2_147_483_647) ** 3);
    yield rank % 3 ? `word${rank}` : String.fromCodePoint(0x4e00 + rank, 0x5e00 + rank, 0x4f00 + rank);
  }
}

for (const length of LENGTHS) {
  const handles = openHandles();
  const word = words();
  const text = (chars: number) => {
    let written = '';
    while (written.length < chars) written += `${word.next().value} `;
    return written.slice(0, chars);
  };
  withAgentTransaction((tx) => {
    for (let index = 0; index < MEMORIES; index++)
      insertRow(tx, AgentMemory, {
        id: newId(),
        ...normalizeMemory({ kind: 'episodic', content: text(length) }),
      });
  });
  const store = new DatabaseAgentMemoryStore();
  const delays = monitorEventLoopDelay({ resolution: 1 });
  const times: number[] = [];
  delays.enable();
  for (let search = 0; search < SEARCHES; search++) {
    const query = text(300);
    const begin = performance.now();
    if ((await store.search({ query })).length === 0) throw new Error('Nothing was found.');
    times.push(performance.now() - begin);
  }
  delays.disable();
  console.log(
    `${MEMORIES} memories of ${length} characters: a search ${median(times).toFixed(1)} ms (goal: 30 ms), ` +
      `99 of 100 times at most ${(delays.percentile(99) / 1e6).toFixed(1)} ms at once here (goal: 10 ms)`,
  );
  handles.close();
}
