import { count, eq, sql, sum } from 'drizzle-orm';
import { AgentToolCall } from '../../../entity/agent_tool_call';
import type { AgentStepCounts } from '../../../types/agent_contract';
import { madeOnce } from '../../database/made_once';
import { agentDatabase } from './database';

const { runId, risk, status, toolName } = AgentToolCall;
/** Of those that nobody knows the end of, too: something may be another than before. */
const MAY_CHANGE = sql`${risk} IN ('write', 'destructive') AND ${status} IN ('completed', 'unknown')`;
/** Most of them only look, and nobody can tell these from the others. */
const IS_COMMAND = sql`${toolName} IN ('terminal_exec', 'local_command_exec')`;
const HAS_FAILED = sql`${status} IN ('failed', 'timed_out')`;
const IS_UNKNOWN = sql`${status} = 'unknown'`;

/** From the stored calls, which stay as long as their run. */
export function countSteps(id: string): AgentStepCounts {
  const database = agentDatabase();
  const counted = madeOnce(database, 'step counts', () =>
    database
      .select({
        all: count(),
        changes: sum(sql`${MAY_CHANGE} AND NOT ${IS_COMMAND}`),
        commands: sum(sql`${MAY_CHANGE} AND ${IS_COMMAND}`),
        failed: sum(HAS_FAILED),
        unknown: sum(IS_UNKNOWN),
      })
      .from(AgentToolCall)
      .where(eq(runId, sql.placeholder('id')))
      .prepare(),
  ).get({ id });
  const { all = 0, changes, commands, failed, unknown } = counted ?? {};
  return {
    all,
    changes: Number(changes),
    commands: Number(commands),
    failed: Number(failed),
    unknown: Number(unknown),
  };
}
