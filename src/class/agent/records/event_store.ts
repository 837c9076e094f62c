import { and, desc, eq, getTableColumns, notInArray, sql } from 'drizzle-orm';
import { newId } from '../../../common/common';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { AgentConversation, AgentRun } from '../../../entity/agent_conversation';
import { AGENT_LIMITS } from '../../../rules/agent_contract';
import type { AgentEventType } from '../../../rules/agent_events';
import {
  AGENT_STATUS_OF_STATE,
  AGENT_TERMINAL_STATUSES,
  type AgentRunState,
  type AgentTerminalStatus,
} from '../../../rules/agent_run_states';
import type { AgentPermissionMode } from '../../../rules/permission_modes';
import { isPlainRecord } from '../../../rules/records';
import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import type { AgentResourceRef } from '../../../types/agent_resource';
import type { LocalExecutionSnapshot, LocalSessionState } from '../../../types/local_agent_session';
import { findRow, insertRow } from '../../database/rows';
import {
  parseLocalExecutionSnapshots,
  parseLocalSessionState,
  storedLocalExecutions,
  storedLocalSessionStates,
} from '../policy/local_sessions';
import { redactStoredText, storedAgentJson } from '../policy/stored_redaction';
import { AgentRefusal } from '../refusal';
import { AgentApprovalStore } from './approval_store';
import { boundedCount, countToSkip } from './bounded_count';
import { agentDatabase, isUnwritable, withAgentTransaction } from './database';
import type { AgentRunEventRow } from './event_log';
import { workWithTexts } from './long_texts';
import { endOf, keepEnd, type RunEnd, withUnstoredEnd } from './unstored_ends';

export type AgentConversationRow = typeof AgentConversation.$inferSelect;
/** A run without its checkpoint, which can be megabytes long. */
export type AgentRunRow = Omit<typeof AgentRun.$inferSelect, 'checkpoint'>;

export interface NewAgentRun {
  conversationId: string;
  parentRunId?: string | undefined;
  retryOfRunId?: string | undefined;
  /** Other runs of which the model is told, besides the one that this run continues. */
  rememberedRunIds?: readonly string[] | undefined;
  terminalId?: string | undefined;
  requestedRefs?: AgentResourceRef[] | undefined;
  boundTargets?: AgentResourceRef[] | undefined;
  boundMachines?: string[] | undefined;
  boundNames?: string[] | undefined;
  platformCapabilities?: string[] | undefined;
  permissionMode?: AgentPermissionMode | undefined;
  /** Where a run on this machine works. */
  localExecutions?: LocalExecutionSnapshot[] | undefined;
  task: string;
  profileId?: string | undefined;
  modelId?: string | undefined;
  maxIterations?: number | undefined;
}

const { checkpoint, ...runColumns } = getTableColumns(AgentRun);

const isRun = (runId: string) => eq(AgentRun.id, runId);
/** An ended run keeps its end: later changes don't reach it. */
const isUnfinished = notInArray(AgentRun.status, [...AGENT_TERMINAL_STATUSES]);

const SESSION_ORDER = ['preparing', 'ready', 'stopping', 'closed'] as const;

/**
 * Stores conversations, their runs, and all that happens in a run. The store has no state of its own, so it
 * can be made anywhere.
 */
export class AgentEventStore extends AgentApprovalStore {
  /** Stores a new run, unless `assertCurrent` throws. Nobody is told of the run before `publishCreated`. */
  createRun(run: NewAgentRun, assertCurrent?: () => void): AgentRunRow {
    const id = newId();
    const conversationId = run.conversationId.trim();
    if (!conversationId) throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 会话 ID 不能为空');
    const { parentRunId = '', retryOfRunId = '', terminalId = '', permissionMode = 'confirm' } = run;
    const {
      rememberedRunIds = [],
      requestedRefs = [],
      boundTargets = [],
      boundMachines = [],
      boundNames = [],
      platformCapabilities = [],
      task,
      maxIterations = AGENT_LIMITS.maxIterations,
    } = run;
    const localExecutions = run.localExecutions?.length
      ? JSON.stringify(parseLocalExecutionSnapshots(run.localExecutions))
      : null;
    return withAgentTransaction((tx) => {
      assertCurrent?.();
      const exposedTo = this.exposureOf([parentRunId, ...rememberedRunIds]);
      insertRow(tx, AgentRun, {
        id,
        conversationId,
        exposedTo,
        isReminded: Number(rememberedRunIds.length > 0),
        parentRunId,
        retryOfRunId,
        terminalId,
        requestedRefs: JSON.stringify(requestedRefs),
        boundTargets: JSON.stringify(boundTargets),
        boundMachines: JSON.stringify(boundMachines),
        boundNames: JSON.stringify(boundNames),
        platformCapabilities: JSON.stringify(platformCapabilities),
        permissionMode,
        localExecutions,
        localSessionStates: localExecutions && '[]',
        task,
        profileId: run.profileId ?? '',
        modelId: run.modelId ?? '',
        maxIterations,
      });
      this.record(id, 'run_created', 'created', {
        conversationId,
        parentRunId,
        retryOfRunId,
        terminalId,
        requestedRefs,
        boundTargets,
        platformCapabilities,
        permissionMode,
        task,
        maxIterations,
      });
      return this.requireRun(id);
    });
  }

