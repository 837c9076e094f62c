/**
 * Carries out runs of the agent until it is killed, and says each step. Its tools note in the file `effects` what they
 * were asked to do. It begins with what an earlier process has left. With FINISH in its environment it ends after one
 * more run.
 */
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { interruptLeftRuns } from '../../src/class/agent/runs/recovery';
import { openDatabase } from '../../src/class/database/open';
import { IdGenerator } from '../../src/class/id_generator';
import { JsonStore } from '../../src/class/storage/json_store';
import { common } from '../../src/common/common';
import { APP_ENTITIES } from '../../src/entity';
import type { Shell } from '../../src/shell/types';
import { agentRuns, tool } from './agent_runs';
import { scriptedProvider } from './scripted_provider';

const { USER_DATA: userData = '', MODEL: model = '', FINISH: mustFinish } = process.env;
common.shell = { facts: { userData } } as Shell;
common.store = new JsonStore({ file: join(userData, 'config.json'), defaults: {} });
common.idGen = new IdGenerator(6);
common.dataSource = openDatabase(join(userData, 'db/app.db'), APP_ENTITIES);

const agent = agentRuns(scriptedProvider(model), () => process.stdout.write('.'));
const note = async (_context: unknown, { command }: Record<string, unknown>) => {
  appendFileSync(join(userData, 'effects'), `${command}\n`);
  process.stdout.write('.');
  return { ok: true };
};
agent.tools
  .register(tool('look', note, { parallelSafe: true }))
  .register(tool('change', note, { risk: 'write', approvalScopes: ['once'] }));

/** Says yes to whatever the run asks. */
async function carryOut(runId: string): Promise<void> {
  const { store } = agent;
  for (const { status, toolCallId } of store.listApprovals(runId))
    if (status === 'pending') store.decideToolCall(runId, toolCallId, { approved: true });
  const outcome = await agent.launch(runId).catch(() => undefined);
  if (outcome?.status === 'waiting_approval') await carryOut(runId);
}

async function run(): Promise<void> {
  interruptLeftRuns(agent.store, () => false);
  for (const { id, status } of agent.store.listRuns(200))
    if (status !== 'completed' && status !== 'failed') await carryOut(id);
  do await carryOut(agent.start());
  while (!mustFinish);
}
void run().then(() => process.exit());
