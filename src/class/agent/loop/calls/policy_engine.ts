/** Whether a call runs at once, is put before the person, or is refused. */
import type { AgentPolicyDecision } from '../../../../rules/agent_permissions';
import type { AgentPermissionMode } from '../../../../rules/permission_modes';
import { evaluateLocalAgentPermission, matchLocalAgentPermissionGrant } from '../../policy/local_binding';
import { hashLocalAgentPermissionArguments } from '../../policy/local_hash';
import { allowedLocalAgentGrantScopes, decideByLocalClass } from '../../policy/local_permissions';
import {
  agentResourceRefKey,
  isRetiredConnection,
  parseOptionalStoredAgentResourceRef,
} from '../../policy/resource_refs';
import { isSensitiveFilePath } from '../../policy/sensitive_paths';
import {
  agentToolRequiresExactArguments,
  hashAgentPermissionArguments,
  isFileContentReadTool,
  normalizeAgentPermissionMode,
} from '../../policy/tool_permissions';
import { AgentApprovalStore, type AgentPermissionGrantRow } from '../../records/approval_store';
import type { AgentTool } from '../../tools/tool';
import type { AgentPolicy, AgentPolicyContext } from './policy_context';

type PolicyTool = Pick<
  AgentTool,
  'definition' | 'version' | 'risk' | 'approvalScopes' | 'localExecutionClass'
>;

/** By the permission mode and what the tool can do at worst. */
export function baselineAgentPolicy(
  { risk, approvalScopes, localExecutionClass }: PolicyTool,
  mode: AgentPermissionMode = 'confirm',
): AgentPolicyDecision {
  if (localExecutionClass) return decideByLocalClass(localExecutionClass, mode, approvalScopes);
  if (mode === 'full_access' || risk === 'read') return 'allow';
  if (mode === 'read_only') return 'deny';
  // Refused at once where nobody could approve it.
  if (risk === 'destructive') return approvalScopes?.includes('once') ? 'ask' : 'deny';
  return mode === 'auto' ? 'allow' : 'ask';
}

/** Without regard to what was approved before. */
export function evaluateAgentBaseline(tool: PolicyTool, context: AgentPolicyContext): AgentPolicyDecision {
  if (isRetired(context)) return 'deny';
  if (!isLocalCall(tool, context))
    return baselineAgentPolicy(tool, normalizeAgentPermissionMode(context.permissionMode));
  const { localPermission } = context;
  return localPermission && matchesLocalPolicyContext(tool, context)
    ? evaluateLocalAgentPermission(localPermission.call, localPermission.authority)
    : 'deny';
}

/** Whether the call that was prepared for this machine is the one that is asked about: what was checked is what runs. */
export function matchesLocalPolicyContext(tool: PolicyTool, context: AgentPolicyContext): boolean {
  const { targetRef, localPermission } = context;
  const { localExecutionClass, approvalScopes } = tool;
  if (!localPermission || !localExecutionClass || targetRef?.kind !== 'local' || context.terminalId)
    return false;
  const { call } = localPermission;
  const scopes = allowedLocalAgentGrantScopes(localExecutionClass, approvalScopes);
  const preparedScopes = allowedLocalAgentGrantScopes(call.tool.executionClass, call.tool.approvalScopes);
  return (
    agentResourceRefKey(targetRef) === agentResourceRefKey(call.target) &&
    call.runId === context.runId &&
    call.permissionMode === context.permissionMode &&
    call.tool.name === tool.definition.name &&
    call.tool.version === tool.version &&
    call.tool.executionClass === localExecutionClass &&
    preparedScopes.join() === scopes.join() &&
    hashLocalAgentPermissionArguments(context.arguments, call.pathStyle) ===
      hashLocalAgentPermissionArguments(call.normalizedArguments, call.pathStyle)
  );
}

