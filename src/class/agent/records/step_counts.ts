import { count, eq, sql, sum } from 'drizzle-orm';
import { AgentToolCall } from '../../../entity/agent_tool_call';
import type { AgentStepCounts } from '../../../types/agent_contract';
import { madeOnce } from '../../database/made_once';
import { agentDatabase } from './database';

const { runId, risk, status, toolName } = AgentToolCall;
/** Steps that may have changed something. One whose end nobody knows counts as well. */
const MAY_CHANGE = sql`${risk} IN ('write', 'destructive') AND ${status} IN ('completed', 'unknown')`;
/** Commands are counted by themselves: most of them only look, and nobody can tell these from the others. */
const IS_COMMAND = sql`${toolName} IN ('terminal_exec', 'local_command_exec')`;
const HAS_FAILED = sql`${status} IN ('failed', 'timed_out')`;
const IS_UNKNOWN = sql`${status} = 'unknown'`;

/** Counts the steps of a run by its stored calls, which stay as long as the run. */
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
