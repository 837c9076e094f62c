/**
 * Decides for each call that a model asks for what becomes of it: refused, put before the person, or carried out.
 */

import { say } from '../../../../common/say';
import { tellFailure } from '../../../../common/tell_failure';
import type { AgentPolicyDecision, AgentToolRisk } from '../../../../rules/agent_permissions';
import type { AgentPermissionMode } from '../../../../rules/permission_modes';
import { isPlainRecord } from '../../../../rules/records';
import type { AgentModelToolCall } from '../../../../types/agent_message';
import { parseJson } from '../../../parse_json';
import { closedPathOf, guardCall } from '../../policy/guard';
import { localAgentArgumentSummary } from '../../policy/local_audit';
import { decideByLocalClass } from '../../policy/local_permissions';
import { wasHeldBack } from '../../policy/programs';
import { agentResourceRefKey, parseOptionalStoredAgentResourceRef } from '../../policy/resource_refs';
import {
  agentToolRequiresExactArguments,
  isFileContentReadTool,
  isRootChange,
  ROOT_CHANGES,
} from '../../policy/tool_permissions';
import { AgentApprovalStore, type AgentPermissionGrantRow } from '../../records/approval_store';
import type { NewAgentToolCall } from '../../records/tool_call_store';
import { AgentRefusal } from '../../refusal';
import type { AgentTool } from '../../tools/tool';
import type { ActiveRun } from '../active_run';
import { type AdmittedCall, assertSameCall, executeBatch } from './carry_out';
import { lookFirst } from './look_first';
import { type PreparedCall, prepareCall, refuseRedactedCommand, UnknownTool } from './prepare';

/** What a decision rests on. */
type DecidedCall = Omit<PreparedCall, 'call' | 'localCall' | 'tool'> & { tool: DecidedTool };
type DecidedTool = Pick<
  AgentTool,
  | 'definition'
  | 'paths'
  | 'pathBehind'
  | 'sendsOut'
  | 'version'
  | 'risk'
  | 'approvalScopes'
  | 'localExecutionClass'
  | 'requiredCapabilities'
>;

export interface AgentPolicy {
  evaluate(call: DecidedCall): AgentPolicyDecision;
}

/**
 * Deals with the calls of one answer in their order. Gives the one that waits for the person, if one does; those after
 * it wait, too.
 */
export async function processToolCalls(
  run: ActiveRun,
  calls: readonly AgentModelToolCall[],
): Promise<AgentModelToolCall | undefined> {
  let done = 0;
  for (let call = calls[0]; call; call = calls[done]) {
    run.throwIfStopped();
    if (done > 0) run.transition('tool_validating');
    const group = await admitTogether(run, parallelGroup(run, calls.slice(done)));
    if (group) {
      await executeBatch(run, group, true);
      done += group.length;
      continue;
    }
    const waiting = await processCall(run, call);
    done += 1;
    if (waiting) return waitForPerson(run, waiting, calls.slice(done));
  }
  return undefined;
}

/** The calls that come first and only read. */
function parallelGroup(run: ActiveRun, calls: readonly AgentModelToolCall[]): readonly AgentModelToolCall[] {
  const end = calls.findIndex(({ name }) => {
    const tool = run.dependencies.tools.get(name);
    return tool?.risk !== 'read' || tool.parallelSafe !== true;
  });
  return end < 0 ? calls : calls.slice(0, end);
}

/** All of them or none: when one is doubtful, each is dealt with by itself, and nothing has been written down yet. */
async function admitTogether(
  run: ActiveRun,
  calls: readonly AgentModelToolCall[],
): Promise<AdmittedCall[] | undefined> {
  if (calls.length < 2) return undefined;
  const group: PreparedCall[] = [];
  for (const call of calls) {
    const prepared = await prepareCall(run, call).catch(() => undefined);
    if (!prepared || prepared.localCall) return undefined;
    if (run.dependencies.policy.evaluate(prepared) !== 'allow') return undefined;
    group.push(prepared);
  }
  return group.map((prepared) => record(run, prepared, 'not_required'));
}

