/** Checks what the page asks of the sessions on this machine. A request is exactly right, or refused. */

import { asUuid } from '../../../../local/checks';
import { hasExactKeys } from '../../../../rules/records';
import type { AgentLocalResourceRef } from '../../../../types/agent_resource';
import type {
  LocalContextChoice,
  LocalContextRequest,
  LocalDirectoryIntent,
} from '../../../../types/local_agent_session';
import { LocalAgentContextError } from '../../policy/local_errors';
import { asLocalTarget } from '../../policy/local_target';
import { agentResourceRefKey } from '../../policy/resource_refs';

/** Most environments that one run can have. */
const MAX_TARGETS = 16;
/**
 * Inclusive, and counted in UTF-16 units: 1024 passes, 1025 is refused. The context manager keeps
 * this text with each start it remembers.
 */
const MAX_FINGERPRINT_LENGTH = 1024;

export interface LocalStartRequest {
  requestId: string;
  targets: AgentLocalResourceRef[];
  localContexts: LocalContextChoice[];
  /** The same text for the same task, so that a repeated request is recognised. */
  requestFingerprint: string;
}

/**
 * Builds a new object with its keys in a fixed order. `isSame` compares requests as JSON text, so
 * a repeat whose outer keys come in another order still counts as the same.
 */
export function parseContextRequest(value: unknown): LocalContextRequest {
  const fields = hasExactKeys(value, ['requestId', 'target', 'directory']) ? value : refuse();
  return {
    requestId: requireRequestId(fields.requestId),
    target: asLocalTarget(fields.target) ?? refuse(),
    directory: parseDirectory(fields.directory),
  };
}

/**
 * Also checks context ids and terminal session ids, so those fail with the same code.
 */
export const requireRequestId = (value: unknown): string => asUuid(value) ?? refuse();

function parseDirectory(value: unknown): LocalDirectoryIntent {
  if (hasExactKeys(value, ['source']) && value.source === 'default') return { source: 'default' };
  if (hasExactKeys(value, ['source', 'path']) && value.source === 'explicit') {
    // Only the type is checked here; an empty string passes.
    const { path } = value;
    return { source: 'explicit', path: typeof path === 'string' ? path : refuse() };
  }
  // Whatever matched neither form above ends here, so an explicit source without a path is refused
  // too.
  if (!hasExactKeys(value, ['source', 'terminalSessionId']) || value.source !== 'terminal') return refuse();
  return { source: 'terminal', terminalSessionId: requireRequestId(value.terminalSessionId) };
}

/** The result has one prepared context for each target, in the order of the targets. */
export function parseStartRequest(
  value: { [Member in keyof LocalStartRequest]: unknown },
): LocalStartRequest {
  const { requestId, targets, localContexts, requestFingerprint } = value;
  if (!Array.isArray(targets) || targets.length < 1 || targets.length > MAX_TARGETS) refuse();
  if (!Array.isArray(localContexts) || localContexts.length !== targets.length) refuse();
  const isFingerprint = typeof requestFingerprint === 'string' && requestFingerprint !== '';
  if (!isFingerprint || requestFingerprint.length > MAX_FINGERPRINT_LENGTH) refuse();
  // `Array.from` also visits the holes of a sparse array, which `map` would skip unchecked.
  const refs = Array.from(targets, (target) => asLocalTarget(target) ?? refuse());
  // Choices for the same target collapse into one entry, the last.
  const choices = new Map(Array.from(localContexts, parseChoice).map((one) => [keyOf(one), one]));
  const contextIds = new Set([...choices.values()].map(({ contextId }) => contextId));
  // For targets A and B, choices A and A leave one context id, and 1 < 2 refuses. Choices A and C
  // with different ids pass here, but B then finds no entry and ends in `mismatch`.
  if (new Set(refs.map(agentResourceRefKey)).size < refs.length || contextIds.size < refs.length) refuse();
  return {
    requestId: requireRequestId(requestId),
    targets: refs,
    localContexts: refs.map((ref) => choices.get(agentResourceRefKey(ref)) ?? mismatch()),
    requestFingerprint,
  };
}

const keyOf = ({ target }: LocalContextChoice) => agentResourceRefKey(target);

function parseChoice(value: unknown): LocalContextChoice {
  const fields = hasExactKeys(value, ['target', 'contextId']) ? value : refuse();
  return { target: asLocalTarget(fields.target) ?? refuse(), contextId: requireRequestId(fields.contextId) };
}

/**
 * The declared `never` lets TypeScript treat `targets` as an array after its check, and lets the
 * call stand after `??`.
 */
function refuse(): never {
  throw new LocalAgentContextError('LOCAL_AGENT_INVALID_INPUT');
}

function mismatch(): never {
  throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
}
