/** Settings that change more than a value: the login item, closing the window, the history's rules. */
import { requireHandle } from '../../common/common';
import { messageOf, Refusal } from '../../common/errors';
import { AGENT_PERMISSION_MODES, type AgentPermissionMode } from '../agent/permission_modes';
import { saveSetting, writeSetting } from './app_settings';
import { requirePlatform } from './platform';

export function setCloseAction(action: number): void {
  if (action !== 0 && action !== 1) throw new Refusal('关闭行为只支持 0 或 1');
  writeSetting(`app.system.closeActionByPlatform.${requirePlatform()}`, action);
  requireHandle('store').set('app.system.exitAction', action);
}

export function setExplorerPosition(position: string): void {
  writeSetting('app.terminal.explorerPosition', position);
  requireHandle('store').set('app.terminal.explorerPositionCustomized', true);
}

/** `exception` is 1 when macOS has not allowed the program to manage login items; nothing is stored then. */
export async function setAutoLaunch(status: number): Promise<{ exception: 0 | 1 }> {
  try {
    await requireHandle('shell').setLoginItem({ name: 'kv-term', enabled: status === 1, hidden: true });
  } catch (error) {
    if (error instanceof Error && /System Events|osascript/.test(error.message)) return { exception: 1 };
    throw new Refusal(messageOf(error), { cause: error });
  }
  saveSetting('app.system.autoLaunch', status);
  return { exception: 0 };
}

const LONGEST_DAYS = 365;
const HISTORY_RULES = {
  retentionMode: {
    accepts: (value: unknown) => value === 'count' || value === 'forever',
    refusal: 'Agent历史保存模式错误',
  },
  maxConversations: { accepts: wholeNumberUpTo(1000), refusal: 'Agent会话保留数量参数错误' },
  eventRetentionDays: { accepts: wholeNumberUpTo(LONGEST_DAYS), refusal: 'Agent事件保留天数参数错误' },
  artifactTtlDays: { accepts: wholeNumberUpTo(LONGEST_DAYS), refusal: 'Agent Artifact保留天数参数错误' },
};

export function setAgentHistoryRule(rule: keyof typeof HISTORY_RULES, value: unknown): void {
  const { accepts, refusal } = HISTORY_RULES[rule];
  if (!accepts(value)) throw new Refusal(refusal);
  writeSetting(`app.agent.history.${rule}`, value);
}

function wholeNumberUpTo(most: number) {
  return (value: unknown) => Number.isInteger(value) && Number(value) >= 1 && Number(value) <= most;
}

/** A right that is given on this machine and for it alone, so it never travels. */
export function setAgentPermissionMode(value: string): { permissionMode: AgentPermissionMode } {
  const permissionMode = AGENT_PERMISSION_MODES.find((mode) => mode === value);
  if (!permissionMode) throw new Refusal('Agent权限模式错误');
  requireHandle('store').set('app.agent.permissionMode', permissionMode);
  return { permissionMode };
}
