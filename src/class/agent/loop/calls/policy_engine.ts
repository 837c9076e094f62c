/**
 * Decides which calls the person is asked about, by the permission mode, by what a call can do at worst, and
 * by what the person has said in the run so far.
 */
import {
  type AgentPolicyDecision,
  isChanging,
  isFileContentReadTool,
} from '../../../../rules/agent_permissions';
import type { AgentPermissionMode } from '../../../../rules/permission_modes';
import { isPlainRecord } from '../../../../rules/records';
import type { AgentResourceRef } from '../../../../types/agent_resource';
import { parseJson } from '../../../parse_json';
import { areasChangedBy, markOfArea } from '../../policy/changed_areas';
import { guardCall } from '../../policy/guard';
import { decideByLocalClass } from '../../policy/local_permissions';
import { wasHeldBack } from '../../policy/programs';
import { isServed, isSite } from '../../policy/published_files';
import { agentResourceRefKey, parseOptionalStoredAgentResourceRef } from '../../policy/resource_refs';
import { agentToolRequiresExactArguments, ROOT_READS, rootScopeOf } from '../../policy/tool_permissions';
import { AgentApprovalStore, type AgentPermissionGrantRow } from '../../records/approval_store';
import { AgentFileChangeStore } from '../../records/file_changes';
import { machineOf } from '../../resources/saved_connections';
import type { AgentTool } from '../../tools/tool';
import type { PreparedCall } from './prepared_call';

/** The parts of a call on which a decision rests. */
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
  /**
   * The areas in which a yes to the call can allow all changes. None if the person is asked about it for another
   * reason, too.
   */
  areasToOpen(call: DecidedCall): string[];
}

/** Decides only by the permission mode and by what the tool can do at worst. */
export function baselineAgentPolicy(
  { risk, approvalScopes, localExecutionClass }: DecidedTool,
  mode: AgentPermissionMode,
): AgentPolicyDecision {
  if (localExecutionClass) return decideByLocalClass(localExecutionClass, mode, approvalScopes);
  if (mode === 'full_access' || risk === 'read') return 'allow';
  if (mode === 'read_only') return 'deny';
  // If nobody could approve the call, it is refused at once.
  if (risk === 'destructive') return approvalScopes?.includes('once') ? 'ask' : 'deny';
  return mode === 'auto' ? 'allow' : 'ask';
}

/**
 * Decides by the baseline and by what the person has said in the run so far. A decision never waits for
 * anything, so that nothing can change meanwhile.
 */
export class DatabaseAgentPolicyEngine implements AgentPolicy {
  constructor(
    private readonly approvals = new AgentApprovalStore(),
    private readonly changes = new AgentFileChangeStore(),
  ) {}

  evaluate(call: DecidedCall): AgentPolicyDecision {
    const guarded = this.guard(call);
    const decision = baselineAgentPolicy(call.tool, call.permissionMode);
    if (guarded === 'deny' || decision === 'deny') return 'deny';
    if (call.permissionMode === 'full_access') return decision;
    if (guarded === 'ask' || this.asksForRoot(call) || this.changesHeldBackFile(call)) return 'ask';
    const areas = areasAskedAbout(call);
    const closed = areas.filter((area) => area === undefined || !this.isOpen(call, area));
    if (closed.some((area) => area === undefined || !this.isOwnDraft(call, area))) return 'ask';
    const rootScope = rootScopeOf(call.tool.risk, call.arguments);
    const isAgreed = rootScope !== undefined || (areas.length > 0 && closed.length === 0);
    const asks =
      call.hasMadeUpAddress ||
      this.takesBackOthers(call) ||
      (decision === 'ask' && rootScope !== ROOT_READS) ||
      (!isAgreed && this.isDoubted(call));
    return asks && !this.isGranted(call) ? 'ask' : 'allow';
  }

  areasToOpen(call: DecidedCall): string[] {
    const asked = areasAskedAbout(call);
    const areas = asked.flatMap((area) => area ?? []);
    const isWhole = areas.length === asked.length;
    const asksForMore = this.guard(call) || this.changesHeldBackFile(call) || isGrave(call.arguments.found);
    return isWhole && !asksForMore ? areas : [];
  }

