import type { AiProviderView } from '../../../types/ai_provider';

/** What every part of the agent's session reads, and the panel draws. */
export interface AgentState {
  panelOpen: boolean;
  /** Every provider that the agent could work with. */
  configuredProviders: AiProviderView[];
  /** Why the account's own provider has got no model. */
  accountModelError: string;
  accountModelSyncing: boolean;
  /** What the last call that failed said. */
  error: string;
}

export function newAgentState(): AgentState {
  return {
    panelOpen: false,
    configuredProviders: [],
    accountModelError: '',
    accountModelSyncing: false,
    error: '',
  };
}
