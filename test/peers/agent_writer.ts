/**
 * Does all that a run writes down, as fast as it can, until it is killed, and says each step. Its tools note in the
 * file `effects` what they were asked to do. At the next start it tries to carry out whatever calls it finds.
 */
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { AgentEventStore } from '../../src/class/agent/records/event_store';
import type { AgentToolCallRow } from '../../src/class/agent/records/tool_call_store';
import { deleteRunsCascade } from '../../src/class/agent/upkeep/run_deletion';
import { IdGenerator } from '../../src/class/id_generator';
import { common } from '../../src/common/common';
import type { Shell } from '../../src/shell/types';

const userData = process.env.USER_DATA ?? '';
common.shell = { facts: { userData } } as Shell;
common.idGen = new IdGenerator(6);
const store = new AgentEventStore();
const step = () => process.stdout.write('.');

async function carryOut(call: AgentToolCallRow): Promise<void> {
  if (!(await store.claimToolCall(call))) return;
  appendFileSync(join(userData, 'effects'), `${call.id}\n`);
  step();
  store.updateToolCall(call.id, { status: 'completed', output: { ok: true } });
}

async function work(turn: number): Promise<void> {
  const { id: runId } = store.createRun({ conversationId: 'talk', task: 'work' });
  step();
  store.transition(runId, 'preparing');
  const content = 'x'.repeat(turn % 4 === 2 ? 300_000 : 3000);
  const lists = { boundTargets: [], boundResources: [], platformCapabilities: [] };
  const saved = store.saveCheckpoint(runId, {
    version: 1,
    messages: [{ role: 'user', content }],
    iterations: 1,
    ...lists,
  });
  for (let index = 0; index < 3; index++) {
    store.append(runId, 'model_call_completed', 'model_call', { content: 'x'.repeat(2000) });
    step();
    const tool = { toolName: 'tool', toolVersion: '1.0.0', arguments: {}, risk: 'read' } as const;
    const call = store.createToolCall({ runId, callId: `${index}`, ...tool, approval: 'not_required' });
    await carryOut(call);
  }
  await saved;
  if (turn % 3 > 0) store.finish(runId, 'completed', 'done');
  step();
  const ended = store.listRuns().filter(({ status }) => status === 'completed');
  if (turn % 4 === 0) await deleteRunsCascade(ended.map(({ id }) => id));
}

async function run(): Promise<void> {
  for (const { id } of store.listRuns(200)) for (const call of store.listToolCalls(id)) await carryOut(call);
  for (let turn = 1; ; turn++) await work(turn);
}
void run();
