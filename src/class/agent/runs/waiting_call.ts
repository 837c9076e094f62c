/** The call that a run waits with for the person: shown, approved and carried out in the same words. */
import { isDeepStrictEqual } from 'node:util';
import { isPlainRecord } from '../../../rules/records';
import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import type { AgentApprovalDTO } from '../../../types/agent_contract';
import type { AgentModelToolCall } from '../../../types/agent_message';
import type { BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import { parseJson } from '../../parse_json';
import { isLocalTarget } from '../policy/local_target';
import { holdsRedactionMark } from '../policy/redaction';
import { isOfThisMachine, parseOptionalStoredAgentResourceRef } from '../policy/resource_refs';
import { allowedAgentGrantScopes, hashAgentPermissionArguments } from '../policy/tool_permissions';
import { agentStore } from '../records/agent_store';
import type { AgentApprovalRow } from '../records/approval_store';
import { toAgentApprovalDTO } from '../records/page_records';
import type { AgentToolCallRow } from '../records/tool_call_store';
import { assertSameMachine } from '../resources/saved_connections';
import type { AgentToolRegistry } from '../tools/registry';
import { showLocalCall } from './local_approval';
import { agentRuns } from './runs';

interface WaitingCall {
  call: AgentModelToolCall;
  /** What the run may act on, as it was at its start. */
  boundResources: readonly BoundAgentResourceSnapshot[];
}

/** After a restart only what was stored is left, and that lacks the call's secrets. */
export async function readWaitingCall(runId: string): Promise<WaitingCall | undefined> {
  const exact = agentRuns().checkpoints.get(runId);
  const stored = exact ?? parseJson(await agentStore().readCheckpoint(runId));
  const { pendingToolCall: call, boundResources = [] } = (stored ?? {}) as Partial<AgentCheckpoint>;
  return call && (exact || isWhole(call)) ? { call, boundResources } : undefined;
}

/** Throws when the call would reach another machine than the one that the person was asked about. */
export function assertSameMachines(
  args: Record<string, unknown>,
  boundResources: readonly BoundAgentResourceSnapshot[],
): void {
  const named = Object.values(args);
  for (const resource of boundResources)
    if (named.some((value) => isDeepStrictEqual(value, resource.ref))) assertSameMachine(resource);
}

/** The hash doesn't tell: of a search in a file it covers only the path. */
const isWhole = (stored: Pick<AgentModelToolCall, 'arguments'>) => !holdsRedactionMark(stored.arguments);

/** What the person is asked about, complete; undefined where part of it is lost. */
export function exactArguments(
  row: AgentToolCallRow | AgentApprovalRow,
  call: Pick<AgentModelToolCall, 'arguments'>,
): Record<string, unknown> | undefined {
  const args = parseJson(call.arguments || '{}');
  if (!isPlainRecord(args)) return undefined;
  const targetRef = parseOptionalStoredAgentResourceRef(row.targetRef);
  const targeted = targetRef ? { ...args, targetRef } : args;
  return hashAgentPermissionArguments(row.toolName, targeted) === row.argumentHash ? targeted : undefined;
}

/** With an empty list of scopes where nothing but a no is possible. */
export function toShownApproval(row: AgentApprovalRow, tools: AgentToolRegistry): AgentApprovalDTO {
  const tool = tools.get(row.toolName);
  const target = parseOptionalStoredAgentResourceRef(row.targetRef, row.terminalId);
  if (target && isLocalTarget(target))
    return { ...toAgentApprovalDTO(row), ...showLocalCall(row, target, tool) };
  const args = row.status === 'pending' ? askedArguments(row) : parseJson(row.arguments);
  if (!isPlainRecord(args) || tool?.localExecutionClass || (target && isOfThisMachine(target)))
    return toAgentApprovalDTO(row, []);
  const scopes = allowedAgentGrantScopes(row.toolName, args, tool?.approvalScopes);
  return { ...toAgentApprovalDTO(row, scopes), arguments: args };
}

function askedArguments(row: AgentApprovalRow): Record<string, unknown> | undefined {
  const waiting = agentRuns().checkpoints.get(row.runId)?.pendingToolCall;
  if (waiting?.id === row.toolCallId) return exactArguments(row, waiting);
  return isWhole(row) ? exactArguments(row, row) : undefined;
}
