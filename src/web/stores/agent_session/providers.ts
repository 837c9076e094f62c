import { useLocalStorage } from '@vueuse/core';
import { computed } from 'vue';
import type { AiModelRecord, AiProviderView } from '../../../types/ai_provider';
import { isSignedOut, useCloudAccountStore } from '../cloud_account';
import type { AgentState } from './state';

/** Which provider and which of its models answer the agent. */
export function useAgentProviders(state: AgentState) {
  const account = useCloudAccountStore();

  /** New tasks run with this provider, and with one of its models. */
  const activeProvider = computed(() => state.configuredProviders.find(({ enabled }) => enabled === 1));
  const availableModels = computed(() => selectableModels(activeProvider.value));
  const selectedModelId = useLocalStorage('AGENT_MODEL', '');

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
      state.error = { message: answer.error };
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

  /** Every provider with the models that the agent could use, also one without any. */
  const providerModelGroups = computed(() =>
    state.configuredProviders.map((provider) => ({ provider, models: selectableModels(provider) })),
  );
  /** While none is in use: one that only has to be switched on. */
  const enableableProvider = computed(() =>
    activeProvider.value ? undefined : state.configuredProviders.find(({ apiKeyPreview }) => apiKeyPreview),
  );

  /** True when that provider is in use now. */
  async function selectProvider(_providerId: string): Promise<boolean> {
    return false;
  }

  /** True when both are in use now. */
  async function selectProviderModel(_providerId: string, _modelId: string): Promise<boolean> {
    return false;
  }

  return {
    activeProvider,
    availableModels,
    selectedModelId,
    providerModelGroups,
    enableableProvider,
    refreshProvider,
    selectProvider,
    selectProviderModel,
  };
}

/** The agent works through tools, so a model must be able to call them. */
export function selectableModels(provider: AiProviderView | undefined): AiModelRecord[] {
  return (provider?.models ?? []).filter((model) => model.enabled === 1 && model.supportTools !== 0);
}
