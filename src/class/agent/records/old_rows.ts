/** Finds old rows for the upkeep to delete. That can take long, so the thread for long texts does it. */
import { and, asc, eq, inArray, type SQL, sql } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { AgentArtifact } from '../../../entity/agent_artifact';
import { AgentRun, AgentRunEvent } from '../../../entity/agent_conversation';
import { AGENT_TERMINAL_STATUSES } from '../../../rules/agent_run_states';
import { agentDatabase } from './database';

export const oldRows = { findOldArtifacts, findOldEvents };

/**
 * Whether the time in a column is at or before another one. Both are compared as text, so that the column's
 * index serves. A text that is no time is never old.
 */
export const isUpTo = (column: SQLiteColumn, time: string): SQL =>
  sql`${column} <= ${time} AND datetime(${column}) IS NOT NULL`;

/** The plus keeps SQLite from going through all runs first. */
const hasEnded = inArray(sql`+${AgentRun.status}`, [...AGENT_TERMINAL_STATUSES]);

function findOldArtifacts(expiredUpTo: string, most: number) {
  const { id, runId, sizeBytes, expiresAt } = AgentArtifact;
  return agentDatabase()
    .select({ id, runId, sizeBytes })
    .from(AgentArtifact)
    .innerJoin(AgentRun, eq(AgentRun.id, runId))
    .where(and(hasEnded, isUpTo(expiresAt, expiredUpTo)))
    .orderBy(asc(expiresAt), asc(id))
    .limit(most)
    .all();
}

function findOldEvents(createdUpTo: string, most: number) {
  const { id, runId, createdTime } = AgentRunEvent;
  return agentDatabase()
    .select({ id, runId })
    .from(AgentRunEvent)
    .innerJoin(AgentRun, eq(AgentRun.id, runId))
    .where(and(hasEnded, isUpTo(createdTime, createdUpTo)))
    .orderBy(asc(createdTime), asc(id))
    .limit(most)
    .all();
}