/** Whether an earlier approval covers the call. */
export function matchAgentPermissionGrant(
  grant: AgentPermissionGrantRow,
  tool: PolicyTool,
  context: AgentPolicyContext,
  now = Date.now(),
): 'allow' | 'no_match' | 'expired' {
  if (isRetired(context)) return 'no_match';
  const isOfTheCall = grant.runId === context.runId && grant.risk === tool.risk;
  if (isLocalCall(tool, context)) {
    const { localPermission } = context;
    const isCovered =
      localPermission &&
      matchesLocalPolicyContext(tool, context) &&
      isOfTheCall &&
      coversTool(grant, tool, context) &&
      matchLocalAgentPermissionGrant(grant, localPermission.call, localPermission.authority, now);
    return isCovered ? 'allow' : 'no_match';
  }
  if (grant.status !== 'active') return 'no_match';
  if (grant.expiresAt && Date.parse(grant.expiresAt) <= now) return 'expired';
  const isCovered =
    !(grant.expiresAt && Number.isNaN(Date.parse(grant.expiresAt))) &&
    isOfTheCall &&
    coversTarget(grant, context) &&
    coversTool(grant, tool, context) &&
    coversArguments(grant, tool, context);
  return isCovered ? 'allow' : 'no_match';
}

function coversTarget(
  grant: AgentPermissionGrantRow,
  { targetRef, terminalId }: AgentPolicyContext,
): boolean {
  const granted = parseOptionalStoredAgentResourceRef(grant.targetRef);
  if (granted)
    return targetRef !== undefined && agentResourceRefKey(granted) === agentResourceRefKey(targetRef);
  // Earlier grants have only the id of a saved host.
  if (targetRef) return targetRef.kind === 'terminal' && targetRef.connectionId === grant.terminalId;
  // A call without a target is the same wherever the run works.
  return !terminalId || terminalId === grant.terminalId;
}

/** An approval of one tool that reads a file on a server holds for the others, too. */
function coversTool(
  { toolName, toolVersion }: AgentPermissionGrantRow,
  { definition, version }: PolicyTool,
  { targetRef }: AgentPolicyContext,
): boolean {
  const areReaders = isFileContentReadTool(toolName) && isFileContentReadTool(definition.name);
  const isNamed = toolName === definition.name || (areReaders && targetRef?.kind !== 'local');
  return isNamed && toolVersion === version;
}

function coversArguments(
  { scope, argumentHash }: AgentPermissionGrantRow,
  { definition: { name }, risk }: PolicyTool,
  { arguments: args }: AgentPolicyContext,
): boolean {
  if (isFileContentReadTool(name) && isSensitiveFilePath(args.path)) return false;
  if (scope === 'call_signature') return argumentHash === hashAgentPermissionArguments(name, args);
  return scope === 'tool_run' && argumentHash === '' && !agentToolRequiresExactArguments(name, risk);
}

function isLocalCall({ localExecutionClass }: PolicyTool, context: AgentPolicyContext): boolean {
  return Boolean(localExecutionClass || context.localPermission || context.targetRef?.kind === 'local');
}

function isRetired({ targetRef, terminalId }: AgentPolicyContext): boolean {
  const connectionId = targetRef && targetRef.kind !== 'local' ? targetRef.connectionId : '';
  return isRetiredConnection(connectionId) || isRetiredConnection(terminalId);
}

/** Fails when the facts of a call on this machine no longer hold. */
export class AgentPolicyEngine implements AgentPolicy {
  evaluate(tool: PolicyTool, context: AgentPolicyContext): AgentPolicyDecision {
    return evaluateAgentBaseline(tool, context);
  }
}

/** Lets run what the person has allowed for the rest of the run. It never waits, so that nothing can change meanwhile. */
export class DatabaseAgentPolicyEngine extends AgentPolicyEngine {
  constructor(private readonly approvals = new AgentApprovalStore()) {
    super();
  }

  override evaluate(tool: PolicyTool, context: AgentPolicyContext): AgentPolicyDecision {
    const decision = super.evaluate(tool, context);
    return decision === 'ask' && this.isGranted(tool, context) ? 'allow' : decision;
  }

  private isGranted(tool: PolicyTool, context: AgentPolicyContext): boolean {
    const now = Date.now();
    return this.approvals
      .listPermissionGrants(context.runId)
      .filter((grant) => grant.status === 'active' && coversTool(grant, tool, context))
      .some((grant) => {
        const match = matchAgentPermissionGrant(grant, tool, context, now);
        if (match === 'expired') this.approvals.expirePermissionGrant(grant.id);
        return match === 'allow';
      });
  }
}
