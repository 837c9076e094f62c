import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { hasUnseenWorkspace, noteCrash } from '../class/page_document/workspace';
import { readFixedLook } from '../class/settings/fixed_look';
import { keepWindowPlace, readWindowPlace } from '../class/settings/window_place';
import { common, requireHandle, sendToPage } from '../common/common';
import { isQuitting, noteQuit } from '../common/quit';
import { endForGood, startAgainAtEnd } from '../common/restart';
import {
  type CancelableEvent,
  NoDisplayError,
  type Shell,
  type ShellFacts,
  type ShellWindow,
  type WindowOptions,
} from '../shell/types';
import type { RuntimeInfo, WindowControl } from '../types/window_control';
import { prepareLocalIpcContext } from './local_ipc_context';
import { passTrial } from './trial';

/** What the close button does: end the program, or keep it running out of sight. */
type CloseAction = 0 | 1;
const QUIT = 0;
const BACKGROUND = 1;

/** A browser that is being replaced by a newer one can't be started for some seconds. */
const MOST_REOPENINGS = 10;
const REOPENING_PAUSE_MS = 2000;
/** A window that has stood for so long has not failed at its start. */
const STEADY_MS = 60_000;
/** A page that is silent for longer has hung, and can't ask. The next one shows all that runs, and can. */
const HUNG_AFTER_MS = 5000;
/** A page that has crashed is back within a second or two, on a busy machine in ten times as much. */
const PAGE_LIMIT_MS = 20_000;

const PLATFORMS_WITH_CHOICE: string[] = ['win32', 'darwin', 'linux'];

/**
 * The one window, made again whenever it is needed, and the talk with its page about closing: the
 * page may ask the user first, and may hold an unload back while it has unsaved work.
 */
export class MainWindow implements WindowControl {
  private pendingUnload: { window: ShellWindow; action: 'quit' | 'reload' } | null = null;
  private closeRequestPending = false;
  private skipClosePromptOnce = false;
  private closePromptReady = false;
  /** Whatever runs may end with the program. */
  private mayEndWork = false;
  private decidingQuit = false;
  private hungTimer: NodeJS.Timeout | undefined;
  /** Since when a quit waits for a page that can ask. */
  private waitingSince: number | undefined;
  private page: Promise<string> | undefined;
  private lost: ShellWindow | undefined;
  private reopenings = 0;
  private reopenedAt = 0;

  constructor(
    private readonly shell: Shell,
    /** Makes the page reachable and gives its address, once for the whole run. */
    private readonly openPage: () => Promise<string>,
  ) {
    // Nothing is torn down yet: the page can still hold the quit back.
    shell.on('before-quit', () => noteQuit(true));
    shell.on('session-end', () => {
      endForGood();
      this.mayEndWork = true;
    });
  }

  /** The page looks at what runs. Whoever starts the program now must not be sent to one that is about to end. */
  get isDecidingQuit(): boolean {
    return this.decidingQuit;
  }

  /** Starts what draws the window, which takes longer than everything else; the window itself comes later. */
  async warmUp(): Promise<void> {
    await this.shell.warmUp(await this.findPage(), windowOptions(this.shell.facts));
  }

  async ensure(): Promise<ShellWindow> {
    const present = currentWindow();
    if (present) return present;
    const window = this.create();
    await this.load(window);
    return window;
  }

  /**
   * The browser has ended by itself, and with it the window, which comes again as it was. Without a window nobody
   * could use the program: where it can't come, the program ends.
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
        // It had opened, and its own end leads here again.
        if (window.isDestroyed()) return;
        console.error('窗口无法重新打开：', error);
        if (error instanceof NoDisplayError) break;
        await wait(REOPENING_PAUSE_MS);
      }
    }
    this.confirmQuit();
  }

  /** Brings the window before the user, whatever has become of it. */
  async show(): Promise<void> {
    try {
      reveal(await this.ensure());
    } catch (error) {
      console.error('主窗口打开失败：', error);
    }
  }

  /** Whoever types elsewhere, and has asked for nothing, goes on there. */
  comeForward(isAwaited: boolean): void {
    // A question has come of it, which the next start brings forward.
    if (isAwaited) this.decidingQuit = false;
    const window = currentWindow();
    if (window && isAwaited) reveal(window);
    else window?.callAttention();
  }

  requestClose(skipPrompt = false): void {
    const window = currentWindow();
    if (!window) return;
    if (skipPrompt) this.closeRequestPending = false;
    this.skipClosePromptOnce = skipPrompt;
    window.close();
  }

  confirmClose(): void {
    this.requestClose(true);
  }

  cancelClose(): void {
    endForGood();
    this.forgetClose();
  }

  considerQuit(): boolean {
    clearTimeout(this.hungTimer);
    return hasUnseenWorkspace();
  }

  confirmQuit(): void {
    this.considerQuit();
    this.mayEndWork = true;
    // The page's call gets its answer first.
    setImmediate(() => this.exit());
  }

  setClosePromptReady(ready: boolean): void {
    this.closePromptReady = ready;
    // The page shows its frame, and whoever sits before it can work or end the program.
    if (ready) passTrial();
    else this.forgetClose();
    if (ready && this.waitingSince !== undefined) this.exit();
  }

