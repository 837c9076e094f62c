/*
 * Answers the page's requests to read and change settings, turning errors into failed results.
 * Plain settings go by their key through `set` to `writeSetting`, which checks and stores them.
 * Settings with further effects, such as the login item or the sync timer, have functions of their
 * own. Terminal theme, startup page and system fonts go through `answerWith`, which gives each
 * operation one fixed error text.
 */
import { readAppSettings, writeSetting } from '../class/settings/app_settings';
import {
  getShortcuts,
  resetAllShortcuts,
  resetShortcut,
  setShortcut,
} from '../class/settings/shortcut_overrides';
import { readStartupPage, type StartupPage, writeStartupPage } from '../class/settings/startup_preferences';
import { getSync, setSync, setSyncCron } from '../class/settings/sync_settings';
import { getSystemFontFamilies } from '../class/settings/system_fonts';
import {
  setAgentPermissionMode,
  setAutoLaunch,
  setCloseAction,
  setExplorerPosition,
} from '../class/settings/system_settings';
import { readTerminalTheme, writeTerminalTheme } from '../class/settings/terminal_theme_preferences';
import { common, requireHandle } from '../common/common';
import { CodedError } from '../common/errors';
import { say } from '../common/say';
import type { TerminalThemeSettings } from '../rules/terminal_theme';
import type { ServiceResult } from '../types/service_result';
import { answer, ServiceBase } from './base';

/** The person's settings. Changes that the page makes with `set` are also sent to their other devices. */
export class Settings extends ServiceBase {
  static get() {
    // The runtime info takes part because some values depend on the machine: without a tray, a
    // stored `exitAction` of 1 is read as 0.
    return answer(() => readAppSettings(requireHandle('windowControl').getRuntimeInfo()));
  }

  /**
   * The key is a path with dots. Unknown keys, values that don't fit and any write that would
   * reach the Agent's permission mode are refused.
   */
  static set(key: string, value: unknown) {
    return answer(() => writeSetting(key, value));
  }

  static setTheme(type: string) {
    return Settings.set('app.ui.theme', type);
  }

  static setLanguage(value: string) {
    return Settings.set('app.ui.language', value);
  }

  static setExitTips(status: number) {
    return Settings.set('app.system.exitTips', status);
  }

  static setUpdateTips(value: number) {
    return Settings.set('app.system.updateTips', value);
  }

  /**
   * Doesn't use `set`, since the choice is stored per platform and the older `exitAction` is kept
   * in step.
   */
  static setCloseAction(type: number) {
    return answer(() => setCloseAction(type));
  }

  /** The older name of `setCloseAction`. */
  static setExitAction(type: number) {
    return Settings.setCloseAction(type);
  }

  /**
   * A success may carry `exception` 1: macOS withheld its permission, and the setting is
   * unchanged.
   */
  static setAutoLaunch(status: number) {
    return answer(() => setAutoLaunch(status));
  }

  static setTerminalKeepAliveStatus(status: number) {
    return Settings.set('app.terminal.keepAlive.enabled', status);
  }

  /**
   * Text is accepted if it holds a whole number from 1 to 3600; ' 120 ' is stored as 120.
   */
  static setTerminalKeepAliveInterval(value: number | string) {
    return Settings.set('app.terminal.keepAlive.interval', value);
  }

  static setSftpConflictStrategy(value: number) {
    return Settings.set('app.terminal.sftp.conflictStrategy', value);
  }

  static setFtpConflictStrategy(value: number) {
    return Settings.set('app.ftp.conflictStrategy', value);
  }

  static setSftpRememberLastDir(value: number) {
    return Settings.set('app.terminal.sftp.rememberLastDir', value);
  }

  static setViewMode(value: number) {
    // Both file views share one choice. If the first write throws, the second doesn't run.
    return answer(() => {
      writeSetting('app.terminal.sftp.viewMode', value);
      writeSetting('app.ftp.viewMode', value);
    });
  }

  static setExplorerPosition(value: string) {
    return answer(() => setExplorerPosition(value));
  }

  static setAgentHistoryRetentionMode(value: string) {
    return Settings.set('app.agent.history.retentionMode', value);
  }

  static setAgentHistoryMaxConversations(value: number) {
    return Settings.set('app.agent.history.maxConversations', value);
  }

