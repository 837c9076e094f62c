import { and, asc, desc, eq, gt, inArray, max, sql } from 'drizzle-orm';
import { newId } from '../../../common/common';
import { AgentRunEvent, IS_OF_COMMAND } from '../../../entity/agent_conversation';
import { AGENT_LIMITS } from '../../../rules/agent_contract';
import type { AgentEventType } from '../../../rules/agent_events';
import type { AgentRunState } from '../../../rules/agent_run_states';
import { isPlainRecord } from '../../../rules/records';
import { madeOnce } from '../../database/made_once';
import type { Transaction } from '../../database/open';
import { findRow, insertRow } from '../../database/rows';
import { parseJson } from '../../parse_json';
import { readLater, storedTexts } from '../../secrets/late_texts';
import { storedAgentJson } from '../policy/stored_redaction';
import { boundedCount, countToSkip } from './bounded_count';
import { afterAgentDatabaseAccess, agentDatabase, withAgentTransaction } from './database';

export type AgentRunEventRow = typeof AgentRunEvent.$inferSelect;

interface OpenCommand {
  runId: string;
  /** The last that was heard of the command: that it began, or that nobody waits for it any more. */
  type: 'command_begun' | 'command_left';
  payload: Record<string, unknown>;
}

/** The events of each run, in order. `onEvent` is called once an event is stored. */
export class AgentEventLog {
  constructor(private readonly onEvent?: (event: AgentRunEventRow) => void) {}

  append(runId: string, type: AgentEventType, state: AgentRunState, payload: unknown): AgentRunEventRow {
    const event = this.record(runId, type, state, payload);
    this.publish(event);
    return event;
  }

  /** At most `limit` events, and one more if there are others. */
  listEvents(runId: string, afterSequence = 0, limit = 500): AgentRunEventRow[] {
    return agentDatabase()
      .select(storedTexts(AgentRunEvent))
      .from(AgentRunEvent)
      .where(and(eq(AgentRunEvent.runId, runId), gt(AgentRunEvent.sequence, countToSkip(afterSequence))))
      .orderBy(asc(AgentRunEvent.sequence))
      .limit(boundedCount(limit, 500, AGENT_LIMITS.eventPageSize) + 1)
      .all()
      .map(readLater(AgentRunEvent));
  }

  getLatestEvent(runId: string, type: AgentEventType): AgentRunEventRow | undefined {
    return agentDatabase()
      .select()
      .from(AgentRunEvent)
      .where(and(eq(AgentRunEvent.runId, runId), eq(AgentRunEvent.type, type)))
      .orderBy(desc(AgentRunEvent.sequence))
      .limit(1)
      .get();
  }

  /** The commands on servers that are still running as far as anybody has heard. */
  listOpenCommands(): OpenCommand[] {
    const { type, runId } = AgentRunEvent;
    // Nearly all commands have two events: one when they began, one when they were over. So runs with other
    // numbers are found first, since only deciphering an event tells which command it is about.
    const runIds = agentDatabase()
      .select({ runId })
      .from(AgentRunEvent)
      .where(IS_OF_COMMAND)
      .groupBy(runId)
      .having(sql`count(*) > 2 * sum(${type} = 'command_over')`)
      .all()
      .map((row) => row.runId);
    const events = agentDatabase()
      .select()
      .from(AgentRunEvent)
      .where(and(inArray(runId, runIds), IS_OF_COMMAND))
      .orderBy(asc(AgentRunEvent.sequence))
      .all();
    const open = new Map<string, OpenCommand>();
    for (const event of events) {
      const payload = parseJson(event.payload);
      if (!isPlainRecord(payload)) continue;
      const key = `${event.runId} ${payload.shell}`;
      if (event.type === 'command_begun' || event.type === 'command_left')
        open.set(key, { runId: event.runId, type: event.type, payload });
      else open.delete(key);
    }
    return [...open.values()];
  }

  /** Stores an event of which nobody is told yet. */
  protected record(
    runId: string,
    type: AgentEventType,
    state: AgentRunState,
    payload: unknown,
  ): AgentRunEventRow {
    const id = newId();
    const stored = storedAgentJson(payload);
    return withAgentTransaction((tx) => {
      const sequence = this.lastSequence(runId, tx) + 1;
      insertRow(tx, AgentRunEvent, { id, runId, sequence, type, state, payload: stored });
      return findRow(tx, AgentRunEvent, id) as AgentRunEventRow;
    });
  }

  protected lastSequence(runId: string, tx: Transaction = agentDatabase()): number {
    const last = madeOnce(tx, 'last event', () =>
      tx
        .select({ sequence: max(AgentRunEvent.sequence) })
        .from(AgentRunEvent)
        .where(eq(AgentRunEvent.runId, sql.placeholder('runId')))
        .prepare(),
    );
    return last.get({ runId })?.sequence ?? 0;
  }

  protected publish(event: AgentRunEventRow): void {
    afterAgentDatabaseAccess(() => this.onEvent?.(event));
  }
}
