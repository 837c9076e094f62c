import { and, eq, notInArray } from 'drizzle-orm';
import { AgentRun } from '../../../entity/agent_conversation';
import { AgentMemory } from '../../../entity/agent_memory';
import { AGENT_TERMINAL_STATUSES } from '../../../rules/agent_run_states';
import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import { storedAgentJson } from '../policy/stored_redaction';
import { artifactTexts } from './artifact_texts';
import { agentDatabase, withAgentTransaction } from './database';
import { isMadeUpAddress } from './made_up_addresses';
import { memoryWork } from './memory/work';
import { oldRows } from './old_rows';
import { textRenewal } from './renewed_texts';
import { RUN_DEPENDENTS } from './run_dependents';

/**
 * What is done with texts that can be megabytes long: taking secrets out of them, writing, reading and searching
 * them. All of it runs in a thread, one after the other, since every terminal's keys would wait for it. Nothing here
 * may use a handle of the program but the database, so a new id comes with the call.
 */
export const textWork = {
  ...artifactTexts,
  ...memoryWork,
  ...oldRows,
  ...textRenewal,
  isMadeUpAddress,
  saveCheckpoint,
  readCheckpoint,
  findDeletedRuns,
};
export type TextWork = typeof textWork;

/** A run that has ended meanwhile needs no checkpoint any more. */
function saveCheckpoint(runId: string, checkpoint: AgentCheckpoint): void {
  const stored = storedAgentJson(checkpoint, 0);
  const isUnfinished = notInArray(AgentRun.status, [...AGENT_TERMINAL_STATUSES]);
  withAgentTransaction((tx) =>
    tx
      .update(AgentRun)
      .set({ checkpoint: stored, iterations: checkpoint.iterations })
      .where(and(eq(AgentRun.id, runId), isUnfinished))
      .run(),
  );
}

function readCheckpoint(runId: string): string {
  const { checkpoint } = AgentRun;
  return (
    agentDatabase().select({ checkpoint }).from(AgentRun).where(eq(AgentRun.id, runId)).get()?.checkpoint ??
    ''
  );
}

/**
 * Finds runs that are gone while other rows still belong to them. Looking through all events takes its time,
 * so the thread does it.
 */
function findDeletedRuns(): string[] {
  const database = agentDatabase();
  const runs = database.select({ id: AgentRun.id }).from(AgentRun);
  const places = [...RUN_DEPENDENTS.map(({ entity }) => entity.runId), AgentMemory.sourceRunId];
  const found = places.flatMap((runId) =>
    database.selectDistinct({ runId }).from(runId.table).where(notInArray(runId, runs)).all(),
  );
  return [...new Set(found.map(({ runId }) => runId))].filter(Boolean);
}