/** Gives the call when it waits for the person. */
async function processCall(run: ActiveRun, call: AgentModelToolCall): Promise<AdmittedCall | undefined> {
  let prepared = await preparedOrRefused(run, call, async () => {
    refuseRedactedCommand(call);
    return prepareCall(run, call);
  });
  if (!prepared) return undefined;
  let decision = run.dependencies.policy.evaluate(prepared);
  if (decision === 'ask') {
    const asked = prepared;
    prepared = await preparedOrRefused(run, call, () => lookFirst(run, asked));
    if (!prepared) return undefined;
    // An earlier yes holds as long as the same is found.
    decision = run.dependencies.policy.evaluate(prepared);
  }
  if (decision === 'deny') {
    record(run, prepared, 'denied');
    const own = closedPathOf(prepared);
    run.refuse(call, own ? say('AGENT_OWN_PATH', { path: own }) : say('AGENT_POLICY_FORBIDS'));
    run.transition('observing');
    return undefined;
  }
  const admitted = record(run, prepared, decision === 'ask' ? 'pending' : 'not_required');
  assertSameCall(admitted);
  if (!['pending', 'waiting_approval'].includes(admitted.row.status))
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CALL_DONE'));
  if (decision === 'ask') return admitted;
  await executeBatch(run, [admitted], false);
  return undefined;
}

/** What the model got wrong it is told, so that it can do better. */
async function preparedOrRefused(
  run: ActiveRun,
  call: AgentModelToolCall,
  prepare: () => Promise<PreparedCall>,
): Promise<PreparedCall | undefined> {
  try {
    return await run.after(prepare());
  } catch (error) {
    run.throwIfStopped();
    const reason = tellFailure(error);
    run.refuse(call, reason);
    if (!(error instanceof UnknownTool))
      run.append('tool_call_rejected', { callId: call.id, toolName: call.name, reason });
    run.transition('observing');
    return undefined;
  }
}

function record(
  run: ActiveRun,
  prepared: PreparedCall,
  approval: NewAgentToolCall['approval'],
): AdmittedCall {
  const { call, tool, targetRef } = prepared;
  const row = run.dependencies.store.createToolCall({
    runId: run.id,
    callId: call.id,
    toolName: call.name,
    toolVersion: tool.version,
    arguments: summaryOf(prepared),
    risk: tool.risk,
    approval,
    targetRef,
    argumentHash: prepared.digest(),
  });
  return { prepared, row };
}

/** The checkpoint keeps the calls exactly: what the person approves is what will be carried out. */
async function waitForPerson(
  run: ActiveRun,
  { prepared }: AdmittedCall,
  remaining: readonly AgentModelToolCall[],
): Promise<AgentModelToolCall> {
  const { call, tool } = prepared;
  run.checkpoint.pendingToolCall = call;
  run.checkpoint.remainingToolCalls = [...remaining];
  await run.saveCheckpoint();
  run.transition('waiting_approval', {
    callId: call.id,
    toolName: call.name,
    toolVersion: tool.version,
    arguments: summaryOf(prepared),
    risk: tool.risk,
  });
  return call;
}

function summaryOf({ call, arguments: args, localCall }: PreparedCall): Record<string, unknown> {
  return localAgentArgumentSummary(call.name, args, localCall !== undefined);
}

const isChange = (risk: AgentToolRisk): boolean => risk === 'write' || risk === 'destructive';

/** By the permission mode and what the tool can do at worst. */
export function baselineAgentPolicy(
  { risk, approvalScopes, localExecutionClass }: DecidedTool,
  mode: AgentPermissionMode,
): AgentPolicyDecision {
  if (localExecutionClass) return decideByLocalClass(localExecutionClass, mode, approvalScopes);
  if (mode === 'full_access' || risk === 'read') return 'allow';
  if (mode === 'read_only') return 'deny';
  // Refused at once where nobody could approve it.
  if (risk === 'destructive') return approvalScopes?.includes('once') ? 'ask' : 'deny';
  return mode === 'auto' ? 'allow' : 'ask';
}

/** Lets run what the person has allowed for the rest of the run. It never waits, so that nothing can change meanwhile. */
export class DatabaseAgentPolicyEngine implements AgentPolicy {
  constructor(private readonly approvals = new AgentApprovalStore()) {}

  evaluate(call: DecidedCall): AgentPolicyDecision {
    const guarded = guardCall(call);
    const decision = baselineAgentPolicy(call.tool, call.permissionMode);
    if (guarded === 'deny' || decision === 'deny') return 'deny';
    if (call.permissionMode === 'full_access') return decision;
    if (guarded === 'ask' || this.asksForRoot(call) || this.changesHeldBackFile(call)) return 'ask';
    const asks = decision === 'ask' || this.isDoubted(call);
    return asks && !this.isGranted(call) ? 'ask' : 'allow';
  }

