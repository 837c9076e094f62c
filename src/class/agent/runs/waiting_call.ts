/** The call that a run waits with for the person: shown, approved and carried out in the same words. */

import { say } from '../../../common/say';
import { isPlainRecord } from '../../../rules/records';
import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import type { AgentApprovalDTO } from '../../../types/agent_contract';
import type { AgentModelToolCall, AskedToolCall } from '../../../types/agent_message';
import type { AgentResourceRef, BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { parseJson } from '../../parse_json';
import { readPlace } from '../../place';
import { baselineAgentPolicy, markOn } from '../loop/calls/policy_engine';
import { wholeArguments } from '../loop/calls/prepare';
import { homeHere, tellArea } from '../policy/changed_areas';
import type { FrozenCall } from '../policy/frozen_call';
import { grantScopesOf } from '../policy/guard';
import { isLocalTarget } from '../policy/local_target';
import { modeInForce } from '../policy/mode_in_force';
import { holdsRedactionMark } from '../policy/redaction';
import { isOfThisMachine, parseOptionalStoredAgentResourceRef } from '../policy/resource_refs';
import { assertAgentGrantScope, hashAgentPermissionArguments } from '../policy/tool_permissions';
import { agentStore } from '../records/agent_store';
import type { AgentApprovalRow } from '../records/approval_store';
import { toAgentApprovalDTO } from '../records/page_records';
import type { AgentToolCallRow } from '../records/tool_call_store';
import { AgentRefusal } from '../refusal';
import { freezeServerCall, machineOf } from '../resources/saved_connections';
import { createBuiltinAgentTools } from '../tools/catalogue';
import type { AgentToolRegistry } from '../tools/registry';
import { prepareAskedCall, showLocalCall } from './local_approval';
import { agentRuns } from './runs';

interface WaitingCall {
  call: AskedToolCall;
  /** The resources of the run, as they were at its start. */
  boundResources: readonly BoundAgentResourceSnapshot[];
}

/** After a restart only what was stored is left, and that lacks the call's secrets. */
async function readWaitingCall(runId: string): Promise<WaitingCall | undefined> {
  const exact = agentRuns().checkpoints.get(runId);
  const stored = exact ?? parseJson(await agentStore().readCheckpoint(runId));
  const { pendingToolCall: call, boundResources = [] } = (stored ?? {}) as Partial<AgentCheckpoint>;
  return call && (exact || isWhole(call)) ? { call, boundResources } : undefined;
}

interface AgreedCall {
  call: FrozenCall;
  /** The marks of the areas in which the yes allows all changes. */
  areas?: string[];
}

/**
 * Freezes the call that waits, as the person's yes is to exactly that. Throws if exactly what they were asked
 * about can't be done any more.
 */
export async function freezeAskedCall(
  context: LocalIpcContext,
  runId: string,
  callId: string,
  scope: unknown,
): Promise<AgreedCall> {
  const row = agentStore().getToolCall(runId, callId);
  if (!row) throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_CALL_GONE'));
  const tool = createBuiltinAgentTools().get(row.toolName);
  if (tool?.version !== row.toolVersion)
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_TOOL_CHANGED'));
  const mode = modeInForce(agentStore().requireRun(runId).permissionMode);
  if (baselineAgentPolicy(tool, mode) === 'deny')
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_MODE_FORBIDS'));
  const target = parseOptionalStoredAgentResourceRef(row.targetRef);
  const call =
    target && isLocalTarget(target)
      ? await prepareAskedCall(context, row, target, tool)
      : await freezeAsAsked(row);
  const areas = scope === 'tool_run' ? areasToOpen(row) : [];
  if (areas.length > 0) return { call, areas: areas.map((area) => markOn(target, area)) };
  const { risk, approvalScopes, localExecutionClass } = tool;
  assertAgentGrantScope(risk, scope, row.toolName, call.arguments, localExecutionClass, approvalScopes);
  const allowed = grantScopesOf(tool, call.arguments, circumstancesOf(runId));
  if (allowed && !allowed.some((one) => one === scope))
    throw new AgentRefusal('AGENT_INVALID_INPUT', say('AGENT_SCOPE_REFUSED'));
  return { call };
}

/** After a restart, and once the mode is stricter, a yes is only to the call itself. */
function areasToOpen({ runId, callId }: Pick<AgentToolCallRow, 'runId' | 'callId'>): string[] {
  const waiting = agentRuns().checkpoints.get(runId)?.pendingToolCall;
  return waiting?.id === callId && circumstancesOf(runId).mode === 'auto' ? (waiting.areas ?? []) : [];
}

async function freezeAsAsked(row: AgentToolCallRow): Promise<FrozenCall> {
  const asked = await readWaitingCall(row.runId);
  const args = asked?.call.id === row.callId && exactArguments(row, asked.call);
  if (!args) throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_SECRET_LOST'));
  return freezeServerCall(row.toolName, args, asked.boundResources);
}

const circumstancesOf = (runId: string) => ({
  exposedTo: agentRuns().checkpoints.get(runId)?.exposedTo,
  mode: modeInForce(agentStore().getRun(runId)?.permissionMode),
});

/**
 * Whether a stored call still has all its arguments. The hash doesn't tell that, since for a search in a file
 * it covers only the path.
 */
const isWhole = (stored: Pick<AgentModelToolCall, 'arguments'>) => !holdsRedactionMark(stored.arguments);

/** What the person is asked about, complete; undefined where part of it is lost. */
function exactArguments(
  row: AgentToolCallRow | AgentApprovalRow,
  call: Pick<AskedToolCall, 'arguments' | 'found'>,
): Record<string, unknown> | undefined {
  const args = parseJson(call.arguments || '{}');
  if (!isPlainRecord(args)) return undefined;
  const targetRef = parseOptionalStoredAgentResourceRef(row.targetRef);
  const whole = wholeArguments(args, targetRef, call);
  return hashAgentPermissionArguments(row.toolName, whole) === row.argumentHash ? whole : undefined;
}

/** A question as the page shows it. The list of scopes is empty if nothing but a no is possible. */
export function toShownApproval(row: AgentApprovalRow, tools: AgentToolRegistry): AgentApprovalDTO {
  const shown = showCall(row, tools);
  const areas = row.status === 'pending' ? areasToOpen({ ...row, callId: row.toolCallId }) : [];
  const isOffered = areas.length > 0 && shown.allowedGrantScopes?.length !== 0;
  if (!isOffered) return shown;
  const told = areas.map((area) => tellArea(area, homeOf(shown.targetRef)));
  return { ...shown, allowedGrantScopes: ['tool_run', 'once'], areas: told };
}

/** The home folder where a call works, if that can be told without looking. */
function homeOf(target: AgentResourceRef | null): string | undefined {
  if (target?.kind === 'local') return homeHere();
  const machine = target?.kind === 'terminal' ? machineOf('terminal', target.connectionId) : undefined;
  if (!machine) return undefined;
  const { user } = readPlace(machine);
  return user === 'root' ? '/root' : `/home/${user}`;
}

function showCall(row: AgentApprovalRow, tools: AgentToolRegistry): AgentApprovalDTO {
  const tool = tools.get(row.toolName);
  const target = parseOptionalStoredAgentResourceRef(row.targetRef, row.terminalId);
  if (target && isLocalTarget(target))
    return { ...toAgentApprovalDTO(row), ...showLocalCall(row, target, tool) };
  const args = row.status === 'pending' ? askedArguments(row) : parseJson(row.arguments);
  if (!isPlainRecord(args) || tool?.localExecutionClass || (target && isOfThisMachine(target)))
    return toAgentApprovalDTO(row, []);
  const scopes = tool && grantScopesOf(tool, args, circumstancesOf(row.runId));
  return { ...toAgentApprovalDTO(row, scopes), arguments: args };
}

function askedArguments(row: AgentApprovalRow): Record<string, unknown> | undefined {
  const waiting = agentRuns().checkpoints.get(row.runId)?.pendingToolCall;
  if (waiting?.id === row.toolCallId) return exactArguments(row, waiting);
  return isWhole(row) ? exactArguments(row, row) : undefined;
}
