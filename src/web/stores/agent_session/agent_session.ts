import { defineStore } from 'pinia';
import { reactive, ref } from 'vue';
import { useAgentProviders } from './providers';
import { newAgentState } from './state';

/** The one conversation that the agent panel, beside a screen or as a screen, takes part in. */
export const useAgentSession = defineStore('agentSession', () => {
  const state = reactive(newAgentState());
  /** A run of the active conversation is in progress. */
  const isStreaming = ref(false);

  function togglePanel(): void {
    state.panelOpen = !state.panelOpen;
  }

  return { state, isStreaming, togglePanel, ...useAgentProviders(state) };
});
