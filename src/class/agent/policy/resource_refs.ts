/** References to what a run may act on: read from outside and from storage, compared, and named to the model. */

import { messageOf, Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { agentResourceRefKey } from '../../../rules/agent_resources';
import { isPlainRecord } from '../../../rules/records';
import {
  AGENT_RESOURCE_KINDS,
  type AgentRemoteResourceRef,
  type AgentResourceRef,
  type AvailableAgentResource,
  type BoundAgentResourceSnapshot,
} from '../../../types/agent_resource';
import { tellLogin } from '../../place';
import { trimmedText } from '../../trimmed_text';
import { AgentRefusal } from '../refusal';
import { LocalAgentContextError } from './local_errors';
import { asLocalTarget } from './local_target';

export { agentResourceRefKey };

/** More than anybody picks for one task. */
const MAX_REFS = 32;
const MAX_CONNECTION_ID_CHARS = 128;

export const isResourceRef = (value: unknown): value is AgentResourceRef =>
  isPlainRecord(value) && AGENT_RESOURCE_KINDS.some((kind) => kind === value.kind);

export function parseAgentResourceRef(value: unknown, field = say('AGENT_REF')): AgentResourceRef {
  if (typeof value !== 'object' || value === null || Array.isArray(value))
    throw malformed(say('AGENT_REF_MALFORMED', { field }));
  const { kind: givenKind, connectionId: givenId } = value as Record<string, unknown>;
  const members = givenKind === 'local' ? ['kind', 'deviceId', 'environmentId'] : ['kind', 'connectionId'];
  const unknown = Object.keys(value).filter((name) => !members.includes(name));
  if (unknown.length > 0)
    throw malformed(say('AGENT_REF_UNKNOWN_FIELDS', { field, names: unknown.join(', ') }));

  const kind = trimmedText(givenKind);
  if (kind === 'local') {
    const target = asLocalTarget(value);
    if (!target) throw new LocalAgentContextError('LOCAL_AGENT_INVALID_INPUT');
    return target;
  }
  if (!isRemoteKind(kind))
    throw malformed(say('AGENT_REF_KIND', { field, kind: kind || say('AGENT_NOTHING') }));
  const connectionId = trimmedText(givenId);
  if (!connectionId) throw malformed(say('AGENT_REF_WITHOUT_ID', { field }));
  if (connectionId.length > MAX_CONNECTION_ID_CHARS) throw malformed(say('AGENT_REF_ID_LONG', { field }));
  return { kind, connectionId };
}

const malformed = (message: string) => new AgentRefusal('AGENT_INVALID_INPUT', message);

function isRemoteKind(kind: string): kind is AgentRemoteResourceRef['kind'] {
  return kind !== 'local' && AGENT_RESOURCE_KINDS.some((known) => known === kind);
}

export function parseAgentResourceRefs(value: unknown, field = 'requestedRefs'): AgentResourceRef[] {
  if (!Array.isArray(value)) throw malformed(say('AGENT_REFS_NO_LIST', { field }));
  if (value.length > MAX_REFS) throw malformed(say('AGENT_REFS_TOO_MANY', { field, max: MAX_REFS }));
  const refs = value.map((item, at) => parseAgentResourceRef(item, `${field}[${at}]`));
  const seen = new Set<string>();
  for (const key of refs.map(agentResourceRefKey)) {
    if (seen.has(key)) throw malformed(say('AGENT_REFS_TWICE', { field, key }));
    seen.add(key);
  }
  return refs;
}

/** Earlier runs have only the id of one saved host. */
export function parseStoredAgentResourceRefs(stored: string, legacyTerminalId = ''): AgentResourceRef[] {
  const refs = stored
    ? parseStored('Agent 资源引用损坏', () => parseAgentResourceRefs(JSON.parse(stored), '持久化资源引用'))
    : [];
  return refs.length === 0 && legacyTerminalId ? [legacyTerminal(legacyTerminalId)] : refs;
}

export function parseOptionalStoredAgentResourceRef(
  stored: string,
  legacyTerminalId = '',
): AgentResourceRef | undefined {
  if (stored)
    return parseStored('Agent 目标资源引用损坏', () =>
      parseAgentResourceRef(JSON.parse(stored), '持久化目标资源引用'),
    );
  return legacyTerminalId ? legacyTerminal(legacyTerminalId) : undefined;
}

/** A damaged row is never read as one without targets. */
function parseStored<T>(complaint: string, parse: () => T): T {
  try {
    return parse();
  } catch (error) {
    throw new Refusal(`${complaint}：${messageOf(error)}`);
  }
}

const legacyTerminal = (connectionId: string): AgentResourceRef => ({ kind: 'terminal', connectionId });

/** Fails unless each requested resource can be used now. */
export function bindRequestedAgentResources(
  requested: readonly AgentResourceRef[],
  available: readonly AvailableAgentResource[],
): AgentResourceRef[] {
  const found = new Map(available.map((resource) => [agentResourceRefKey(resource), resource]));
  return requested.map((ref) => {
    if (ref.kind === 'database') throw new Refusal('database Agent resources are reserved and unavailable');
    const key = agentResourceRefKey(ref);
    const resource = found.get(key);
    if (!resource) throw new AgentRefusal('AGENT_INVALID_INPUT', say('AGENT_RESOURCE_GONE', { name: key }));
    const isReady = resource.availability === 'ready' && resource.capabilities.length > 0;
    if (ref.kind === 'local' && !isReady)
      throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
    return { ...ref };
  });
}

/**
 * The value for the column that earlier versions read: the id of a saved host when that is the only target,
 * else empty.
 */
export function compatibleTerminalId(refs: readonly AgentResourceRef[]): string {
  const [ref] = refs;
  return refs.length === 1 && ref?.kind === 'terminal' ? ref.connectionId : '';
}

/**
 * An earlier version kept folders of this machine as hosts with such an id. Rows that name one can still be read,
 * but nothing acts on them any more.
 */
export function isRetiredConnection(connectionId: unknown): boolean {
  return typeof connectionId === 'string' && connectionId.startsWith('local:');
}

/**
 * Whether a reference means this machine, or a folder of it that earlier versions kept as a host. It may come
 * from a model.
 */
export const isOfThisMachine = (ref: unknown): boolean =>
  isPlainRecord(ref) && (ref.kind === 'local' || isRetiredConnection(ref.connectionId));

/** Whether a resource is such a folder of this machine. Any of its marks is enough. */
export function isRetiredResource({
  ref,
  providerId,
  executorIds,
  executionProfile,
}: BoundAgentResourceSnapshot): boolean {
  if (ref.kind === 'local') return false;
  const isOfThisMachine =
    providerId === 'local-workspace' ||
    executorIds.includes('local-workspace-read') ||
    executionProfile?.location === 'local';
  return isOfThisMachine || isRetiredConnection(ref.connectionId);
}

/** Tells the model what it can act on: by the person's names, with who is logged in where, and how a call says so. */
export function formatAgentBoundTargetContext(resources: readonly NamedTarget[]): string {
  const [first, ...others] = resources;
  if (!first) return say('AGENT_NO_TARGETS');
  if (others.length === 0) return say('AGENT_ONE_TARGET', { name: nameTarget(first) });
  return [
    say('AGENT_SEVERAL_TARGETS'),
    ...resources.map((resource) => `- ${nameTarget(resource)}: ${JSON.stringify(resource.ref)}`),
  ].join('\n');
}

interface NamedTarget {
  ref: AgentResourceRef;
  label?: string | undefined;
  /** The login that the resource stands for. See `class/place`. */
  machine?: string | undefined;
}

export function nameTarget({ ref, label, machine }: NamedTarget): string {
  if (ref.kind === 'local') return say('AGENT_THIS_MACHINE', { name: label ?? say('AGENT_HERE') });
  const kind = ref.kind === 'ftp' ? 'FTP ' : '';
  // Runs of earlier versions have a hash here, which tells nobody anything.
  const login = machine?.startsWith('[') ? `（${tellLogin(machine)}）` : '';
  return `${kind}${label ?? ref.connectionId}${login}`;
}
