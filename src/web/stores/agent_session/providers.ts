import { useLocalStorage } from '@vueuse/core';
import { computed, watch } from 'vue';
import type { AiModelRecord, AiProviderView } from '../../../types/ai_provider';
import { readAgain } from '../../read_again';
import { isSignedOut, useCloudAccountStore } from '../cloud_account';
import { onRecordsChange } from '../live_records';
import type { ActiveConversation } from './active_conversation';
import type { AgentCalls } from './calls';
import type { AgentState } from './state';

/** The AI provider and model that the agent works with. */
export function useAgentProviders(state: AgentState, calls: AgentCalls, active: ActiveConversation) {
  const account = useCloudAccountStore();

  /** The provider that new tasks use, with one of its models. */
  const activeProvider = computed(() => state.configuredProviders.find(({ enabled }) => enabled === 1));
  const availableModels = computed(() => selectableModels(activeProvider.value));
  const selectedModelId = useLocalStorage('AGENT_MODEL', '');

  /**
   * Reads the providers again. Call this after every change of one. False leaves the reason in `state.error`.
   */
  async function refreshProvider(): Promise<boolean> {
    if (!(await readProviders())) return false;
    // The account's own service may take long to answer, and nobody should have to wait for that.
    void ensureAccountProviderModels();
    return true;
  }

  const readProviders = readAgain(async () => {
    const answer = await window.aiProvider.configuredList();
    if (answer.ok) {
      state.configuredProviders = answer.data;
      syncSelectedModel();
    } else {
      calls.showFailure(answer);
    }
    return answer.ok;
  });
  onRecordsChange('providers', readProviders);

  /** Has the service give the account's own provider its model. With `force`, even if it has one. */
  async function ensureAccountProviderModels(force = false): Promise<boolean> {
    if (activeProvider.value?.authMode !== 'account_token' || state.accountModelSyncing) return false;
    state.accountModelError = '';
    if (!account.loginState || (!force && availableModels.value.length > 0)) return false;
    state.accountModelSyncing = true;
    const answer = await window.aiProvider.syncAccountProviderModels(force);
    state.accountModelSyncing = false;
    if (answer.ok) return readProviders();
    if (!isSignedOut(answer)) state.accountModelError = answer.error;
    return false;
  }

  /** For people who were told that there was no model. */
  const retryAccountProviderModels = () => ensureAccountProviderModels(true);

  function syncSelectedModel(): void {
    const ids = availableModels.value.map(({ id }) => id);
    const wanted = [selectedModelId.value, activeProvider.value?.defaultModelId ?? ''];
    selectedModelId.value = wanted.find((id) => ids.includes(id)) ?? ids[0] ?? '';
  }

  /** All providers with the models that the agent could use, including providers without any. */
  const providerModelGroups = computed(() =>
    state.configuredProviders.map((provider) => ({ provider, models: selectableModels(provider) })),
  );
  /** A provider that only has to be switched on; undefined while one is in use. */
  const enableableProvider = computed(() =>
    activeProvider.value ? undefined : state.configuredProviders.find(({ apiKeyPreview }) => apiKeyPreview),
  );

  const isLocked = ({ authMode }: AiProviderView) => authMode === 'account_token' && !account.loginState;

  /** True when the provider is now in use. */
  async function selectProvider(id: string): Promise<boolean> {
    const provider = state.configuredProviders.find((one) => one.id === id);
    const before = activeProvider.value?.id;
    if (state.submitting || active.isActive.value || !provider || id === before || isLocked(provider))
      return false;
    const answer = await window.aiProvider.activate(id);
    // The person may have signed out meanwhile.
    if (isLocked(provider)) {
      await restoreProviderAfterAccountLogout(id, before);
      return false;
    }
    if (!answer.ok) {
      calls.showFailure(answer);
      return false;
    }
    return refreshProvider();
  }

  /**
   * The account's own provider works only while the person is signed in. This goes back to the provider
   * before it, or else to any other.
   */
  async function restoreProviderAfterAccountLogout(
    accountId: string,
    preferredId: string | undefined,
  ): Promise<void> {
    const others = state.configuredProviders.filter(({ authMode }) => authMode !== 'account_token');
    const ids = others.map(({ id }) => id).sort((one, other) => rank(other) - rank(one));
    function rank(id: string): number {
      return Number(id === preferredId);
    }
    let isReplaced = false;
    for (const id of ids) isReplaced ||= (await window.aiProvider.activate(id)).ok;
    if (!isReplaced) {
      const answer = await window.aiProvider.deactivate(accountId);
      if (!answer.ok) calls.showFailure(answer);
    }
    await refreshProvider();
  }

  /** Leaves a provider that needs the account. True when none is in use any more. */
  async function recoverAccountProviderAfterLogout(): Promise<boolean> {
    if (state.providerSelectionPending || !(await refreshProvider())) return false;
    const lost = activeProvider.value;
    if (lost?.authMode === 'account_token') await restoreProviderAfterAccountLogout(lost.id, undefined);
    return activeProvider.value?.authMode !== 'account_token';
  }
  watch(
    () => account.loginState,
    (isSignedIn) => {
      // Without another provider, the panel offers to sign in again.
      const hasOther = state.configuredProviders.some(({ authMode }) => authMode !== 'account_token');
      if (!isSignedIn && state.available && hasOther) void recoverAccountProviderAfterLogout();
    },
  );

  const canSelectModel = computed(
    () =>
      !state.loading &&
      !state.submitting &&
      !state.providerSelectionPending &&
      !state.permissionModePending &&
      !active.isActive.value,
  );

  /** True when provider and model are both in use now. */
  async function selectProviderModel(providerId: string, modelId: string): Promise<boolean> {
    const group = providerModelGroups.value.find(({ provider }) => provider.id === providerId);
    if (!canSelectModel.value || !group?.models.some(({ id }) => id === modelId) || isLocked(group.provider))
      return false;
    state.error = undefined;
    state.providerSelectionPending = true;
    const isInUse = activeProvider.value?.id === providerId || (await selectProvider(providerId));
    if (isInUse) selectedModelId.value = modelId;
    state.providerSelectionPending = false;
    return isInUse;
  }

  return {
    activeProvider,
    availableModels,
    selectedModelId,
    providerModelGroups,
    enableableProvider,
    refreshProvider,
    retryAccountProviderModels,
    recoverAccountProviderAfterLogout,
    selectProvider,
    canSelectModel,
    selectProviderModel,
    isLocked,
  };
}

/** The agent works through tools, so a model must be able to call them. */
export function selectableModels(provider: AiProviderView | undefined): AiModelRecord[] {
  return (provider?.models ?? []).filter((model) => model.enabled === 1 && model.supportTools !== 0);
}
