import { requireHandle } from '../../../common/common';
import { AGENT_PERMISSION_MODES, type AgentPermissionMode } from '../../../rules/permission_modes';
import { normalizeAgentPermissionMode } from './tool_permissions';

/** The mode that the person has chosen now. The next task begins with it. */
export const chosenMode = (): AgentPermissionMode =>
  normalizeAgentPermissionMode(requireHandle('store').get('app.agent.permissionMode'));

/**
 * A task keeps the mode that it began with. But when the person chooses a stricter one, that holds for
 * running tasks, too.
 */
export function modeInForce(modeOfRun: unknown): AgentPermissionMode {
  const modes = [normalizeAgentPermissionMode(modeOfRun), chosenMode()];
  return AGENT_PERMISSION_MODES.find((mode) => modes.includes(mode)) ?? 'read_only';
}