  static setAgentHistoryEventRetentionDays(value: number) {
    return Settings.set('app.agent.history.eventRetentionDays', value);
  }

  static setAgentHistoryArtifactTtlDays(value: number) {
    return Settings.set('app.agent.history.artifactTtlDays', value);
  }

  /**
   * The one way here to change this mode, as `set` refuses its key and the branches above it.
   */
  static setAgentPermissionMode(value: string) {
    return answer(() => setAgentPermissionMode(value));
  }

  static getSync() {
    return answer(getSync);
  }

  /**
   * Switching on also starts the timer. If that fails, the call fails and sync is stored as off.
   */
  static setSync(value: number) {
    return answer(() => setSync(value));
  }

  static setSyncCron(expr: string, type: string) {
    return answer(() => setSyncCron(expr, type));
  }

  static getShortcuts() {
    return answer(getShortcuts);
  }

  /**
   * Null takes the shortcut away. A binding that another action uses is refused, and one equal to
   * the default removes the override.
   */
  static setShortcut(actionId: string, binding: string | null) {
    return answer(() => setShortcut(actionId, binding));
  }

  static resetShortcut(actionId: string) {
    return answer(() => resetShortcut(actionId));
  }

  static resetAllShortcuts() {
    return answer(resetAllShortcuts);
  }

  static getTerminalTheme(...extra: never[]) {
    // The type forbids further arguments, but the page can send them all the same. The count
    // decides, not the value: `getStartupPage(undefined)` has one argument and is refused.
    if (extra.length > 0) return Settings.err(say('THEME_REQUEST_INVALID'), 'TERMINAL_THEME_INVALID');
    // Hands over `common.deviceStore` even if it is null; the failure then gets this operation's
    // text and a code.
    return answerWith(say('THEME_UNREADABLE'), 'TERMINAL_THEME_READ_FAILED', () =>
      readTerminalTheme(common.deviceStore),
    );
  }

  static setTerminalTheme(settings: TerminalThemeSettings, ...extra: never[]) {
    if (extra.length > 0) return Settings.err(say('THEME_REQUEST_INVALID'), 'TERMINAL_THEME_INVALID');
    // Invalid settings fail in here, not above: null gets the text for "not saved", but the code
    // `TERMINAL_THEME_INVALID`.
    return answerWith(say('THEME_NOT_SAVED'), 'TERMINAL_THEME_SAVE_FAILED', () =>
      writeTerminalTheme(common.deviceStore, settings),
    );
  }

  static getStartupPage(...extra: never[]) {
    if (extra.length > 0) return Settings.err(say('STARTUP_REQUEST_INVALID'), 'STARTUP_PAGE_INVALID');
    return answerWith(say('STARTUP_UNREADABLE'), 'STARTUP_STATE_INVALID', () =>
      readStartupPage(common.deviceStore),
    );
  }

  static setStartupPage(page: StartupPage, ...extra: never[]) {
    if (extra.length > 0) return Settings.err(say('STARTUP_REQUEST_INVALID'), 'STARTUP_PAGE_INVALID');
    return answerWith(say('STARTUP_NOT_SAVED'), 'STARTUP_SAVE_FAILED', () =>
      writeStartupPage(common.deviceStore, page),
    );
  }

  static getSystemFonts(...extra: never[]) {
    if (extra.length > 0) return Settings.err(say('FONTS_REQUEST_INVALID'), 'SYSTEM_FONTS_INVALID');
    return answerWith(say('FONTS_UNREADABLE'), 'SYSTEM_FONTS_READ_FAILED', getSystemFontFamilies);
  }
}

/** Like `answer`, but with the same text for every error, so that only the codes differ. */
async function answerWith<T>(
  error: string,
  code: string,
  work: () => T | Promise<T>,
): Promise<ServiceResult<T>> {
  try {
    // The `await` is needed: without it, a rejected promise would leave the function past the
    // `catch`.
    return ServiceBase.ok(await work());
  } catch (failure) {
    // A `CodedError` keeps its own code, and its message is dropped. Any other error gets the
    // caller's code and is logged, because the fixed text wouldn't reveal its cause.
    if (failure instanceof CodedError) return ServiceBase.err(error, failure.code);
    console.error(failure);
    return ServiceBase.err(error, code);
  }
}