  resumeUnload(): void {
    const pending = this.pendingUnload;
    this.pendingUnload = null;
    if (!pending || pending.window !== currentWindow()) return;
    // The page's call gets its answer first.
    setImmediate(() => {
      if (pending.window !== currentWindow()) return;
      if (pending.action === 'quit') this.confirmQuit();
      else pending.window.contents.reload();
    });
  }

  exit(): void {
    if (!isQuitting()) this.shell.quit();
  }

  restart(): void {
    startAgainAtEnd(this.shell.facts.userData);
    this.exit();
  }

  getRuntimeInfo(): RuntimeInfo {
    const { platform } = this.shell.facts;
    const { trayAvailable } = common;
    return {
      platform,
      trayAvailable,
      closeAction: this.closeAction(),
      backgroundFallback: trayAvailable || platform === 'darwin' ? 'hide' : 'minimize',
    };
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
    window.on('close', (event) => this.onClose(window, event));
    window.on('closed', () => {
      if (this.pendingUnload?.window === window) this.pendingUnload = null;
      if (common.mainWindow === window) common.mainWindow = null;
      this.lost = window;
    });
    window.on('maximize', () => sendToPage('window_event', { type: 'maximize' }));
    window.on('place', (place) => keepWindowPlace(shell.facts.userData, place));
    window.on('unmaximize', () => sendToPage('window_event', { type: 'unmaximize' }));
    window.contents.on('unload-vetoed', () => this.onUnloadVetoed(window));
    window.contents.on('renderer-gone', () => {
      noteCrash();
      this.setClosePromptReady(false);
    });
    window.contents.on('navigation-started', ({ mainFrame, sameDocument }) => {
      // The next document has to say for itself that it can ask; until then the button acts at once.
      if (mainFrame && !sameDocument) this.setClosePromptReady(false);
    });
    return window;
  }

  private onClose(window: ShellWindow, event: CancelableEvent): void {
    const canAsk = this.closePromptReady || hasUnseenWorkspace();
    if (isQuitting() && (this.mayEndWork || !canAsk)) return;
    event.preventDefault();
    if (isQuitting()) {
      noteQuit(false);
      if (this.closePromptReady) this.askAboutWork(window);
      else this.waitForPage();
      return;
    }
    const asksFirst = requireHandle('store').get('app.system.exitTips') !== 1;
    if (this.closePromptReady && !this.skipClosePromptOnce && asksFirst) {
      this.askPage(window);
      return;
    }
    this.closeRequestPending = false;
    this.skipClosePromptOnce = false;
    const { closeAction, backgroundFallback } = this.getRuntimeInfo();
    // The shell finishes this close before the quit closes the window again.
    if (closeAction === QUIT) setImmediate(() => this.exit());
    else if (backgroundFallback === 'hide') window.hide();
    else window.minimize();
  }

  /**
   * One that has crashed comes again with all that runs, and asks, however late. Where none comes nobody can be asked:
   * whoever wants the end says so once more.
   */
  private waitForPage(): void {
    this.waitingSince ??= performance.now();
    if (performance.now() - this.waitingSince > PAGE_LIMIT_MS) this.confirmQuit();
    else console.error('窗口正在恢复，恢复后会询问是否退出。');
  }

  private askAboutWork(window: ShellWindow): void {
    this.waitingSince = undefined;
    this.decidingQuit = true;
    clearTimeout(this.hungTimer);
    this.hungTimer = setTimeout(() => {
      this.decidingQuit = false;
      window.contents.replace();
      reveal(window);
    }, HUNG_AFTER_MS);
    this.hungTimer.unref();
    sendToPage('window_event', { type: 'quit-requested' });
  }

  private askPage(window: ShellWindow): void {
    // A taskbar can close a window that nobody sees.
    if (!window.isVisible() || window.isMinimized()) reveal(window);
    if (this.closeRequestPending) return;
    this.closeRequestPending = true;
    const { closeAction, platform, trayAvailable } = this.getRuntimeInfo();
    sendToPage('window_event', { type: 'close-requested', closeAction, platform, trayAvailable });
  }

  private onUnloadVetoed(window: ShellWindow): void {
    this.pendingUnload = { window, action: isQuitting() ? 'quit' : 'reload' };
    noteQuit(false);
    this.decidingQuit = false;
    this.closeRequestPending = false;
    this.skipClosePromptOnce = false;
    this.mayEndWork = false;
    // The page now asks about its unsaved work, which a hidden window would keep from the user.
    reveal(window);
  }

  private forgetClose(): void {
    this.decidingQuit = false;
    clearTimeout(this.hungTimer);
    this.pendingUnload = null;
    this.closeRequestPending = false;
    this.skipClosePromptOnce = false;
    this.mayEndWork = false;
  }

  private closeAction(): CloseAction {
    const { platform } = this.shell.facts;
    if (!PLATFORMS_WITH_CHOICE.includes(platform)) return QUIT;
    const chosen = requireHandle('store').get(`app.system.closeActionByPlatform.${platform}`);
    return chosen === BACKGROUND ? BACKGROUND : QUIT;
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

function currentWindow(): ShellWindow | null {
  const window = common.mainWindow;
  return window && !window.isDestroyed() ? window : null;
}

function reveal(window: ShellWindow): void {
  if (window.isMinimized()) window.restore();
  if (!window.isVisible()) window.show();
  window.focus();
}
