import { and, eq, inArray, ne, or, type SQL } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { AgentRun } from '../../../entity/agent_conversation';
import { agentDatabase } from './database';

/** True of rows whose column names this run, or another one of its conversation. Some runs belong to none. */
export function isOfConversation(column: SQLiteColumn, runId: string): SQL | undefined {
  const { id, conversationId } = AgentRun;
  const database = agentDatabase();
  const own = database.select({ conversationId }).from(AgentRun).where(eq(id, runId));
  const others = database
    .select({ id })
    .from(AgentRun)
    .where(and(eq(conversationId, own), ne(conversationId, '')));
  return or(eq(column, runId), inArray(column, others));
}
