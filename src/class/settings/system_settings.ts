/** Settings that need more than a change in the file. */
import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { reasonOf } from '../../common/tell_failure';
import type { AgentPermissionMode } from '../../rules/permission_modes';
import { keepSetting, requireSetting, writeSetting } from './app_settings';
import { requirePlatform } from './platform';
import { readSettings } from './read_settings';

export function setCloseAction(action: number): void {
  writeSetting(`app.system.closeActionByPlatform.${requirePlatform()}`, action);
  requireHandle('store').set('app.system.exitAction', action);
}

export function setExplorerPosition(position: string): void {
  writeSetting('app.terminal.explorerPosition', position);
  requireHandle('store').set('app.terminal.explorerPositionCustomized', true);
}

/**
 * Starts the program at login, or stops that. The setting belongs to this machine alone. `exception` is 1 if
 * macOS doesn't let the program manage login items; nothing is stored then.
 */
export async function setAutoLaunch(status: number): Promise<{ exception: 0 | 1 }> {
  const enabled = requireSetting('app.system.autoLaunch', status) === 1;
  try {
    await requireHandle('shell').setLoginItem({ name: 'kv-term', enabled, hidden: true });
  } catch (error) {
    if (error instanceof Error && /System Events|osascript/.test(error.message)) return { exception: 1 };
    throw new Refusal(reasonOf(error), { cause: error });
  }
  keepSetting('app.system.autoLaunch', status);
  return { exception: 0 };
}

/** Writes the login item again, since the program's folder may have been moved. */
export async function renewAutoLaunch(): Promise<void> {
  if (readSettings('app.system.autoLaunch') !== 1) return;
  await requireHandle('shell').renewLoginItem({ name: 'kv-term', hidden: true });
}

/** Sets what the agent may do on this machine. This is never synced. */
export function setAgentPermissionMode(value: string): { permissionMode: AgentPermissionMode } {
  const permissionMode = requireSetting('app.agent.permissionMode', value) as AgentPermissionMode;
  keepSetting('app.agent.permissionMode', permissionMode);
  return { permissionMode };
}
