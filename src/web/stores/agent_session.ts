import { useLocalStorage } from '@vueuse/core';
import { defineStore } from 'pinia';
import { computed, reactive, ref } from 'vue';
import type { AiModelRecord, AiProviderView } from '../../types/ai_provider';
import { isSignedOut, useCloudAccountStore } from './cloud_account';

/** The one conversation that the agent panel, beside a screen or as a screen, takes part in. */
export const useAgentSession = defineStore('agentSession', () => {
  const account = useCloudAccountStore();
  const state = reactive({
    panelOpen: false,
    /** Every provider that the agent could work with. */
    configuredProviders: [] as AiProviderView[],
    /** Why the account's own provider has got no model. */
    accountModelError: '',
    accountModelSyncing: false,
    /** What the last call that failed said. */
    error: '',
  });
  /** A run of the active conversation is in progress. */
  const isStreaming = ref(false);

  /** New tasks run with this provider, and with one of its models. */
  const activeProvider = computed(() => state.configuredProviders.find(({ enabled }) => enabled === 1));
  const availableModels = computed(() => selectableModels(activeProvider.value));
  const selectedModelId = useLocalStorage('AGENT_MODEL', '');

  function togglePanel(): void {
    state.panelOpen = !state.panelOpen;
  }

  /** To be called after every change of a provider. False leaves what went wrong in `state.error`. */
  async function refreshProvider(): Promise<boolean> {
    if (!(await readProviders())) return false;
    // The account's own service may take long to answer, and nobody has to wait for that.
    void ensureAccountProviderModels();
    return true;
  }

  async function readProviders(): Promise<boolean> {
    const answer = await window.aiProvider.configuredList();
    if (answer.ok) {
      state.configuredProviders = answer.data;
      syncSelectedModel();
    } else {
      state.error = answer.error;
    }
    return answer.ok;
  }

  /** The account's own provider is given its model by the service. */
  async function ensureAccountProviderModels(): Promise<void> {
    if (activeProvider.value?.authMode !== 'account_token' || state.accountModelSyncing) return;
    state.accountModelError = '';
    if (!account.loginState || availableModels.value.length > 0) return;
    state.accountModelSyncing = true;
    const answer = await window.aiProvider.syncAccountProviderModels();
    state.accountModelSyncing = false;
    if (answer.ok) await readProviders();
    else if (!isSignedOut(answer)) state.accountModelError = answer.error;
  }

  function syncSelectedModel(): void {
    const ids = availableModels.value.map(({ id }) => id);
    const wanted = [selectedModelId.value, activeProvider.value?.defaultModelId ?? ''];
    selectedModelId.value = wanted.find((id) => ids.includes(id)) ?? ids[0] ?? '';
  }

  return { state, isStreaming, activeProvider, selectedModelId, togglePanel, refreshProvider };
});

/** The agent works through tools, so a model must be able to call them. */
export function selectableModels(provider: AiProviderView | undefined): AiModelRecord[] {
  return (provider?.models ?? []).filter((model) => model.enabled === 1 && model.supportTools !== 0);
}
