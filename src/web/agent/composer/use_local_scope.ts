import { computed, ref, watch } from 'vue';
import { agentResourceRefKey } from '../../../rules/agent_resources';
import type { AgentResourceRef, AvailableAgentResource } from '../../../types/agent_resource';
import { t } from '../../locales';
import { codeText } from '../../locales/code_text';
import { useAgentSession } from '../../stores/agent_session/agent_session';
import type { ScopeNode } from './scope_tree';

export const LOCAL_SECTION = 'section:local';

const errorText = (code: string | null | undefined) =>
  codeText('aiAgentPanel.localEnvironment.errors', code ?? 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE');

/** The section of the tree for this machine. Its environments are looked for only when the person asks. */
export function useLocalScope(isTicked: (key: string) => boolean) {
  const session = useAgentSession();
  const { state } = session;
  const hasTools = ref(false);
  /** The names of all environments seen so far, including those that are gone. */
  const labels = new Map<string, string>();
  watch(
    () => session.availableResources,
    (now) => {
      for (const resource of now) labels.set(agentResourceRefKey(resource), resource.label);
    },
    { immediate: true },
  );

  /** Finds out whether the agent has tools for this machine. Without any, the section doesn't show. */
  async function readTools(): Promise<void> {
    const answer = await window.agent.tools();
    if (answer.ok)
      hasTools.value = answer.data.items.some(({ targetKinds }) => targetKinds?.includes('local'));
  }

  const status = computed(() => {
    if (state.localEnvironmentLoading) return t('aiAgentPanel.localEnvironment.loading');
    if (state.localEnvironmentError) return errorText(state.localEnvironmentError);
    if (state.localEnvironmentCatalog) return t('aiAgentPanel.localEnvironment.empty');
    return t('aiAgentPanel.localEnvironment.loadHint');
  });

  function offeredNode(resource: AvailableAgentResource): ScopeNode {
    const key = agentResourceRefKey(resource);
    const unavailable = !session.resourceSelectable(resource);
    return {
      key,
      title: resource.label,
      ref: resource,
      ...(unavailable && {
        unavailable,
        detail: errorText(resource.unavailableCode),
        disabled: !isTicked(key),
      }),
    };
  }

  /** The row for a chosen environment that no longer exists. It shows until the person unticks it. */
  function lostNode(lost: AgentResourceRef): ScopeNode {
    const key = agentResourceRefKey(lost);
    return {
      key,
      title: labels.get(key) ?? t('aiAgentPanel.scope.localResources'),
      detail: errorText(state.localEnvironmentError ?? 'LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE'),
      ref: lost,
      unavailable: true,
    };
  }

  const section = computed((): ScopeNode[] => {
    if (!hasTools.value) return [];
    const offered = session.availableResources.filter(({ kind }) => kind === 'local').map(offeredNode);
    const lost = state.requestedRefs
      .filter(({ kind }) => kind === 'local')
      .map(lostNode)
      .filter(({ key }) => !offered.some((node) => node.key === key));
    const children = [...offered, ...lost];
    if (state.localEnvironmentLoading || state.localEnvironmentError || children.length === 0)
      children.unshift({ key: 'local:discovery-status', title: status.value, tickable: false });
    const title = t('aiAgentPanel.scope.localResources');
    return [{ key: LOCAL_SECTION, title, tickable: false, children }];
  });

  return { section, readTools };
}