  /** What only reads is asked about once a server and run, all else each time, unless the person has said otherwise. */
  private asksForRoot(call: DecidedCall): boolean {
    const { runId, tool, targetRef, arguments: args } = call;
    if (args.asRoot !== true) return false;
    if (isRootChange(tool.risk, args))
      return !this.holds(call, (grant) => grant.argumentHash === ROOT_CHANGES && coversTarget(grant, call));
    if (tool.risk === 'destructive') return true;
    const target = targetRef ? JSON.stringify(targetRef) : '';
    const isRoot = (stored: string) => {
      const asked = parseJson(stored);
      return isPlainRecord(asked) && asked.asRoot === true;
    };
    return !this.approvals
      .listToolCalls(runId)
      .some((row) => row.approval === 'approved' && row.targetRef === target && isRoot(row.arguments));
  }

  /** Only the first attempt has told what the text does. */
  private changesHeldBackFile({ runId, tool, targetRef, arguments: args }: DecidedCall): boolean {
    const path = changedPath(args);
    if (tool.risk !== 'write' || !path || !targetRef) return false;
    const target = JSON.stringify(targetRef);
    const isOfFile = (stored: string) => changedPath(parseJson(stored)) === path;
    return this.approvals
      .listToolCalls(runId)
      .some((row) => wasHeldBack(row.error) && row.targetRef === target && isOfFile(row.arguments));
  }

  /** Whoever has said no would hear of the same thing by another tool only once it is done. */
  private isDoubted({ runId, tool }: DecidedCall): boolean {
    const { risk, localExecutionClass } = tool;
    const mayChange = localExecutionClass ? localExecutionClass !== 'read' : isChange(risk);
    return mayChange && this.approvals.hasDenied(runId);
  }

  private isGranted(call: DecidedCall): boolean {
    return this.holds(call, (grant) => coversCall(grant, call));
  }

  private holds({ runId }: DecidedCall, covers: (grant: AgentPermissionGrantRow) => boolean): boolean {
    return this.approvals
      .listPermissionGrants(runId)
      .filter((grant) => grant.status === 'active' && covers(grant))
      .some(({ id, expiresAt }) => {
        if (expiresAt === '' || Date.parse(expiresAt) > Date.now()) return true;
        this.approvals.expirePermissionGrant(id);
        return false;
      });
  }
}

const changedPath = (args: unknown) =>
  isPlainRecord(args) ? (args.path ?? args.destinationPath) : undefined;

/** Whether an earlier approval covers the call, as long as it hasn't ended. */
function coversCall(grant: AgentPermissionGrantRow, call: DecidedCall): boolean {
  return (
    grant.risk === call.tool.risk &&
    coversTool(grant, call) &&
    coversTarget(grant, call) &&
    coversArguments(grant, call)
  );
}

function coversTarget(grant: AgentPermissionGrantRow, { targetRef }: DecidedCall): boolean {
  const granted = parseOptionalStoredAgentResourceRef(grant.targetRef);
  if (granted)
    return targetRef !== undefined && agentResourceRefKey(granted) === agentResourceRefKey(targetRef);
  // Earlier grants have only the id of a saved host. A call without a target is the same wherever the run works.
  return !targetRef || (targetRef.kind === 'terminal' && targetRef.connectionId === grant.terminalId);
}

/** An approval of one tool that reads a file on a server holds for the others, too. */
function coversTool(
  { toolName, toolVersion }: AgentPermissionGrantRow,
  { tool: { definition, version } }: DecidedCall,
): boolean {
  const areReaders = isFileContentReadTool(toolName) && isFileContentReadTool(definition.name);
  return (toolName === definition.name || areReaders) && toolVersion === version;
}

function coversArguments(
  { scope, argumentHash }: AgentPermissionGrantRow,
  { tool: { definition, risk, localExecutionClass }, digest }: DecidedCall,
): boolean {
  const { name } = definition;
  if (scope === 'call_signature') return argumentHash === digest();
  const isAnyCall = scope === 'tool_run' && argumentHash === '' && !localExecutionClass;
  return isAnyCall && !agentToolRequiresExactArguments(name, risk);
}
