import { say } from '../../../common/say';
import type { AgentPlatformCapability } from '../../../rules/agent_capabilities';
import { AGENT_LIMITS } from '../../../rules/agent_contract';
import { isPlainRecord } from '../../../rules/records';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { trimmedText } from '../../trimmed_text';
import { LocalAgentContextError } from '../policy/local_errors';
import { isLocalTarget } from '../policy/local_target';
import { parseAgentPlatformCapabilities } from '../policy/platform_capabilities';
import { agentResourceRefKey, parseAgentResourceRefs } from '../policy/resource_refs';
import { AgentRefusal } from '../refusal';
import { assertNoneRetired } from './targets';

/** A task for the agent, with what it may act on. */
export interface TaskRequest {
  task: string;
  /** The conversation to go on with; empty begins a new one. */
  conversationId: string;
  /** The run whose place the new one takes in its conversation. */
  retryOfRunId: string;
  requestedRefs: AgentResourceRef[];
  platformCapabilities: AgentPlatformCapability[];
  profileId: string;
  modelId: string;
  enableReview: boolean;
  /** Only a task on this machine has these two, which aren't looked at yet. */
  requestId: unknown;
  localContexts: unknown;
}

/** The members that a request can have. A task on this machine is refused if it has any other. */
const FIELDS = [
  'message',
  'conversationId',
  'retryOfRunId',
  'requestedRefs',
  'terminalId',
  'platformCapabilities',
  'profileId',
  'modelId',
  'maxIterations',
  'enableReview',
  'requestId',
  'localContexts',
];

export function parseTaskRequest(request: unknown): TaskRequest {
  if (!isPlainRecord(request)) throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 参数不合法');
  const task = trimmedText(request.message);
  if (!task) throw new AgentRefusal('AGENT_INVALID_INPUT', say('AGENT_TASK_EMPTY'));
  if (task.length > AGENT_LIMITS.taskChars)
    throw new AgentRefusal('AGENT_INVALID_INPUT', say('AGENT_TASK_TOO_LONG'));
  return {
    task,
    conversationId: trimmedText(request.conversationId),
    retryOfRunId: trimmedText(request.retryOfRunId),
    requestedRefs: parseTargets(request),
    platformCapabilities: parseAgentPlatformCapabilities(request.platformCapabilities),
    profileId: trimmedText(request.profileId),
    modelId: trimmedText(request.modelId),
    enableReview: request.enableReview === true,
    requestId: request.requestId,
    localContexts: request.localContexts,
  };
}

/** `terminalId` is the older way to name a single saved host. */
function parseTargets(request: Record<string, unknown>): AgentResourceRef[] {
  const { requestedRefs, terminalId, localContexts } = request;
  const hostId = trimmedText(terminalId);
  const host: AgentResourceRef[] = hostId ? [{ kind: 'terminal', connectionId: hostId }] : [];
  const refs = requestedRefs === undefined ? host : parseAgentResourceRefs(requestedRefs);
  const keys = refs.map(agentResourceRefKey);
  if (!host.every((ref) => keys.includes(agentResourceRefKey(ref))))
    throw new AgentRefusal('AGENT_INVALID_INPUT', 'terminalId 与 requestedRefs 冲突');
  assertNoneRetired(refs);
  if (refs.some(isLocalTarget)) {
    if (Object.keys(request).some((name) => !FIELDS.includes(name)))
      throw new LocalAgentContextError('LOCAL_AGENT_INVALID_INPUT');
  } else if (Array.isArray(localContexts) && localContexts.length > 0)
    throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
  return refs;
}
