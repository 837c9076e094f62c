/*
 * Decides which permission mode and web access new agent tasks get. The mode is derived from the
 * stored settings, so a change is sent there and read back before it counts. Web access is kept in
 * local storage instead. One condition on the shared agent state guards both setters.
 */
import { useLocalStorage } from '@vueuse/core';
import { computed } from 'vue';
import { AGENT_CONTRACT } from '../../../rules/agent_contract';
import type { AgentPermissionMode } from '../../../rules/permission_modes';
import { useSettingsStore } from '../settings';
import { type AgentCalls, dataOf } from './calls';
import type { AgentState } from './state';

/** What new tasks may do without asking. Tasks in progress keep the permissions that they began with. */
export function useAgentPermissions(state: AgentState, { attempt }: AgentCalls) {
  const settings = useSettingsStore();
  const webAccessEnabled = useLocalStorage('AGENT_WEB_ACCESS', false);

  const permissionMode = computed((): AgentPermissionMode | undefined => {
    if (!settings.stored) return undefined;
    const stored = settings.stored.agent.permissionMode;
    const { permissionModes, defaultPermissionMode } = AGENT_CONTRACT;
    // A stored mode that the contract doesn't list gives the default, whereas undefined means that
    // no settings are there yet.
    return permissionModes.find((mode) => mode === stored) ?? defaultPermissionMode;
  });

  /** Whether the mode, and also web access, can be changed now. */
  const canSelectMode = computed(
    () =>
      state.available && !state.submitting && !state.providerSelectionPending && !state.permissionModePending,
  );

  /** True when the mode is in force. */
  async function selectPermissionMode(mode: AgentPermissionMode): Promise<boolean> {
    if (!canSelectMode.value) return false;
    if (mode === permissionMode.value) return true;
    state.error = undefined;
    state.permissionModePending = true;
    await attempt(async () => dataOf(await window.settings.setAgentPermissionMode(mode)));
    // Runs after a failed save too, so the result compares with what is stored: if 'full_access'
    // fails while 'auto' is stored, this gives false.
    await settings.reload();
    state.permissionModePending = false;
    return permissionMode.value === mode;
  }

  function setWebAccessEnabled(isEnabled: boolean): void {
    if (canSelectMode.value) webAccessEnabled.value = isEnabled;
  }

  return { permissionMode, webAccessEnabled, canSelectMode, selectPermissionMode, setWebAccessEnabled };
}