  publishCreated(runId: string): void {
    const event = this.getLatestEvent(runId, 'run_created');
    if (event) this.publish(event);
  }

  getRun(runId: string): AgentRunRow | undefined {
    const run = agentDatabase().select(runColumns).from(AgentRun).where(isRun(runId)).get();
    return run && withUnstoredEnd(run);
  }

  /** Checks the id as well, since it may come from the page. */
  requireRun(runId: unknown): AgentRunRow {
    if (typeof runId !== 'string' || !runId)
      throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 运行 ID 不能为空');
    const run = this.getRun(runId);
    if (!run) throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_RUN_GONE'));
    return run;
  }

  getConversation(conversationId: string): AgentConversationRow | undefined {
    return findRow(agentDatabase(), AgentConversation, conversationId);
  }

  requireConversation(conversationId: unknown): AgentConversationRow {
    if (typeof conversationId !== 'string' || !conversationId)
      throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 会话 ID 不能为空');
    const conversation = this.getConversation(conversationId);
    if (!conversation) throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_CONVERSATION_GONE'));
    return conversation;
  }

  /** Pinned conversations come first, then those with the latest runs. */
  listConversations(limit = 50, archived = false, skip = 0): AgentConversationRow[] {
    const { pinned, lastMessageAt, updatedTime } = AgentConversation;
    return agentDatabase()
      .select()
      .from(AgentConversation)
      .where(eq(AgentConversation.archived, archived ? 1 : 0))
      .orderBy(desc(pinned), desc(lastMessageAt), desc(updatedTime))
      .limit(boundedCount(limit, 50, 200))
      .offset(countToSkip(skip))
      .all();
  }

  /** The newest runs of a conversation, with the oldest of them first. */
  listConversationRuns(conversationId: string, limit = 100, skip = 0): AgentRunRow[] {
    return this.newestRuns()
      .where(eq(AgentRun.conversationId, conversationId))
      .limit(boundedCount(limit, 100, 200))
      .offset(countToSkip(skip))
      .all()
      .reverse()
      .map(withUnstoredEnd);
  }

  /** The ids of a conversation's newest runs, newest first. */
  listRunIds(conversationId: string, limit: number): string[] {
    return agentDatabase()
      .select({ id: AgentRun.id })
      .from(AgentRun)
      .where(eq(AgentRun.conversationId, conversationId))
      .orderBy(desc(sql`${AgentRun}.rowid`))
      .limit(limit)
      .all()
      .map((row) => row.id);
  }

  listRuns(limit = 50): AgentRunRow[] {
    return this.newestRuns()
      .limit(boundedCount(limit, 50, 200))
      .all()
      .map(withUnstoredEnd);
  }

  /** Fails for a run that has ended, as its loop may not have heard of that yet. */
  transition(runId: string, state: AgentRunState, payload: unknown = {}): AgentRunEventRow {
    const status = AGENT_STATUS_OF_STATE[state];
    return withAgentTransaction(() => {
      if (!this.change(runId, { state, status }))
        throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_RUN_ENDED'));
      const details = isPlainRecord(payload) ? payload : { value: payload };
      return this.append(runId, 'state_changed', state, { status, ...details });
    });
  }

  /** Stores an event that no work depends on: if that fails, the run goes on all the same. */
  note(runId: string, type: AgentEventType, payload: unknown): void {
    try {
      const run = this.getRun(runId);
      if (run) this.append(runId, type, run.state, payload);
    } catch (error) {
      console.error('agent event error:', error);
    }
  }

  /** Checkpoints are saved in the order of the calls, and no longer once the run has ended. */
  async saveCheckpoint(runId: string, state: AgentCheckpoint): Promise<void> {
    await workWithTexts('saveCheckpoint', runId, state);
  }

  /** The checkpoint as JSON; empty if there is none. */
  readCheckpoint(runId: string): Promise<string> {
    return workWithTexts('readCheckpoint', runId);
  }

  /** Deletes the checkpoint of an interrupted run that another run has taken up. */
  dropCheckpoint(runId: string): void {
    const isLeft = and(isRun(runId), eq(AgentRun.status, 'interrupted'));
    withAgentTransaction((tx) => tx.update(AgentRun).set({ checkpoint: '' }).where(isLeft).run());
  }

  addUsage(runId: string, tokens: number | undefined): void {
    if (!tokens) return;
    withAgentTransaction((tx) =>
      tx
        .update(AgentRun)
        .set({ totalTokens: sql`${AgentRun.totalTokens} + ${tokens}` })
        .where(isRun(runId))
        .run(),
    );
  }

  /**
   * Stores which resources may know a secret. That still holds for the next task of the conversation, whose
   * model is told the answer of this one.
   */
  noteExposure(runId: string, exposedTo: readonly string[]): void {
    this.change(runId, { exposedTo: JSON.stringify(exposedTo) });
  }

