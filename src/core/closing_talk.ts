import { hasUnseenWorkspace } from '../class/page_document/workspace';
import { common, requireHandle, sendToPage } from '../common/common';
import { isQuitting, noteQuit } from '../common/quit';
import { endForGood, startAgainAtEnd } from '../common/restart';
import type { CancelableEvent, Shell, ShellWindow } from '../shell/types';
import type { RuntimeInfo, WindowControl } from '../types/window_control';
import { reveal } from './reveal';
import { passTrial } from './trial';

/** What the close button does: end the program, or keep it running in the background. */
type CloseAction = 0 | 1;
const QUIT = 0;
const BACKGROUND = 1;

/**
 * The longest wait for a page that has crashed. It is usually back within a second or two, on a busy machine
 * in ten times as much.
 */
const PAGE_LIMIT_MS = 20_000;

const PLATFORMS_WITH_CHOICE: string[] = ['win32', 'darwin', 'linux'];

/**
 * Decides with the page what happens when the window is to close or the program to end. The page may ask the
 * person first, and may refuse to unload while it has unsaved work.
 */
export class ClosingTalk implements WindowControl {
  /** True while the page shows its frame and can ask questions. */
  private isPageReady = false;
  /** True while the page asks what the close button should do. */
  private isAskingAboutClose = false;
  /** The unload that the page has refused because of unsaved work. */
  private heldUnload: { window: ShellWindow; action: 'quit' | 'reload' } | null = null;
  /** True once running work may end with the program. */
  private mayEndWork = false;
  private decidingQuit = false;
  /** The time since when a quit has been waiting for a page that can ask. */
  private waitingSince: number | undefined;

  constructor(private readonly shell: Shell) {
    // Nothing has been closed yet, so the page can still stop the quit.
    shell.on('before-quit', () => noteQuit(true));
    shell.on('session-end', () => {
      endForGood();
      this.mayEndWork = true;
    });
  }

  /** Call this with every new window. */
  follow(window: ShellWindow): void {
    const { contents } = window;
    window.on('close', (event) => this.onClose(window, event));
    window.on('closed', () => {
      if (this.heldUnload?.window === window) this.heldUnload = null;
    });
    contents.on('unload-vetoed', () => this.onUnloadVetoed(window));
    contents.on('renderer-gone', () => this.setClosePromptReady(false));
    contents.on('navigation-started', ({ mainFrame, sameDocument }) => {
      // The next document has to report that it can ask. Until then the close button acts at once.
      if (mainFrame && !sameDocument) this.setClosePromptReady(false);
    });
  }

  /**
   * True while the page checks for running work before a quit. A second start of the program must not be sent
   * to this one then, since it may be about to end.
   */
  get isDecidingQuit(): boolean {
    return this.decidingQuit;
  }

  /**
   * Shows the window if the person waits for it. Otherwise it only calls for attention, so that they can go
   * on typing elsewhere.
   */
  comeForward(isAwaited: boolean): void {
    // The page has a question for the person. The next start of the program then shows this window.
    if (isAwaited) this.decidingQuit = false;
    const window = common.mainWindow;
    if (window && isAwaited) reveal(window);
    else window?.callAttention();
  }

  requestClose(): void {
    common.mainWindow?.close();
  }

  confirmClose(): void {
    if (common.mainWindow) this.closeAsChosen(common.mainWindow);
  }

  cancelClose(): void {
    endForGood();
    this.forgetClose();
  }

  confirmQuit(): void {
    this.mayEndWork = true;
    // The page's call is answered first.
    setImmediate(() => this.exit());
  }

  setClosePromptReady(ready: boolean): void {
    this.isPageReady = ready;
    // The page works, so the new build has passed its trial.
    if (ready) passTrial();
    else this.forgetClose();
    if (ready && this.waitingSince !== undefined) this.exit();
  }

  resumeUnload(): void {
    const held = this.heldUnload;
    this.heldUnload = null;
    if (!held || held.window !== common.mainWindow) return;
    // The page's call is answered first.
    setImmediate(() => {
      if (held.window !== common.mainWindow) return;
      if (held.action === 'quit') this.confirmQuit();
      else held.window.contents.reload();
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

  private onClose(window: ShellWindow, event: CancelableEvent): void {
    const canAsk = this.isPageReady || hasUnseenWorkspace();
    if (isQuitting() && (this.mayEndWork || !canAsk)) return;
    event.preventDefault();
    if (isQuitting()) {
      noteQuit(false);
      if (this.isPageReady) void this.askAboutWork(window);
      else this.waitForPage();
      return;
    }
    const asksFirst = requireHandle('store').get('app.system.exitTips') !== 1;
    if (this.isPageReady && asksFirst) this.askAboutClose(window);
    else this.closeAsChosen(window);
  }

  private closeAsChosen(window: ShellWindow): void {
    this.isAskingAboutClose = false;
    const { closeAction, backgroundFallback } = this.getRuntimeInfo();
    // The quit closes the window again, so the shell has to finish the present close first.
    if (closeAction === QUIT) setImmediate(() => this.exit());
    else if (backgroundFallback === 'hide') window.hide();
    else window.minimize();
  }

  /**
   * Called when the program is to quit while the page has crashed. The page comes back with all running work,
   * and then asks, however late that is. If no page comes back within the limit, the next request to quit
   * ends the program.
   */
  private waitForPage(): void {
    this.waitingSince ??= performance.now();
    if (performance.now() - this.waitingSince > PAGE_LIMIT_MS) this.confirmQuit();
    else console.error('窗口正在恢复，恢复后会询问是否退出。');
  }

  private async askAboutWork(window: ShellWindow): Promise<void> {
    this.waitingSince = undefined;
    this.decidingQuit = true;
    this.isAskingAboutClose = false;
    sendToPage('window_event', { type: 'quit-requested', isUnseen: hasUnseenWorkspace() });
    if (!(await window.contents.replaceIfHung())) return;
    // The page had hung. The next one shows all running work, and can ask when the person quits again.
    this.cancelClose();
    this.comeForward(true);
  }

  private askAboutClose(window: ShellWindow): void {
    // A hidden window can be closed from the taskbar.
    if (!window.isVisible() || window.isMinimized()) reveal(window);
    if (this.isAskingAboutClose) return;
    this.isAskingAboutClose = true;
    const { closeAction, platform, trayAvailable } = this.getRuntimeInfo();
    sendToPage('window_event', { type: 'close-requested', closeAction, platform, trayAvailable });
  }

  private onUnloadVetoed(window: ShellWindow): void {
    this.heldUnload = { window, action: isQuitting() ? 'quit' : 'reload' };
    noteQuit(false);
    this.decidingQuit = false;
    this.isAskingAboutClose = false;
    this.mayEndWork = false;
    // The page now asks about its unsaved work, and in a hidden window nobody would see that.
    reveal(window);
  }

  private forgetClose(): void {
    this.decidingQuit = false;
    this.heldUnload = null;
    this.isAskingAboutClose = false;
    this.mayEndWork = false;
  }

  private closeAction(): CloseAction {
    const { platform } = this.shell.facts;
    if (!PLATFORMS_WITH_CHOICE.includes(platform)) return QUIT;
    const chosen = requireHandle('store').get(`app.system.closeActionByPlatform.${platform}`);
    return chosen === BACKGROUND ? BACKGROUND : QUIT;
  }
}
