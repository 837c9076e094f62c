/** Which calls ask the person, by the permission mode, what a call can do at worst, and what was said in the run so far. */
import { type AgentPolicyDecision, isChanging } from '../../../../rules/agent_permissions';
import type { AgentPermissionMode } from '../../../../rules/permission_modes';
import { isPlainRecord } from '../../../../rules/records';
import { parseJson } from '../../../parse_json';
import { guardCall } from '../../policy/guard';
import { decideByLocalClass } from '../../policy/local_permissions';
import { isWithin, pathKey } from '../../policy/own_folders';
import { mayBeRun } from '../../policy/program_files';
import { wasHeldBack } from '../../policy/programs';
import { isServed } from '../../policy/published_files';
import { agentResourceRefKey, parseOptionalStoredAgentResourceRef } from '../../policy/resource_refs';
import {
  agentToolRequiresExactArguments,
  isFileContentReadTool,
  isRootChange,
  ROOT_CHANGES,
} from '../../policy/tool_permissions';
import { AgentApprovalStore, type AgentPermissionGrantRow } from '../../records/approval_store';
import type { AgentTool, PathUse } from '../../tools/tool';
import type { PreparedCall } from './prepare';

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
  | 'targetKinds'
>;

export interface AgentPolicy {
  evaluate(call: DecidedCall): AgentPolicyDecision;
}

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
    const { runId, tool, targetRef, arguments: args } = call;
    const isDraft = tool.risk === 'write' && this.approvals.isDraft(runId, targetRef, args.path);
    const guarded = guardCall({ ...call, isDraft });
    const decision = baselineAgentPolicy(call.tool, call.permissionMode);
    if (guarded === 'deny' || decision === 'deny') return 'deny';
    if (call.permissionMode === 'full_access') return decision;
    if (
      guarded === 'ask' ||
      this.asksForRoot(call) ||
      this.changesHeldBackFile(call) ||
      this.replacesMoved(call)
    )
      return 'ask';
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
      .listWeightyCalls(runId)
      .some((row) => row.approval === 'approved' && row.targetRef === target && isRoot(row.arguments));
  }

  /** Only the first attempt has told what the text does. */
  private changesHeldBackFile({ runId, tool, targetRef, arguments: args }: DecidedCall): boolean {
    const path = changedPath(args);
    if (tool.risk !== 'write' || !path || !targetRef) return false;
    const target = JSON.stringify(targetRef);
    const isOfFile = (stored: string) => changedPath(parseJson(stored)) === path;
    return this.approvals
      .listWeightyCalls(runId)
      .some((row) => wasHeldBack(row.error) && row.targetRef === target && isOfFile(row.arguments));
  }

  /**
   * Whoever moves a program away and puts another one there has changed it, and whoever runs it knows nothing of that. In web
   * sites each page that is run is asked about by itself.
   */
  private replacesMoved({ runId, tool, arguments: args }: DecidedCall): boolean {
    if (tool.localExecutionClass) return false;
    const made = Object.entries(tool.paths)
      .filter(([, use]) => MAKING.includes(use))
      .map(([name]) => String(args[name]))
      .filter((path) => mayBeRun(path) && !isServed(path));
    if (made.length === 0) return false;
    const moved = this.approvals.listMovedPaths(runId, 'file_rename');
    return moved.some((old) => made.some((path) => isWithin(pathKey(path), pathKey(old))));
  }

  /** Whoever has said no would hear of the same thing by another tool only once it is done. */
  private isDoubted({ runId, tool }: DecidedCall): boolean {
    const { risk, localExecutionClass } = tool;
    const mayChange = localExecutionClass ? localExecutionClass !== 'read' : isChanging(risk);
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

/** An empty folder harms nobody, and what comes into it is looked at by itself. */
const MAKING: readonly PathUse[] = ['write', 'replace'];

const changedPath = (args: unknown) =>
  isPlainRecord(args) ? (args.path ?? args.destinationPath ?? args.newPath) : undefined;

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
