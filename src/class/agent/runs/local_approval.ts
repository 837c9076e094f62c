/**
 * A call on this machine that waits for the person: what they are shown of it, and what their yes stands for.
 * The whole call is only in memory; what is stored of it is a summary.
 */
import { isPlainRecord } from '../../../rules/records';
import type { AgentApprovalDTO } from '../../../types/agent_contract';
import type { AgentFindings } from '../../../types/agent_findings';
import type { AgentLocalResourceRef } from '../../../types/agent_resource';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { callerSignal } from '../../page_document/caller';
import { parseJson } from '../../parse_json';
import { localAgentOwner } from '../machine/sessions/owner';
import { type FrozenCall, freezeCall } from '../policy/frozen_call';
import { grantScopesOf } from '../policy/guard';
import { contextError, LocalAgentContextError, localAgentContextErrorCode } from '../policy/local_errors';
import { hashLocalCall } from '../policy/local_hash';
import type { AgentApprovalRow } from '../records/approval_store';
import { AgentFileChangeStore } from '../records/file_changes';
import type { AgentToolCallRow } from '../records/tool_call_store';
import type { AgentTool } from '../tools/tool';
import { localExecutionPort } from './local_port';
import { agentRuns } from './runs';
import { machineOfRuns } from './targets';

/**
 * Prepares once more what the person has said yes to. If a file has changed meanwhile, the yes still counts:
 * the call then fails, and the model looks anew, which a no would keep it from.
 */
export async function prepareAskedCall(
  context: LocalIpcContext,
  row: AgentToolCallRow,
  target: AgentLocalResourceRef,
  tool: AgentTool,
): Promise<FrozenCall> {
  const { runId, callId } = row;
  const { args } = waitingCall(runId, callId);
  if (!args) throw contextError('LOCAL_AGENT_CONTEXT_EXPIRED');
  const signal = callerSignal(context);
  const asked = { runId, callId, target, tool, signal, arguments: args };
  try {
    return await localExecutionPort(context, runId).prepareCall(asked);
  } catch (error) {
    if (localAgentContextErrorCode(error) !== 'LOCAL_AGENT_FILE_CONFLICT') throw error;
    const look = () => {
      if (!isAsAsked(row, target, tool, args)) throw error;
    };
    return freezeCall(args, () => row.argumentHash, look);
  }
}

/** The call that waits, with the arguments as they were resolved when the run came to it. */
function waitingCall(
  runId: string,
  callId: string,
): { args?: Record<string, unknown>; found?: AgentFindings | undefined } {
  const call = agentRuns().checkpoints.get(runId)?.pendingToolCall;
  if (call?.id !== callId) return {};
  const args = parseJson(call.arguments);
  return isPlainRecord(args) ? { args, found: call.found } : {};
}

type ShownCall = Pick<AgentApprovalDTO, 'allowedGrantScopes' | 'localPreview'>;

/**
 * What the card shows of a call on this machine. If the call, its session or the permission has changed,
 * nothing but a no is possible.
 */
export function showLocalCall(
  row: AgentApprovalRow,
  target: AgentLocalResourceRef,
  tool: AgentTool | undefined,
): ShownCall {
  const { args, found } = row.status === 'pending' ? waitingCall(row.runId, row.toolCallId) : {};
  try {
    if (args && tool && isAsAsked(row, target, tool, args)) {
      const localPreview = previewOf(row, target, args);
      const exposedTo = agentRuns().checkpoints.get(row.runId)?.exposedTo;
      const scopes = [...(grantScopesOf(tool, args, { exposedTo, mode: 'confirm' }) ?? [])];
      const files = found?.files;
      if (localPreview)
        return { allowedGrantScopes: scopes, localPreview: { ...localPreview, ...(files && { files }) } };
    }
  } catch (error) {
    if (!(error instanceof LocalAgentContextError)) throw error;
  }
  return { allowedGrantScopes: [] };
}

function isAsAsked(
  {
    runId,
    argumentHash,
    toolName,
    toolVersion,
  }: Pick<AgentApprovalRow, 'runId' | 'argumentHash' | 'toolName' | 'toolVersion'>,
  target: AgentLocalResourceRef,
  tool: AgentTool,
  args: Record<string, unknown>,
): boolean {
  const owner = agentRuns().ownerOf(runId);
  if (!owner || !tool.localExecutionClass || tool.version !== toolVersion) return false;
  const { snapshot } = machineOfRuns().contexts.assertSession(localAgentOwner(owner), runId, target);
  const called = { toolName, toolVersion, executionClass: tool.localExecutionClass };
  return hashLocalCall(runId, snapshot, called, args) === argumentHash;
}

const SHOWN = ['path', 'cwd', 'command', 'content', 'missingCapability'] as const;
const CAN_ROLL_BACK: readonly string[] = ['applied', 'rollback_failed'];

function previewOf(
  { toolName }: AgentApprovalRow,
  target: AgentLocalResourceRef,
  args: Record<string, unknown>,
): Record<string, unknown> | undefined {
  // Nothing is masked here: what looks like a secret can be a part of the command.
  const preview = Object.fromEntries(
    SHOWN.filter((name) => typeof args[name] === 'string').map((name) => [name, args[name]]),
  );
  if (toolName !== 'local_file_rollback') return preview;
  // The record of the change says what is put back, whatever the model says.
  const change = new AgentFileChangeStore().getNativeChange(String(args.changeId), target);
  if (!change || !CAN_ROLL_BACK.includes(change.status)) return undefined;
  const { path, originalSha256, appliedSha256 } = change;
  return { ...preview, path, originalSha256, appliedSha256 };
}
