import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { noteCrash } from '../class/page_document/workspace';
import { readFixedLook } from '../class/settings/fixed_look';
import { keepWindowPlace, readWindowPlace } from '../class/settings/window_place';
import { common, sendToPage } from '../common/common';
import { isQuitting } from '../common/quit';
import {
  NoDisplayError,
  type Shell,
  type ShellFacts,
  type ShellWindow,
  type WindowOptions,
} from '../shell/types';
import { ClosingTalk } from './closing_talk';
import { prepareLocalIpcContext } from './local_ipc_context';
import { reveal } from './reveal';

/**
 * While the browser is being updated, it can't be started for some seconds, so the window is tried this
 * often.
 */
const MOST_REOPENINGS = 10;
const REOPENING_PAUSE_MS = 2000;
/** If a window has been open for this long, its crash doesn't count as a failed start. */
const STEADY_MS = 60_000;

/** The program's only window, which is created again whenever it is needed. */
export class MainWindow {
  /** Decides with the page what happens when the window is to close. */
  readonly closing: ClosingTalk;
  /** The address of the page, which stays the same for the whole run. */
  private page: Promise<string> | undefined;
  /** The last window that was closed. */
  private lost: ShellWindow | undefined;
  private reopenings = 0;
  private reopenedAt = 0;

  constructor(
    private readonly shell: Shell,
    /** Makes the page reachable and gives its address. Called once in each run. */
    private readonly openPage: () => Promise<string>,
  ) {
    this.closing = new ClosingTalk(shell);
  }

  /**
   * Starts the browser that draws the window, since this takes longer than everything else. The window itself
   * is created later.
   */
  async warmUp(): Promise<void> {
    await this.shell.warmUp(await this.findPage(), windowOptions(this.shell.facts));
  }

  async ensure(): Promise<ShellWindow> {
    if (common.mainWindow) return common.mainWindow;
    const window = this.create();
    await this.load(window);
    return window;
  }

  /**
   * Called when the browser has crashed, and the window with it. Opens the window again as it was. If that
   * fails, the program ends, since nobody could use it without a window.
   */
  async reopen(): Promise<void> {
    const { lost } = this;
    if (isQuitting() || !lost) return;
    noteCrash();
    if (performance.now() - this.reopenedAt > STEADY_MS) this.reopenings = 0;
    this.reopenedAt = performance.now();
    const window = this.create();
    if (!lost.isVisible()) window.hide();
    while (this.reopenings < MOST_REOPENINGS) {
      this.reopenings += 1;
      try {
        await this.load(window);
        if (lost.isMinimized()) window.minimize();
        else if (lost.isMaximized()) window.maximize();
        return;
      } catch (error) {
        // The window did open, and was closed by another crash, which opens the next window.
        if (window.isDestroyed()) return;
        console.error('窗口无法重新打开：', error);
        if (error instanceof NoDisplayError) break;
        await wait(REOPENING_PAUSE_MS);
      }
    }
    this.closing.confirmQuit();
  }

  /** Brings the window to the front, and opens it if needed. */
  async show(): Promise<void> {
    try {
      const window = await this.ensure();
      reveal(window);
      // If nothing works in the window, people start the program again, so this is the time to replace a page
      // that hangs.
      await window.contents.replaceIfHung();
    } catch (error) {
      console.error('主窗口打开失败：', error);
    }
  }

  private findPage(): Promise<string> {
    this.page ??= this.openPage();
    return this.page;
  }

  private async load({ contents }: ShellWindow): Promise<void> {
    const page = await this.findPage();
    prepareLocalIpcContext(contents, page);
    await contents.load(page);
  }

  private create(): ShellWindow {
    const { shell } = this;
    const window = shell.createWindow(windowOptions(shell.facts));
    common.mainWindow = window;
    if (shell.facts.platform === 'darwin') shell.setDockIcon(join(shell.facts.resourcesPath, 'logo.png'));
    this.closing.follow(window);
    window.on('closed', () => {
      if (common.mainWindow === window) common.mainWindow = null;
      this.lost = window;
    });
    window.on('maximize', () => sendToPage('window_event', { type: 'maximize' }));
    window.on('place', (place) => keepWindowPlace(shell.facts.userData, place));
    window.on('unmaximize', () => sendToPage('window_event', { type: 'unmaximize' }));
    window.contents.on('renderer-gone', () => noteCrash());
    return window;
  }
}

function windowOptions({ platform, resourcesPath, userData }: ShellFacts): WindowOptions {
  const isMac = platform === 'darwin';
  return {
    icon: join(resourcesPath, 'logo_win.png'),
    width: 1600,
    height: 900,
    minWidth: 800,
    minHeight: 450,
    place: readWindowPlace(userData),
    frame: isMac,
    look: readFixedLook(userData),
    ...(isMac && { trafficLights: { x: 10, y: 10 } }),
  };
}
