import { computed, shallowRef } from 'vue';
import { agentResourceRefKey } from '../../../rules/agent_resources';
import type { AgentRunDTO } from '../../../types/agent_contract';
import type { AgentResourceRef, AvailableAgentResource } from '../../../types/agent_resource';
import type { LocalAgentEnvironment } from '../../../types/local_agent_environment';
import type { LocalDirectoryIntent } from '../../../types/local_agent_session';
import { codeOf } from '../../failure';
import { readAgain } from '../../read_again';
import { onRecordsChange } from '../live_records';
import type { ActiveConversation } from './active_conversation';
import { type AgentCalls, dataOf, read } from './calls';
import type { AgentState } from './state';

interface Parts {
  calls: AgentCalls;
  active: ActiveConversation;
  detachStart: () => void;
}

/** What a task can act on, and what the next one may. */
export function useAgentResources(state: AgentState, { calls, active, detachStart }: Parts) {
  const { agent, localAgent } = window;
  /** Saved hosts and FTP connections. */
  const connections = shallowRef<AvailableAgentResource[]>([]);

  /** The environments of this machine come first. */
  const availableResources = computed(() => [
    ...(state.localEnvironmentCatalog?.environments ?? []).map(asResource),
    ...connections.value,
  ]);
  const selectableKeys = computed(
    () => new Set(availableResources.value.filter(resourceSelectable).map(agentResourceRefKey)),
  );

  /** Whether the next task could be given it. */
  function resourceSelectable(resource: AvailableAgentResource): boolean {
    return (
      resource.kind !== 'local' || (resource.availability === 'ready' && resource.capabilities.length > 0)
    );
  }

  const isSelectable = (ref: AgentResourceRef) => selectableKeys.value.has(agentResourceRefKey(ref));

  /** Whether it stays chosen. Environments of this machine do: the start of a task says what is wrong with one. */
  const isKnown = (ref: AgentResourceRef) => ref.kind === 'local' || isSelectable(ref);

  /** True once they are as new as the call. */
  const refreshAvailableResources = readAgain(async () => {
    const isRead = await calls.attempt(async () => {
      connections.value = dataOf(await read(() => agent.availableResources())).items;
      keepReferences(state.requestedRefs.filter(isKnown));
      return true;
    });
    return isRead === true;
  });

  /** The number of panels in sight. Without one, changed connections aren't read: there may be thousands. */
  let viewers = 0;
  let isOutdated = false;
  for (const list of ['hosts', 'ftp'] as const)
    onRecordsChange(list, () => {
      isOutdated = true;
      keepCurrent();
    });

  function keepCurrent(): void {
    if (!isOutdated || !state.available || viewers === 0) return;
    isOutdated = false;
    void refreshAvailableResources();
  }

  /** From now on the list is kept current; gives back the end of that. */
  function viewResources(): () => void {
    viewers += 1;
    keepCurrent();
    return () => {
      viewers -= 1;
    };
  }

  let detection: Promise<boolean> | undefined;

  /** Only when the person asks for them: it starts their shells. False leaves why in `localEnvironmentError`. */
  function refreshLocalEnvironments(): Promise<boolean> {
    detection ??= detect().finally(() => {
      detection = undefined;
    });
    return detection;
  }

  async function detect(): Promise<boolean> {
    state.localEnvironmentLoading = true;
    state.localEnvironmentError = undefined;
    const answer = await read(() => localAgent.listEnvironments());
    state.localEnvironmentLoading = false;
    state.localEnvironmentCatalog = answer.ok ? answer.data : undefined;
    if (!answer.ok) state.localEnvironmentError = codeOf(answer, 'LOCAL_AGENT_INTERNAL_ERROR');
    return answer.ok;
  }

  /** Nothing happens while a task is in progress, which keeps its own. */
  function selectResources(refs: readonly AgentResourceRef[]): void {
    if (active.isActive.value) return;
    const kept = state.requestedRefs.map(agentResourceRefKey);
    const isKept = (ref: AgentResourceRef) => ref.kind === 'local' && kept.includes(agentResourceRefKey(ref));
    const chosen = new Map(refs.map((ref) => [agentResourceRefKey(ref), ref]));
    keepReferences([...chosen.values()].filter((ref) => isSelectable(ref) || isKept(ref)));
  }

  function keepReferences(refs: readonly AgentResourceRef[]): void {
    const keysOf = (all: readonly AgentResourceRef[]) => all.map(agentResourceRefKey).join();
    if (keysOf(refs) === keysOf(state.requestedRefs)) return;
    detachStart();
    state.requestedRefs = refs.map(asReference);
  }

  /** The person's own choice: from now on the connection on screen changes nothing about it. */
  function chooseResources(refs: readonly AgentResourceRef[]): void {
    if (active.isActive.value) return;
    state.resourceSelectionSource = refs.length > 0 ? 'manual' : 'cleared';
    selectResources(refs);
  }

  /** The next task of a conversation acts where its last one did, until the person chooses otherwise. */
  function stayWith({ requestedRefs }: AgentRunDTO): void {
    state.requestedRefs = requestedRefs.filter(isKnown).map(asReference);
    // That nothing was chosen is the person's choice, too, and isn't changed by itself.
    if (requestedRefs.length > 0) state.resourceSelectionSource = 'auto';
  }

  /** Where the next task begins there. */
  function setLocalDirectoryIntent(ref: AgentResourceRef, intent: LocalDirectoryIntent): void {
    const key = agentResourceRefKey(ref);
    const before = state.localDirectories.get(key) ?? { source: 'default' };
    if (active.isActive.value || JSON.stringify(before) === JSON.stringify(intent)) return;
    detachStart();
    state.localDirectories.set(key, { ...intent });
  }

  return {
    setLocalDirectoryIntent,
    availableResources,
    resourceSelectable,
    refreshAvailableResources,
    viewResources,
    refreshLocalEnvironments,
    selectResources,
    chooseResources,
    stayWith,
  };
}
export type AgentResources = ReturnType<typeof useAgentResources>;

function asResource({ ref, label, availability, unavailableCode, capabilities }: LocalAgentEnvironment) {
  return { ...ref, label, availability, unavailableCode, capabilities } satisfies AvailableAgentResource;
}

/** A resource as offered tells more than its reference. */
function asReference(ref: AgentResourceRef): AgentResourceRef {
  const { kind } = ref;
  if (kind === 'local') return { kind, deviceId: ref.deviceId, environmentId: ref.environmentId };
  return { kind, connectionId: ref.connectionId };
}
