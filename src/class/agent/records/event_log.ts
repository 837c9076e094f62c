import { and, asc, desc, eq, gt, inArray, max, sql } from 'drizzle-orm';
import { newId } from '../../../common/common';
import { AgentRunEvent } from '../../../entity/agent_conversation';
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

/** What happened in each run, in order. Whoever wants to hear of it is told once it is stored. */
export class AgentEventLog {
  constructor(private readonly onEvent?: (event: AgentRunEventRow) => void) {}

  append(runId: string, type: AgentEventType, state: AgentRunState, payload: unknown): AgentRunEventRow {
    const event = this.record(runId, type, state, payload);
    this.publish(event);
    return event;
  }

  /** At most `limit` of them, and one more where there are more. */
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

  /** Of the commands that these runs have left at work on servers, those of which nobody has heard that they are over. */
  listLeftCommands(runIds: string[]): { runId: string; payload: Record<string, unknown> }[] {
    const { type } = AgentRunEvent;
    const events = agentDatabase()
      .select()
      .from(AgentRunEvent)
      .where(and(inArray(AgentRunEvent.runId, runIds), inArray(type, ['command_left', 'command_over'])))
      .orderBy(asc(AgentRunEvent.sequence))
      .all()
      .map((event) => ({ ...event, payload: parseJson(event.payload) }));
    const left = new Map<string, { runId: string; payload: Record<string, unknown> }>();
    for (const { type: kind, runId, payload } of events) {
      if (!isPlainRecord(payload)) continue;
      const key = `${runId} ${payload.shell}`;
      if (kind === 'command_left') left.set(key, { runId, payload });
      else left.delete(key);
    }
    return [...left.values()];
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
