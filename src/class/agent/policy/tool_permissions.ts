/** What an approval of a call on a server covers. Tools that act on this machine have `local_permissions.ts`. */

import { say } from '../../../common/say';
import {
  AGENT_GRANT_SCOPES,
  type AgentGrantScope,
  type AgentToolRisk,
  isFileContentReadTool,
  type LocalExecutionClass,
} from '../../../rules/agent_permissions';
import type { AgentPermissionMode } from '../../../rules/permission_modes';
import { isPlainRecord } from '../../../rules/records';
import { AgentRefusal } from '../refusal';
import { hashAgentArguments } from './argument_hash';
import {
  allowedLocalAgentGrantScopes,
  assertLocalAgentGrantScope,
  isPermissionMode,
} from './local_permissions';
import { isOfThisMachine } from './resource_refs';
import { isSensitiveFilePath } from './sensitive_paths';

/**
 * Reads the mode from a setting or a stored run. A value that is no mode counts as the one that asks first.
 */
export function normalizeAgentPermissionMode(value: unknown): AgentPermissionMode {
  return isPermissionMode(value) ? value : 'confirm';
}

/**
 * The part of a call's arguments that may not change after an approval. Which part of a file is read may
 * change.
 */
export function permissionBoundArguments(toolName: string, args: unknown): unknown {
  if (!isFileContentReadTool(toolName) || isOfThisMachine(memberOf(args, 'targetRef'))) return args;
  const path = memberOf(args, 'path');
  const asRoot = memberOf(args, 'asRoot') === true && { asRoot: true };
  return path === undefined ? {} : { path, ...asRoot };
}

export function hashAgentPermissionArguments(toolName: string, args: unknown): string {
  return hashAgentArguments(withoutShownTexts(permissionBoundArguments(toolName, args)));
}

/**
 * Leaves out where the shown texts are kept, which differs each time. What stands in them is bound by the
 * digests beside them.
 */
function withoutShownTexts(args: unknown): unknown {
  const found = memberOf(args, 'found');
  if (!isPlainRecord(args) || !isPlainRecord(found)) return args;
  const { files: _, ...facts } = found;
  return { ...args, found: facts };
}

/** The scopes that the person can choose from; undefined where the tool sets no limit. */
export function allowedAgentGrantScopes(
  toolName: string,
  args: unknown,
  declared?: readonly AgentGrantScope[],
  executionClass?: LocalExecutionClass,
): readonly AgentGrantScope[] | undefined {
  if (executionClass !== undefined) return allowedLocalAgentGrantScopes(executionClass, declared);
  return declared && readsSensitiveFile(toolName, args) ? ['once'] : declared;
}

/** Whether no approval can cover every call of the tool, whatever its arguments. */
export function agentToolRequiresExactArguments(toolName: string, risk: AgentToolRisk): boolean {
  return risk === 'write' || isFileContentReadTool(toolName);
}

/**
 * Stored in place of a digest when the approval covers all changes as root on the server of the call, or all that is
 * read there as root.
 */
export const ROOT_CHANGES = 'root';
export const ROOT_READS = 'root reads';

/**
 * What can be approved together with a call as root: one by one, they would only teach people to say yes. Undefined
 * for a call that is approved by itself, and for one that isn't as root.
 */
export function rootScopeOf(risk: AgentToolRisk, args: unknown): string | undefined {
  if (memberOf(args, 'asRoot') !== true || risk === 'destructive') return undefined;
  return risk === 'write' ? ROOT_CHANGES : ROOT_READS;
}

/** Fails for a scope that the call can't have. For a call on a server the tool's own list is `allowedAgentGrantScopes`. */
export function assertAgentGrantScope(
  risk: AgentToolRisk,
  scope: unknown,
  toolName = '',
  args?: unknown,
  executionClass?: LocalExecutionClass,
  declared?: readonly AgentGrantScope[],
): void {
  if (executionClass !== undefined) {
    assertLocalAgentGrantScope(executionClass, scope, declared);
    return;
  }
  if (!AGENT_GRANT_SCOPES.some((known) => known === scope))
    throw new AgentRefusal('AGENT_INVALID_INPUT', say('AGENT_SCOPE_REFUSED'));
  const isOneTool = scope === 'tool_run' && !rootScopeOf(risk, args);
  if (isOneTool && agentToolRequiresExactArguments(toolName, risk))
    throw new AgentRefusal('AGENT_INVALID_INPUT', say('AGENT_SCOPE_EXACT'));
  if (scope === 'once') return;
  if (risk === 'destructive') throw new AgentRefusal('AGENT_INVALID_INPUT', say('AGENT_SCOPE_ONCE'));
  if (readsSensitiveFile(toolName, args))
    throw new AgentRefusal('AGENT_INVALID_INPUT', say('AGENT_SCOPE_SECRET'));
}

function readsSensitiveFile(toolName: string, args: unknown): boolean {
  return isFileContentReadTool(toolName) && isSensitiveFilePath(memberOf(args, 'path'));
}

/** What a model gives as arguments may be anything. */
function memberOf(value: unknown, name: string): unknown {
  return typeof value === 'object' && value !== null && Object.hasOwn(value, name)
    ? (value as Record<string, unknown>)[name]
    : undefined;
}
