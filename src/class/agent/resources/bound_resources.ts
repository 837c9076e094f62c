/**
 * The resources that the person can choose from, and those that a run is given: they are fixed at its start,
 * and read back from its checkpoint.
 */
import { Refusal } from '../../../common/errors';
import { AGENT_CAPABILITIES, type AgentCapability } from '../../../rules/agent_capabilities';
import { isPlainRecord } from '../../../rules/records';
import type {
  AgentResourceRef,
  AvailableAgentResource,
  BoundAgentResourceSnapshot,
  TerminalExecutionProfile,
} from '../../../types/agent_resource';
import { LocalAgentContextError } from '../policy/local_errors';
import { agentResourceRefKey, parseAgentResourceRef } from '../policy/resource_refs';
import type { LocalAgentCatalogueReader } from './local_environments';
import { createCurrentAgentResourceProviderRegistry } from './providers';

/** Lists hosts, then FTP connections, then the environments of this machine if their catalogue is given. */
export async function listAvailableAgentResources(
  readLocalCatalogue?: LocalAgentCatalogueReader,
): Promise<AvailableAgentResource[]> {
  const resources = await createCurrentAgentResourceProviderRegistry(readLocalCatalogue).listAvailable();
  return resources.map(({ ref, machine, providerId, executorIds, ...shown }) => ({ ...ref, ...shown }));
}

/** Fixes what each target of a run can do. Fails when one of them has gone since it was listed. */
export function resolveBoundAgentResourceSnapshots(
  refs: readonly AgentResourceRef[],
  readLocalCatalogue?: LocalAgentCatalogueReader,
): Promise<BoundAgentResourceSnapshot[]> {
  const registry = createCurrentAgentResourceProviderRegistry(readLocalCatalogue);
  return Promise.all(
    refs.map(async (ref) => {
      const resource = await registry.resolve(ref);
      if (!resource)
        throw new Refusal(`Agent resource capabilities cannot be resolved: ${agentResourceRefKey(ref)}`);
      const isReady = resource.availability === 'ready' && resource.capabilities.length > 0;
      if (ref.kind === 'local' && !isReady)
        throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
      return resource;
    }),
  );
}

/** Reads the resources of a run from its checkpoint. Nothing that is missing or damaged is ever guessed. */
export function normalizeBoundAgentResourceSnapshots(
  stored: unknown,
  refs: readonly AgentResourceRef[],
): BoundAgentResourceSnapshot[] {
  if (stored === undefined) {
    if (refs.length > 0) throw new Refusal('checkpoint is missing bound resource capabilities');
    return [];
  }
  if (!Array.isArray(stored) || stored.length !== refs.length)
    throw new Refusal('checkpoint boundResources does not match boundTargets');
  return refs.map((ref, at) => readSnapshot(stored[at], ref));
}

function readSnapshot(stored: unknown, ref: AgentResourceRef): BoundAgentResourceSnapshot {
  if (!isPlainRecord(stored)) throw new Refusal('invalid bound resource snapshot');
  const storedRef = parseAgentResourceRef(stored.ref, 'checkpoint resource');
  if (agentResourceRefKey(storedRef) !== agentResourceRefKey(ref))
    throw new Refusal('checkpoint boundResources reference does not match boundTargets');

  const { label, capabilities, machine, providerId, executorIds, executionProfile } = stored;
  if (!Array.isArray(capabilities) || !capabilities.every(isCapability))
    throw new Refusal('checkpoint boundResources contains invalid capabilities');
  if (new Set(capabilities).size < capabilities.length)
    throw new Refusal('checkpoint boundResources contains duplicate capabilities');
  if (!isName(providerId) || !Array.isArray(executorIds) || !executorIds.every(isName))
    throw new Refusal('checkpoint boundResources contains invalid provider metadata');
  const snapshot = {
    ...{ ref, capabilities: [...capabilities], providerId, executorIds: [...executorIds] },
    // Runs of earlier versions have neither a label nor a machine.
    ...(isName(label) && { label }),
    ...(isName(machine) && { machine }),
  };

  if (ref.kind === 'local') {
    assertLocalSnapshot(stored);
    return { ...snapshot, availability: 'ready', unavailableCode: null };
  }
  if (executionProfile === undefined) return snapshot;
  if (!isTerminalExecutionProfile(executionProfile))
    throw new Refusal('checkpoint boundResources contains invalid execution profile');
  return { ...snapshot, executionProfile };
}

const isCapability = (value: unknown): value is AgentCapability =>
  AGENT_CAPABILITIES.some((capability) => capability === value);
const isName = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** Fails unless the snapshot is of an environment of this machine that a run can be given. */
export function assertLocalSnapshot(
  snapshot: {
    [Member in keyof BoundAgentResourceSnapshot]?: unknown;
  },
): void {
  const { providerId, availability, unavailableCode, executionProfile } = snapshot;
  const isReady = availability === 'ready' && unavailableCode === null;
  if (providerId !== 'local-environment' || !isReady || executionProfile !== undefined)
    throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
}

/** Each row names location, transport, platform, shell and style of paths. */
const PROFILES = [
  ['remote', 'ssh', 'linux', 'posix', 'posix'],
  ['local', 'local_process', 'linux', 'posix', 'posix'],
  ['local', 'local_process', 'macos', 'posix', 'posix'],
  ['local', 'local_process', 'windows', 'powershell', 'windows'],
  ['local', 'local_process', 'windows', 'cmd', 'windows'],
];

function isTerminalExecutionProfile(value: unknown): value is TerminalExecutionProfile {
  if (!isPlainRecord(value)) return false;
  const facts = [value.location, value.transport, value.platform, value.shell, value.pathStyle];
  return PROFILES.some((profile) => profile.every((fact, at) => fact === facts[at]));
}
