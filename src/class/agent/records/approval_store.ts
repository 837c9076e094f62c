import { and, desc, eq, inArray, like, or, type SQL, sql } from 'drizzle-orm';
import { newId } from '../../../common/common';
import { say } from '../../../common/say';
import { AgentApproval, AgentPermissionGrant, AgentToolCall } from '../../../entity/agent_tool_call';
import type { AgentGrantScope } from '../../../rules/agent_permissions';
import type { Transaction } from '../../database/open';
import { findRow, insertRow, updateRow } from '../../database/rows';
import { parseJson } from '../../parse_json';
import { AREA_MARK } from '../policy/changed_areas';
import type { FrozenCall } from '../policy/frozen_call';
import { parseOptionalStoredAgentResourceRef } from '../policy/resource_refs';
import { redactStoredText } from '../policy/stored_redaction';
import { assertAgentGrantScope, ROOT_CHANGES, ROOT_READS, rootScopeOf } from '../policy/tool_permissions';
import { AgentRefusal } from '../refusal';
import { boundedCount } from './bounded_count';
import { isOfConversation } from './conversation_runs';
import { agentDatabase, withAgentTransaction } from './database';
import { type AgentToolCallRow, AgentToolCallStore } from './tool_call_store';

export type AgentApprovalRow = typeof AgentApproval.$inferSelect;
export type AgentPermissionGrantRow = typeof AgentPermissionGrant.$inferSelect;

export interface AgentDecision {
  approved: boolean;
  scope?: AgentGrantScope | undefined;
  /** For how long later calls are allowed without asking. */
  expiresInMinutes?: number | undefined;
  /** Throws if the call can't be decided on any more. */
  assertCurrent?: (() => void) | undefined;
  /** The exact call that a yes is for. */
  call?: Pick<FrozenCall, 'digest'> | undefined;
  /** The marks of areas in which the yes allows all changes. */
  areas?: readonly string[];
}

const USUAL_MINUTES = 60;
const MOST_MINUTES = 24 * 60;

const now = () => new Date().toISOString();

/** The decisions of the person, and what may be done without asking them once more. */
export class AgentApprovalStore extends AgentToolCallStore {
  /** Records the decision on a call that waits for it. If that fails, the call still waits. */
  decideToolCall(runId: string, callId: string, decision: AgentDecision): AgentToolCallRow {
    const { approved, scope = 'once' } = decision;
    const outcome = approved ? 'approved' : 'denied';
    const grantScope = approved ? scope : 'once';
    return withAgentTransaction((tx) => {
      decision.assertCurrent?.();
      const call = this.getToolCall(runId, callId);
      if (!call) throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_CALL_GONE'));
      if (call.approval !== 'pending')
        throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CALL_DECIDED'));
      if (call.status !== 'waiting_approval')
        throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CALL_DECIDED'));
      assertDecision(call, decision);

      const approval = tx
        .select()
        .from(AgentApproval)
        .where(and(eq(AgentApproval.runId, runId), eq(AgentApproval.toolCallId, callId)))
        .get();
      if (!approval) throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_CALL_GONE'));
      const isSameCall =
        approval.argumentHash === call.argumentHash &&
        approval.targetRef === call.targetRef &&
        approval.toolVersion === call.toolVersion;
      if (approval.status !== 'pending' || !isSameCall)
        throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CALL_CHANGED'));

      updateRow(tx, AgentApproval, approval.id, { status: outcome, grantScope, decidedAt: now() });
      const status = approved ? 'pending' : 'denied';
      tx.update(AgentToolCall).set({ approval: outcome, status }).where(eq(AgentToolCall.id, call.id)).run();
      if (grantScope !== 'once') {
        const minutes = boundedCount(decision.expiresInMinutes, USUAL_MINUTES, MOST_MINUTES);
        const expiresAt = new Date(Date.now() + minutes * 60_000).toISOString();
        for (const mark of decision.areas ?? [markOfScope(approval, grantScope)])
          grant(tx, approval, { scope: grantScope, argumentHash: mark, expiresAt });
      }
      if (!approved) closeAreas(tx, runId);
      const { toolName, toolVersion } = call;
      const event = approved ? 'approval_granted' : 'approval_denied';
      this.append(runId, event, 'waiting_approval', { callId, toolName, toolVersion, grantScope });
      return { ...call, approval: outcome, status };
    });
  }

  /** The approvals of one run, or of all; newest first. */
  listApprovals(runId = ''): AgentApprovalRow[] {
    return agentDatabase()
      .select()
      .from(AgentApproval)
      .where(runId ? eq(AgentApproval.runId, runId) : undefined)
      .orderBy(desc(sql`${AgentApproval}.rowid`))
      .all();
  }

  /** Whether the person has said no in the run. A question that merely ended with the run doesn't count. */
  hasDenied(runId: string): boolean {
    const { id, toolCallId } = AgentApproval;
    const isSameCall = and(eq(AgentToolCall.runId, runId), eq(AgentToolCall.callId, toolCallId));
    const isDenied = and(eq(AgentApproval.runId, runId), eq(AgentToolCall.status, 'denied'));
    const query = agentDatabase().select({ id }).from(AgentApproval).innerJoin(AgentToolCall, isSameCall);
    return query.where(isDenied).get() !== undefined;
  }

