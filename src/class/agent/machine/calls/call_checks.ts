import type { LocalExecutionSnapshot } from '../../../../types/local_agent_session';
import { LocalAgentContextError, localAgentContextErrorCode } from '../../policy/local_errors';
import { agentResourceRefKey, parseAgentResourceRef } from '../../policy/resource_refs';

/**
 * Turns any error of a check into a `LocalAgentContextError`: code that runs programs tells expected failures
 * from unforeseen ones by that class.
 */
export function withCode(check: () => void): void {
  try {
    check();
  } catch (error) {
    throw new LocalAgentContextError(localAgentContextErrorCode(error));
  }
}

/** A call may name the environment of its session, and no other. */
export function requireOwnTarget(ref: unknown, { target }: Pick<LocalExecutionSnapshot, 'target'>): void {
  if (ref !== undefined && keyOf(ref) !== agentResourceRefKey(target))
    throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
}

function keyOf(ref: unknown): string {
  try {
    return agentResourceRefKey(parseAgentResourceRef(ref));
  } catch {
    throw new LocalAgentContextError('LOCAL_AGENT_INVALID_INPUT');
  }
}
