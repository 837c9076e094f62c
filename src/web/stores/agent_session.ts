import { defineStore } from 'pinia';
import { reactive, ref } from 'vue';

/** The one conversation that the agent panel, beside a screen or as a screen, takes part in. */
export const useAgentSession = defineStore('agentSession', () => {
  const state = reactive({ panelOpen: false });
  /** A run of the active conversation is in progress. */
  const isStreaming = ref(false);

  function togglePanel(): void {
    state.panelOpen = !state.panelOpen;
  }

  return { state, isStreaming, togglePanel };
});
