import { and, asc, eq, inArray, ne, or, type SQL, sql } from 'drizzle-orm';
import { newId } from '../../../common/common';
import { isSha256 } from '../../../common/digest';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { AgentRun } from '../../../entity/agent_conversation';
import { AgentApproval, AgentToolCall } from '../../../entity/agent_tool_call';
import { type AgentToolRisk, isChanging } from '../../../rules/agent_permissions';
import { isPlainRecord } from '../../../rules/records';
import type { AgentResourceRef } from '../../../types/agent_resource';
import type { AgentToolCallStatus } from '../../../types/agent_tool_call';
import { findRow, insertRow, updateRow } from '../../database/rows';
import { parseJson } from '../../parse_json';
import { readLater, storedTexts } from '../../secrets/late_texts';
import { isLocalAgentMutation, localAgentArgumentSummary } from '../policy/local_audit';
import { isWithin } from '../policy/own_folders';
import { redactStoredText, storedAgentJson } from '../policy/stored_redaction';
import { hashAgentPermissionArguments } from '../policy/tool_permissions';
import { AgentRefusal } from '../refusal';
import { agentDatabase, withAgentTransaction } from './database';
import { AgentEventLog } from './event_log';
import { flushAgentDatabase } from './flush';

export type AgentToolCallRow = typeof AgentToolCall.$inferSelect;

export interface NewAgentToolCall {
  runId: string;
  callId: string;
  toolName: string;
  toolVersion: string;
  arguments: Record<string, unknown>;
  risk: AgentToolRisk;
  approval: 'pending' | 'denied' | 'not_required';
  targetRef?: AgentResourceRef | undefined;
  /** The digest of the exact arguments. A call on this machine must have one. */
  argumentHash?: string | undefined;
}

interface AgentToolCallEnd {
  status: AgentToolCallStatus;
  output?: unknown;
  error?: string;
  durationMs?: number;
}

const STATUS_AT_FIRST = { pending: 'waiting_approval', denied: 'denied', not_required: 'pending' } as const;

const OPEN: AgentToolCallStatus[] = ['running', 'pending', 'waiting_approval'];

/**
 * The tools in `MAKING` make something new. Those in `WRITING` may also change a text or its rights, put a copy
 * somewhere or take a change back, but nothing else.
 */
const MAKING_FOLDER = 'file_mkdir';
const MAKING = [MAKING_FOLDER, 'file_write_atomic', 'native_file_create'];
const WRITING = [
  ...[...MAKING, 'file_patch_atomic', 'local_file_write_atomic', 'file_chmod'],
  ...['resource_copy', 'file_upload_artifact', 'file_rollback', 'local_file_rollback'],
];

/**
 * The columns that make a call the one that was decided on. If one of them differs, the call isn't carried
 * out.
 */
const IDENTITY = ['id', 'runId', 'callId', 'toolName', 'toolVersion', 'argumentHash', 'targetRef'] as const;

/** The calls of each run: what the model asked for, and what came of it. */
export class AgentToolCallStore extends AgentEventLog {
  /** Stores a new call. If it is there already, it stays as it is. */
  createToolCall(call: NewAgentToolCall): AgentToolCallRow {
    const { runId, callId, toolName, toolVersion, risk, approval, targetRef } = call;
    const known = this.getToolCall(runId, callId);
    if (known) return known;
    const isLocal = targetRef?.kind === 'local';
    if ((isLocal || isLocalAgentMutation(toolName)) && !isSha256(call.argumentHash))
      throw new Refusal('本机工具缺少精确参数摘要');
    const kept =
      call.arguments.bodyOmitted === true
        ? call.arguments
        : localAgentArgumentSummary(toolName, call.arguments, isLocal);
    const shared = {
      runId,
      toolName,
      toolVersion,
      targetRef: targetRef ? JSON.stringify(targetRef) : '',
      arguments: storedAgentJson(kept, 0),
      argumentHash: call.argumentHash ?? hashAgentPermissionArguments(toolName, call.arguments),
      risk,
    };
    return withAgentTransaction((tx) => {
      const id = newId();
      insertRow(tx, AgentToolCall, { ...shared, id, callId, approval, status: STATUS_AT_FIRST[approval] });
      if (approval === 'pending') {
        const run = findRow(tx, AgentRun, runId);
        if (!run) throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_RUN_GONE'));
        const terminalId = targetRef?.kind === 'terminal' ? targetRef.connectionId : run.terminalId;
        insertRow(tx, AgentApproval, { ...shared, id: newId(), toolCallId: callId, terminalId });
      }
      return findRow(tx, AgentToolCall, id) as AgentToolCallRow;
    });
  }

  getToolCall(runId: string, callId: string): AgentToolCallRow | undefined {
    return agentDatabase()
      .select()
      .from(AgentToolCall)
      .where(and(eq(AgentToolCall.runId, runId), eq(AgentToolCall.callId, callId)))
      .get();
  }

  /** The calls of a run in the order in which they came. */
  listToolCalls(runId: string): AgentToolCallRow[] {
    return listCalls(runId);
  }

  /**
   * The calls of a run, without those that only read and that nobody was asked about: they are most, and hold
   * the longest texts.
   */
  listWeightyCalls(runId: string): AgentToolCallRow[] {
    const { risk, approval } = AgentToolCall;
    return listCalls(runId, or(ne(risk, 'read'), ne(approval, 'not_required')));
  }

