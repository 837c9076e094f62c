import { hasUnseenWorkspace } from '../class/page_document/workspace';
import { common, requireHandle, sendToPage } from '../common/common';
import { isQuitting, noteQuit } from '../common/quit';
import { endForGood, startAgainAtEnd } from '../common/restart';
import type { CancelableEvent, Shell, ShellWindow } from '../shell/types';
import type { RuntimeInfo, WindowControl } from '../types/window_control';
import { reveal } from './reveal';
import { passTrial } from './trial';

/** What the close button does: end the program, or keep it running out of sight. */
type CloseAction = 0 | 1;
const QUIT = 0;
const BACKGROUND = 1;

/** A page that has crashed is back within a second or two, on a busy machine in ten times as much. */
const PAGE_LIMIT_MS = 20_000;

const PLATFORMS_WITH_CHOICE: string[] = ['win32', 'darwin', 'linux'];

/**
 * The talk with the window's page when the window is to close or the program to end: the page may ask the person
 * first, and may hold an unload back while it has unsaved work.
 */
export class ClosingTalk implements WindowControl {
  /** The page shows its frame, and can ask. */
  private isPageReady = false;
  /** The page asks what the close button is to do. */
  private isAskingAboutClose = false;
  /** What the page has held back because of unsaved work. */
  private heldUnload: { window: ShellWindow; action: 'quit' | 'reload' } | null = null;
  /** Whatever runs may end with the program. */
  private mayEndWork = false;
  private decidingQuit = false;
  /** Since when a quit waits for a page that can ask. */
  private waitingSince: number | undefined;

  constructor(private readonly shell: Shell) {
    // Nothing is torn down yet: the page can still hold the quit back.
    shell.on('before-quit', () => noteQuit(true));
    shell.on('session-end', () => {
      endForGood();
      this.mayEndWork = true;
    });
  }

  /** To be called with every new window. */
  follow(window: ShellWindow): void {
    const { contents } = window;
    window.on('close', (event) => this.onClose(window, event));
    window.on('closed', () => {
      if (this.heldUnload?.window === window) this.heldUnload = null;
    });
    contents.on('unload-vetoed', () => this.onUnloadVetoed(window));
    contents.on('renderer-gone', () => this.setClosePromptReady(false));
    contents.on('navigation-started', ({ mainFrame, sameDocument }) => {
      // The next document has to say for itself that it can ask; until then the button acts at once.
      if (mainFrame && !sameDocument) this.setClosePromptReady(false);
    });
  }

  /** The page looks at what runs. Whoever starts the program now must not be sent to one that is about to end. */
  get isDecidingQuit(): boolean {
    return this.decidingQuit;
  }

  /** Whoever types elsewhere, and has asked for nothing, goes on there. */
  comeForward(isAwaited: boolean): void {
    // A question has come of it, which the next start brings forward.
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
    // The page's call gets its answer first.
    setImmediate(() => this.exit());
  }

  setClosePromptReady(ready: boolean): void {
    this.isPageReady = ready;
    // Whoever sits before the page can work now, or end the program.
    if (ready) passTrial();
    else this.forgetClose();
    if (ready && this.waitingSince !== undefined) this.exit();
  }

  resumeUnload(): void {
    const held = this.heldUnload;
    this.heldUnload = null;
    if (!held || held.window !== common.mainWindow) return;
    // The page's call gets its answer first.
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
    // The shell finishes the close that has led here before the quit closes the window again.
    if (closeAction === QUIT) setImmediate(() => this.exit());
    else if (backgroundFallback === 'hide') window.hide();
    else window.minimize();
  }

  /**
   * A quit meets a page that has crashed: it comes again with all that runs, and asks, however late. Where none comes
   * nobody can be asked: whoever wants the end says so once more.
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
    // The next page shows all that runs, and can ask when the person says once more that the program is to end.
    this.cancelClose();
    this.comeForward(true);
  }

  private askAboutClose(window: ShellWindow): void {
    // A taskbar can close a window that nobody sees.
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
    // The page now asks about its unsaved work, which a hidden window would keep from the person.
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
