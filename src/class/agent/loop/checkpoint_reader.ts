/*
 * Settles the state from which a run goes on: the checkpoint in memory if there is one, else the
 * stored one, else a new one made from the request. Targets and capabilities are first parsed from
 * the run's row, and each path is measured against them. A saved checkpoint must pass the shape
 * check and name the same targets before its resources and capabilities are normalized.
 */
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { isPlainRecord } from '../../../rules/records';
import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { parseJson } from '../../parse_json';
import {
  normalizeCheckpointPlatformCapabilities,
  parseStoredAgentPlatformCapabilities,
} from '../policy/platform_capabilities';
import {
  agentResourceRefKey,
  parseAgentResourceRefs,
  parseStoredAgentResourceRefs,
} from '../policy/resource_refs';
import type { AgentEventStore } from '../records/event_store';
import { normalizeBoundAgentResourceSnapshots } from '../resources/bound_resources';
import type { AgentRunRequest } from './run_request';

interface OpenedCheckpoint {
  checkpoint: AgentCheckpoint;
  /** A stored checkpoint lacks secrets, and all that was read and written on this machine. */
  source: 'new' | 'memory' | 'stored';
}

/**
 * Finds the checkpoint from which a run goes on. The row of the run says what it may act on, and a checkpoint
 * that says otherwise is refused.
 */
export async function openCheckpoint(
  { run, messages, boundResources, platformCapabilities, transientCheckpoints }: AgentRunRequest,
  store: AgentEventStore,
): Promise<OpenedCheckpoint> {
  const boundTargets = parseStoredAgentResourceRefs(run.boundTargets, run.terminalId);
  const capabilities = parseStoredAgentPlatformCapabilities(run.platformCapabilities);
  // Joined text is compared, so the order counts too. A request that leaves the capabilities out
  // skips this check.
  if (platformCapabilities && platformCapabilities.join() !== capabilities.join())
    throw new Refusal('requested platform capabilities do not match Agent Run');

  const exact = transientCheckpoints.get(run.id);
  // The store is read only when memory has nothing, since a stored checkpoint holds less.
  const stored = exact ? '' : await store.readCheckpoint(run.id);
  // An empty stored text counts as no checkpoint. A new run then needs at least one message to
  // begin with.
  if (!exact && !stored) {
    const resources = normalizeBoundAgentResourceSnapshots(boundResources, boundTargets);
    if (messages.length === 0) throw damaged();
    const exposedTo = parseJson(run.exposedTo);
    const lists = {
      ...{ boundTargets, boundResources: resources, platformCapabilities: capabilities },
      ...(Array.isArray(exposedTo) && { exposedTo }),
    };
    return { source: 'new', checkpoint: { version: 1, messages: [...messages], iterations: 0, ...lists } };
  }
  // Broken JSON, a wrong shape and whatever the parsers throw all end in the same refusal, with
  // the first error as its cause.
  try {
    const saved: unknown = exact ?? JSON.parse(stored);
    if (!isCheckpoint(saved)) throw damaged();
    // A saved checkpoint without targets takes those of the row.
    const targets = parseAgentResourceRefs(saved.boundTargets ?? boundTargets);
    if (keysOf(targets) !== keysOf(boundTargets)) throw damaged();
    // `saved` is spread first, so that the checked lists replace its own.
    const checkpoint = {
      ...saved,
      boundTargets: targets,
      boundResources: normalizeBoundAgentResourceSnapshots(saved.boundResources, boundTargets),
      platformCapabilities: normalizeCheckpointPlatformCapabilities(saved.platformCapabilities, capabilities),
    };
    return { source: exact ? 'memory' : 'stored', checkpoint };
  } catch (error) {
    throw damaged(error);
  }
}

const damaged = (cause?: unknown) => new Refusal(say('AGENT_CHECKPOINT_DAMAGED'), { cause });

const keysOf = (refs: readonly AgentResourceRef[]) => refs.map(agentResourceRefKey).join();

/**
 * A checkpoint of another version is refused, not converted.
 */
function isCheckpoint(value: unknown): value is AgentCheckpoint {
  return isPlainRecord(value) && value.version === 1 && Array.isArray(value.messages);
}