  /** A script of this machine that the run has only just made can be changed like any text. */
  private guard(call: DecidedCall): 'deny' | 'ask' | undefined {
    const { runId, targetRef, changesProgram, arguments: args } = call;
    const isOld = changesProgram && !this.approvals.isDraft(runId, targetRef, String(args.path));
    return guardCall({ ...call, changesProgram: isOld });
  }

  /**
   * Whether the call takes back what another conversation has changed. That may be what keeps intruders out, and
   * the names of the copies on the server tell the ids of all changes.
   */
  private takesBackOthers({ runId, arguments: { changeId } }: DecidedCall): boolean {
    return typeof changeId === 'string' && this.changes.isOfOthers(changeId, runId);
  }

  /** Whether the person has allowed all changes in an area, in this task or an earlier one of the conversation. */
  private isOpen(call: DecidedCall, area: string): boolean {
    const mark = markOn(call.targetRef, area);
    const isOfArea = (grant: AgentPermissionGrantRow) =>
      grant.argumentHash === mark && coversTarget(grant, call);
    return this.holds(this.approvals.listGrantsOfConversation(call.runId), isOfArea);
  }

  /**
   * Whether nothing can have started what the run has made there. On a web site any visitor may have, and in
   * `/etc` a program that has only waited for a folder of this name.
   */
  private isOwnDraft({ runId, targetRef }: DecidedCall, area: string): boolean {
    const isLookedFor = isSite(targetRef) || isServed(`${area}/-`) || area.includes('/etc/');
    return !isLookedFor && this.approvals.isDraft(runId, targetRef, area);
  }

  /** Whether the person is asked about a call as root. A yes is to this call, unless they allow all of its kind. */
  private asksForRoot(call: DecidedCall): boolean {
    const { runId, tool, arguments: args } = call;
    if (args.asRoot !== true) return false;
    const scope = rootScopeOf(tool.risk, args);
    const isOfKind = (grant: AgentPermissionGrantRow) =>
      grant.argumentHash === scope && coversTarget(grant, call);
    return !scope || !this.holds(this.approvals.listPermissionGrants(runId), isOfKind);
  }

  /**
   * Whether a change of the same file was held back before. Only that first attempt has told what the text
   * does, so the person is asked about each further one.
   */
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
   * Once the person has refused a call, they are asked about every change: otherwise the model could do the
   * same by another tool, and they would hear of it only afterwards.
   */
  private isDoubted({ runId, tool }: DecidedCall): boolean {
    const { risk, localExecutionClass } = tool;
    const mayChange = localExecutionClass ? localExecutionClass !== 'read' : isChanging(risk);
    return mayChange && this.approvals.hasDenied(runId);
  }

  private isGranted(call: DecidedCall): boolean {
    return this.holds(this.approvals.listPermissionGrants(call.runId), (grant) => coversCall(grant, call));
  }

  private holds(
    grants: readonly AgentPermissionGrantRow[],
    covers: (grant: AgentPermissionGrantRow) => boolean,
  ): boolean {
    return grants
      .filter((grant) => grant.status === 'active' && covers(grant))
      .some(({ id, expiresAt }) => {
        if (expiresAt === '' || Date.parse(expiresAt) > Date.now()) return true;
        this.approvals.expirePermissionGrant(id);
        return false;
      });
  }
}

/** Whether a look ahead of the question has found more to it than that something changes. */
const isGrave = (found: unknown): boolean =>
  isPlainRecord(found) && (found.harm !== undefined || found.homeOf !== undefined);

/** What a call changes as root has a question of its own, and the other modes ask about each change. */
const areasAskedAbout = (call: DecidedCall): (string | undefined)[] =>
  call.permissionMode === 'auto' && call.arguments.asRoot !== true ? areasChangedBy(call) : [];

/** Stands for an area of the machine to which the target leads now. */
export function markOn(targetRef: AgentResourceRef | undefined, area: string): string {
  if (targetRef?.kind !== 'terminal' && targetRef?.kind !== 'ftp') return markOfArea(area);
  return markOfArea(area, machineOf(targetRef.kind, targetRef.connectionId));
}

const changedPath = (args: unknown) =>
  isPlainRecord(args) ? (args.path ?? args.destinationPath ?? args.newPath) : undefined;

/** Whether an earlier approval covers the call, apart from the question whether it has expired. */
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
  // Grants of earlier versions have only the id of a saved host. A call without a target is the same wherever
  // the run works.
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
