/**
 * The valid values of each setting, which hold for every call that writes one. A new setting needs one line
 * here.
 */
import { AGENT_HISTORY_LIMITS, AGENT_HISTORY_MODES } from './agent_history';
import { isSshKeepAliveInterval, readSeconds } from './keepalive';
import { AGENT_PERMISSION_MODES } from './permission_modes';
import { isPlainRecord } from './records';
import type { PlainTextCode } from './texts';

export const THEMES = ['light', 'dark', 'system'] as const;
export type Theme = (typeof THEMES)[number];

/** The languages, in the order in which the settings offer them. */
export const LOCALES = ['zh-CN', 'en-US', 'zh-HK'] as const;
export type Locale = (typeof LOCALES)[number];

export interface SettingRule {
  accepts(value: unknown): boolean;
  /** Turns an accepted value into the one to store. Without it, the value is stored as it is. */
  read?(value: unknown): unknown;
  /** The message for a refused value, if the setting has one of its own. */
  refusal?: PlainTextCode;
  code?: string;
}

const oneOf = (...values: readonly unknown[]): SettingRule => ({
  accepts: (value) => values.includes(value),
});
const wholeNumberUpTo = (most: number): SettingRule => ({
  accepts: (value) => Number.isInteger(value) && Number(value) >= 1 && Number(value) <= most,
});

const SWITCH = oneOf(0, 1);
const MARK = oneOf(true, false);
const CLOSE_ACTION: SettingRule = { ...SWITCH, refusal: 'CLOSE_ACTION_INVALID' };
/** 0 always asks, 1 replaces, 2 skips. */
const CONFLICT_STRATEGY = oneOf(0, 1, 2);
/** 0 is a list, 1 a grid. */
const VIEW_MODE = oneOf(0, 1);
/** Only the form is checked here. The code that reads the table checks each shortcut in it. */
const SHORTCUTS: SettingRule = { accepts: isPlainRecord };

const RULES: Record<string, SettingRule> = {
  'app.system.autoLaunch': SWITCH,
  'app.system.exitAction': CLOSE_ACTION,
  'app.system.closeActionByPlatform.win32': CLOSE_ACTION,
  'app.system.closeActionByPlatform.darwin': CLOSE_ACTION,
  'app.system.closeActionByPlatform.linux': CLOSE_ACTION,
  'app.system.closeActionMigrated': MARK,
  'app.system.exitTips': SWITCH,
  'app.system.updateTips': SWITCH,
  'app.ui.theme': oneOf(...THEMES),
  'app.ui.language': oneOf(...LOCALES),
  'app.lockScreen.enabled': SWITCH,
  'app.terminal.explorerPosition': oneOf('hidden', 'left', 'bottom', 'right'),
  'app.terminal.explorerPositionCustomized': MARK,
  'app.terminal.keepAlive.enabled': {
    ...SWITCH,
    refusal: 'KEEP_ALIVE_SWITCH_INVALID',
    code: 'SSH_KEEPALIVE_STATUS_INVALID',
  },
  'app.terminal.keepAlive.interval': {
    accepts: (value) => isSshKeepAliveInterval(readSeconds(value)),
    read: readSeconds,
    refusal: 'KEEP_ALIVE_INTERVAL_INVALID',
    code: 'SSH_KEEPALIVE_INTERVAL_INVALID',
  },
  'app.terminal.rightMenu.autoExpand.enabled': SWITCH,
  'app.terminal.rightMenu.autoExpand.id': oneOf('monitor'),
  'app.terminal.screenReader': SWITCH,
  'app.terminal.sftp.conflictStrategy': CONFLICT_STRATEGY,
  'app.terminal.sftp.viewMode': VIEW_MODE,
  'app.terminal.sftp.rememberLastDir': { ...SWITCH, refusal: 'REMEMBER_FOLDER_INVALID' },
  'app.ftp.conflictStrategy': CONFLICT_STRATEGY,
  'app.ftp.viewMode': VIEW_MODE,
  'app.agent.permissionMode': { ...oneOf(...AGENT_PERMISSION_MODES), refusal: 'AGENT_MODE_INVALID' },
  'app.agent.history.retentionMode': {
    ...oneOf(...AGENT_HISTORY_MODES),
    refusal: 'AGENT_HISTORY_MODE_INVALID',
  },
  'app.agent.history.maxConversations': {
    ...wholeNumberUpTo(AGENT_HISTORY_LIMITS.maxConversations),
    refusal: 'AGENT_CONVERSATIONS_INVALID',
  },
  'app.agent.history.eventRetentionDays': {
    ...wholeNumberUpTo(AGENT_HISTORY_LIMITS.eventRetentionDays),
    refusal: 'AGENT_EVENT_DAYS_INVALID',
  },
  'app.agent.history.artifactTtlDays': {
    ...wholeNumberUpTo(AGENT_HISTORY_LIMITS.artifactTtlDays),
    refusal: 'AGENT_ARTIFACT_DAYS_INVALID',
  },
  'app.mainMenu.visible.panel': SWITCH,
  'app.mainMenu.visible.terminal': SWITCH,
  'app.mainMenu.visible.ftp': SWITCH,
  'app.shortcuts.overrides.win32': SHORTCUTS,
  'app.shortcuts.overrides.darwin': SHORTCUTS,
  'app.shortcuts.overrides.linux': SHORTCUTS,
};

export const SETTING_RULES: ReadonlyMap<string, SettingRule> = new Map(Object.entries(RULES));