  listPermissionGrants(runId = ''): AgentPermissionGrantRow[] {
    return agentDatabase()
      .select()
      .from(AgentPermissionGrant)
      .where(runId ? eq(AgentPermissionGrant.runId, runId) : undefined)
      .orderBy(desc(sql`${AgentPermissionGrant}.rowid`))
      .all();
  }

  /** What may be done in a run, and in the other ones of its conversation. */
  listGrantsOfConversation(runId: string): AgentPermissionGrantRow[] {
    return agentDatabase()
      .select()
      .from(AgentPermissionGrant)
      .where(isOfConversation(AgentPermissionGrant.runId, runId))
      .all();
  }

  /** Takes back what any run may do on this machine without asking. */
  revokeGrantsHere(): void {
    withAgentTransaction((tx) => revoke(tx, like(AgentPermissionGrant.targetRef, '%"kind":"local"%')));
  }

  revokePermissionGrant(id: string): AgentPermissionGrantRow {
    return withAgentTransaction((tx) => {
      updateRow(tx, AgentPermissionGrant, id, { status: 'revoked', revokedAt: now() });
      const revoked = findRow(tx, AgentPermissionGrant, id);
      if (!revoked) throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_GRANT_GONE'));
      return revoked;
    });
  }

  /** Notes that the time of a grant has passed. */
  expirePermissionGrant(id: string): void {
    withAgentTransaction((tx) => updateRow(tx, AgentPermissionGrant, id, { status: 'expired' }));
  }

  /** Notes that nothing will come of the calls of a run that have not begun. */
  cancelUnbegunToolCalls(runId: string, error: string): void {
    withAgentTransaction((tx) => {
      denyWaiting(tx, runId);
      tx.update(AgentToolCall)
        .set({ status: 'cancelled', error: redactStoredText(error) })
        .where(and(eq(AgentToolCall.runId, runId), eq(AgentToolCall.status, 'pending')))
        .run();
    });
  }

  /** Denies what still waits in a run, and takes back what it may do without asking. */
  invalidateLocalApprovals(runId: string): void {
    withAgentTransaction((tx) => {
      denyWaiting(tx, runId);
      revoke(tx, eq(AgentPermissionGrant.runId, runId));
    });
  }
}

function revoke(tx: Transaction, which: SQL | undefined): void {
  tx.update(AgentPermissionGrant)
    .set({ status: 'revoked', revokedAt: now() })
    .where(and(which, eq(AgentPermissionGrant.status, 'active')))
    .run();
}

/**
 * After a no the person is asked about every change. What they had allowed by the dozen before counts no more,
 * and what they allow from then on does.
 */
function closeAreas(tx: Transaction, runId: string): void {
  const { runId: column, argumentHash } = AgentPermissionGrant;
  const isForMany = or(
    inArray(argumentHash, [ROOT_CHANGES, ROOT_READS]),
    like(argumentHash, `${AREA_MARK}%`),
  );
  revoke(tx, and(isOfConversation(column, runId), isForMany));
}

function denyWaiting(tx: Transaction, runId: string): void {
  tx.update(AgentApproval)
    .set({ status: 'denied', decidedAt: now() })
    .where(and(eq(AgentApproval.runId, runId), eq(AgentApproval.status, 'pending')))
    .run();
  tx.update(AgentToolCall)
    .set({ approval: 'denied', status: 'cancelled' })
    .where(
      and(
        eq(AgentToolCall.runId, runId),
        eq(AgentToolCall.approval, 'pending'),
        eq(AgentToolCall.status, 'waiting_approval'),
      ),
    )
    .run();
}

/** Throws for a decision that the call can't have, and for a yes that was meant for another call. */
function assertDecision(
  row: AgentToolCallRow,
  { approved, scope = 'once', call, areas }: AgentDecision,
): void {
  if (!areas) assertAgentGrantScope(row.risk, scope, row.toolName, parseJson(row.arguments));
  if (!approved) return;
  const isLocal = parseOptionalStoredAgentResourceRef(row.targetRef)?.kind === 'local';
  if (isLocal && !call) throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CALL_CHANGED'));
  if (call && call.digest() !== row.argumentHash)
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CALL_CHANGED'));
}

function markOfScope(approval: AgentApprovalRow, scope: AgentGrantScope): string {
  if (scope === 'call_signature') return approval.argumentHash;
  return rootScopeOf(approval.risk, parseJson(approval.arguments)) ?? '';
}

type Granted = Pick<AgentPermissionGrantRow, 'scope' | 'argumentHash' | 'expiresAt'>;

/** Stores what is allowed from now on. If the same was allowed already, only the end of its time changes. */
function grant(
  tx: Transaction,
  { runId, terminalId, targetRef, toolName, toolVersion, risk }: AgentApprovalRow,
  { scope, argumentHash, expiresAt }: Granted,
): void {
  const key = {
    runId,
    terminalId,
    targetRef,
    toolName,
    toolVersion,
    argumentHash,
    status: 'active' as const,
  };
  const isSame = Object.entries(key).map(
    ([name, value]): SQL => eq(AgentPermissionGrant[name as keyof typeof key], value),
  );
  const found = tx
    .select()
    .from(AgentPermissionGrant)
    .where(and(...isSame))
    .get();
  if (found) updateRow(tx, AgentPermissionGrant, found.id, { expiresAt });
  else insertRow(tx, AgentPermissionGrant, { ...key, id: newId(), risk, scope, expiresAt });
}
