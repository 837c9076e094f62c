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

/** The machines and connections that a task can act on, and those that are chosen for the next one. */
export function useAgentResources(state: AgentState, { calls, active, detachStart }: Parts) {
  const { agent, localAgent } = window;
  /** Saved hosts and FTP connections. */
  const connections = shallowRef<AvailableAgentResource[]>([]);

  /** Everything that can be chosen. The environments of this machine come first. */
  const availableResources = computed(() => [
    ...(state.localEnvironmentCatalog?.environments ?? []).map(asResource),
    ...connections.value,
  ]);
  const selectableKeys = computed(
    () => new Set(availableResources.value.filter(resourceSelectable).map(agentResourceRefKey)),
  );

  /** Whether the next task could use this. */
  function resourceSelectable(resource: AvailableAgentResource): boolean {
    return (
      resource.kind !== 'local' || (resource.availability === 'ready' && resource.capabilities.length > 0)
    );
  }

  const isSelectable = (ref: AgentResourceRef) => selectableKeys.value.has(agentResourceRefKey(ref));

  /**
   * Whether a chosen reference may stay chosen. Environments of this machine always do: when a task starts,
   * it says what is wrong with them.
   */
  const isKnown = (ref: AgentResourceRef) => ref.kind === 'local' || isSelectable(ref);

  /** Reads the saved connections again. True once the list is as new as this call. */
  const refreshAvailableResources = readAgain(async () => {
    const isRead = await calls.attempt(async () => {
      connections.value = dataOf(await read(() => agent.availableResources())).items;
      keepReferences(state.requestedRefs.filter(isKnown));
      return true;
    });
    return isRead === true;
  });

  /**
   * How many panels are in sight. Without any, changed connections aren't read, since there may be thousands.
   */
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

  /** Keeps the list current until the function that this gives is called. */
  function viewResources(): () => void {
    viewers += 1;
    keepCurrent();
    return () => {
      viewers -= 1;
    };
  }

  let detection: Promise<boolean> | undefined;

  /**
   * Looks for the shells of this machine, only when the person asks, because it starts them. False leaves the
   * reason in `localEnvironmentError`.
   */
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

  /**
   * Chooses what the next task acts on. Does nothing while a task is in progress, which keeps its own choice.
   */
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

  /** Notes a choice of the person's. From now on, the connection on screen doesn't change it. */
  function chooseResources(refs: readonly AgentResourceRef[]): void {
    if (active.isActive.value) return;
    state.resourceSelectionSource = refs.length > 0 ? 'manual' : 'cleared';
    selectResources(refs);
  }

  /** Lets the next task of a conversation act where the last one did, until the person chooses otherwise. */
  function stayWith({ requestedRefs }: AgentRunDTO): void {
    state.requestedRefs = requestedRefs.filter(isKnown).map(asReference);
    // If nothing was chosen, that was the person's choice too, and stays.
    if (requestedRefs.length > 0) state.resourceSelectionSource = 'auto';
  }

  /** Sets the folder in which the next task begins in an environment of this machine. */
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

/** The reference alone. An offered resource has more fields than that. */
function asReference(ref: AgentResourceRef): AgentResourceRef {
  const { kind } = ref;
  if (kind === 'local') return { kind, deviceId: ref.deviceId, environmentId: ref.environmentId };
  return { kind, connectionId: ref.connectionId };
}