  private exposureOf(runIds: readonly string[]): string {
    const stored = runIds.flatMap((id) => (id && this.getRun(id)?.exposedTo) || []);
    return stored.length > 0 ? JSON.stringify([...new Set(stored.flatMap((keys) => JSON.parse(keys)))]) : '';
  }

  changeModel(runId: string, modelId: string): void {
    this.change(runId, { modelId });
  }

  markStarted(runId: string): void {
    this.change(runId, { startedAt: new Date().toISOString() });
  }

  /**
   * Ends a run. `content` is the answer, or why there is none. Gives no event if the run had already ended.
   * An end that can't be stored now holds all the same.
   */
  finish(runId: string, status: AgentTerminalStatus, content = ''): AgentRunEventRow | undefined {
    const end = { status, content };
    try {
      return this.storeEnd(runId, end);
    } catch (error) {
      if (!isUnwritable(error)) throw error;
      return this.keepEnd(runId, end);
    }
  }

  private storeEnd(runId: string, end: RunEnd): AgentRunEventRow | undefined {
    const { status, content } = end;
    const fields = endOf({ status, content: redactStoredText(content) });
    return withAgentTransaction(() => {
      const finishedAt = new Date().toISOString();
      if (!this.change(runId, { ...fields, checkpoint: '', finishedAt })) return undefined;
      this.settleLocalToolCalls(runId, status === 'cancelled' ? 'cancelled' : 'failed');
      this.loseToolCalls(runId);
      return this.append(runId, `run_${status}`, status, end);
    });
  }

  /**
   * Tells the page at once of an end that can't be stored yet. The event has the number that it will get when
   * it is stored.
   */
  private keepEnd(runId: string, end: RunEnd): AgentRunEventRow | undefined {
    if (AGENT_TERMINAL_STATUSES.some((status) => status === this.requireRun(runId).status)) return undefined;
    keepEnd(runId, end, () => {
      this.storeEnd(runId, end);
      this.cancelUnbegunToolCalls(runId, end.content);
      this.invalidateLocalApprovals(runId);
    });
    const now = new Date().toISOString();
    const event: AgentRunEventRow = {
      ...{ id: newId(), runId, createdTime: now, updatedTime: now },
      ...{ sequence: this.lastSequence(runId) + 1, type: `run_${end.status}`, state: end.status },
      payload: storedAgentJson(end),
    };
    this.publish(event);
    return event;
  }

  /**
   * Notes that a run was cut off in its middle, so that the person can have it go on. Gives no event if that
   * was known.
   */
  interrupt(runId: string, reason: string): AgentRunEventRow | undefined {
    return withAgentTransaction(() => {
      const isKnown = this.getRun(runId)?.status === 'interrupted';
      if (isKnown || !this.change(runId, { state: 'interrupted', status: 'interrupted' })) return undefined;
      this.loseToolCalls(runId);
      return this.append(runId, 'run_interrupted', 'interrupted', { reason });
    });
  }

  /** Notes where the work of a run in one environment of this machine stands. */
  updateLocalSession(runId: string, change: LocalSessionState): void {
    const next = parseLocalSessionState(change);
    withAgentTransaction((tx) => {
      const run = this.getRun(runId);
      if (!run?.localExecutions) throw new Refusal('Agent 本机会话所属运行不存在');
      const snapshots = storedLocalExecutions(run);
      const snapshot = snapshots.find(({ sessionId }) => sessionId === next.sessionId);
      if (JSON.stringify(snapshot?.target) !== JSON.stringify(next.target))
        throw new Refusal('Agent 本机会话目标不匹配');
      const states = storedLocalSessionStates(run);
      const place = states.findIndex(({ sessionId }) => sessionId === next.sessionId);
      const before = states[place]?.state ?? 'preparing';
      if (SESSION_ORDER.indexOf(next.state) < SESSION_ORDER.indexOf(before))
        throw new Refusal('Agent 本机会话状态不能回退');
      states.splice(place < 0 ? states.length : place, 1, next);
      tx.update(AgentRun)
        .set({ localSessionStates: JSON.stringify(states) })
        .where(isRun(runId))
        .run();
      if (next.state !== 'preparing') this.append(runId, `local_session_${next.state}`, run.state, next);
    });
  }

  private newestRuns() {
    // Their times are local ones, which go back when a laptop travels west or when summer time ends.
    return agentDatabase()
      .select(runColumns)
      .from(AgentRun)
      .orderBy(desc(sql`${AgentRun}.rowid`))
      .$dynamic();
  }

  /** Changes a run, unless it has ended or is gone; then the result is false. */
  private change(runId: string, fields: Partial<typeof AgentRun.$inferSelect>): boolean {
    return withAgentTransaction(
      (tx) =>
        tx
          .update(AgentRun)
          .set(fields)
          .where(and(isRun(runId), isUnfinished))
          .run().changes > 0,
    );
  }
}