  /**
   * Whether a file or folder is a draft: the run has made it, or a folder above it, while nobody was asked, and
   * has changed nothing but texts since. Nobody can have begun to use it, so that another text does no more than
   * the first could have done.
   */
  isDraft(runId: string, targetRef: AgentResourceRef | undefined, path: string): boolean {
    const target = JSON.stringify(targetRef);
    const calls = this.listWeightyCalls(runId);
    const made = calls.findIndex((call) => {
      const isDone = call.status === 'completed' && call.approval === 'not_required';
      if (!isDone || call.targetRef !== target || !MAKING.includes(call.toolName)) return false;
      const args = parseJson(call.arguments);
      if (!isPlainRecord(args) || args.expectedSha256 !== undefined) return false;
      return call.toolName === MAKING_FOLDER ? isWithin(path, topFolderOf(call, args)) : args.path === path;
    });
    const changes = calls.slice(made).filter(({ risk }) => isChanging(risk));
    return made >= 0 && changes.every(({ toolName }) => WRITING.includes(toolName));
  }

  /**
   * Claims a call right before it is carried out. Only one caller ever gets true, and not before the claim
   * outlasts a power cut: whatever happens then, nobody carries the call out again.
   */
  async claimToolCall(call: AgentToolCallRow): Promise<boolean> {
    if (!this.moveClaim(call, 'pending', 'running')) return false;
    try {
      await flushAgentDatabase();
    } catch (error) {
      this.moveClaim(call, 'running', 'pending');
      throw error;
    }
    return true;
  }

  private moveClaim(call: AgentToolCallRow, from: AgentToolCallStatus, to: AgentToolCallStatus): boolean {
    const isThisCall = IDENTITY.map((name) => eq(AgentToolCall[name], call[name]));
    const isAllowed = inArray(AgentToolCall.approval, ['approved', 'not_required']);
    const { changes } = withAgentTransaction((tx) =>
      tx
        .update(AgentToolCall)
        .set({ status: to })
        .where(and(...isThisCall, eq(AgentToolCall.status, from), isAllowed))
        .run(),
    );
    return changes === 1;
  }

  /** Writes how the call ended and nothing else: the caller's row may be older than a decision on it. */
  updateToolCall(id: string, { status, output, error = '', durationMs = 0 }: AgentToolCallEnd): void {
    const end = {
      status,
      output: output === undefined ? '' : storedAgentJson(output),
      error: redactStoredText(error),
      durationMs,
    };
    withAgentTransaction((tx) => updateRow(tx, AgentToolCall, id, end));
  }

  /**
   * Ends the calls on this machine that a run leaves open. If a call had begun, nobody knows how it ended.
   * The others get `pendingStatus`, or stay as they are without it.
   */
  settleLocalToolCalls(runId: string, pendingStatus?: 'cancelled' | 'failed'): void {
    const { id, status, toolName, targetRef, durationMs } = AgentToolCall;
    withAgentTransaction((tx) => {
      const open = tx
        .select({ id, status, toolName, targetRef, durationMs })
        .from(AgentToolCall)
        .where(and(eq(AgentToolCall.runId, runId), inArray(status, OPEN)))
        .all();
      for (const call of open) {
        const end = call.status === 'running' ? 'unknown' : pendingStatus;
        const target = parseJson(call.targetRef) as { kind?: unknown } | undefined;
        const isLocal = target?.kind === 'local';
        if (!end || !(isLocal || isLocalAgentMutation(call.toolName))) continue;
        const code = (isLocal ? LOCAL_CODES : RETIRED_CODES)[end];
        const output = { ok: false, data: { status: end, code }, metadata: { localWorkspace: true } };
        this.updateToolCall(call.id, { status: end, output, error: code, durationMs: call.durationMs });
      }
    });
  }

  /** Notes that nobody will learn how those calls of a run ended that had begun. */
  loseToolCalls(runId: string): void {
    const isLeft = and(eq(AgentToolCall.runId, runId), eq(AgentToolCall.status, 'running'));
    const end = { status: 'unknown', error: say('AGENT_CALL_CUT_OFF') } as const;
    withAgentTransaction((tx) => tx.update(AgentToolCall).set(end).where(isLeft).run());
  }
}

const LOCAL_CODES = {
  unknown: 'LOCAL_AGENT_RESULT_UNKNOWN',
  cancelled: 'LOCAL_AGENT_CANCELLED',
  failed: 'LOCAL_AGENT_INTERNAL_ERROR',
};
/** The codes for calls that an earlier version made on this machine as if it were a server. */
const RETIRED_CODES = {
  unknown: 'LOCAL_OPERATION_OUTCOME_UNKNOWN',
  cancelled: 'LOCAL_OPERATION_CANCELED',
  failed: 'LOCAL_REQUEST_INVALID',
};

/** The uppermost folder that a call has made: those above the one that it names may have been missing, too. */
function topFolderOf({ output }: AgentToolCallRow, { path }: Record<string, unknown>): string {
  const result = parseJson(output);
  const data = isPlainRecord(result) && isPlainRecord(result.data) ? result.data : {};
  return String(data.made ?? path);
}

function listCalls(runId: string, which?: SQL): AgentToolCallRow[] {
  return agentDatabase()
    .select(storedTexts(AgentToolCall))
    .from(AgentToolCall)
    .where(and(eq(AgentToolCall.runId, runId), which))
    .orderBy(asc(sql`${AgentToolCall}.rowid`))
    .all()
    .map(readLater(AgentToolCall));
}
