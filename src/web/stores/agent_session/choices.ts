import { useLocalStorage } from '@vueuse/core';
import type { AgentPermissionMode } from '../../../rules/permission_modes';
import type { AgentResourceRef, AvailableAgentResource } from '../../../types/agent_resource';

/** What a new task may do, and where. */
export function useAgentChoices() {
  const webAccessEnabled = useLocalStorage('AGENT_WEB_ACCESS', false);

  /** True when the mode is in force. */
  async function selectPermissionMode(_mode: AgentPermissionMode): Promise<boolean> {
    return false;
  }

  function setWebAccessEnabled(_enabled: boolean): void {}

  /** The person's own choice: from now on the connection on screen changes nothing about it. */
  function chooseResources(_refs: readonly AgentResourceRef[]): void {}

  /** True when the next task could be given it. */
  function resourceSelectable(_resource: AvailableAgentResource): boolean {
    return false;
  }

  async function refreshAvailableResources(): Promise<boolean> {
    return false;
  }

  /** Only when the person asks for them: it starts shells on this machine. */
  async function refreshLocalEnvironments(): Promise<boolean> {
    return false;
  }

  return {
    webAccessEnabled,
    selectPermissionMode,
    setWebAccessEnabled,
    chooseResources,
    resourceSelectable,
    refreshAvailableResources,
    refreshLocalEnvironments,
  };
}
