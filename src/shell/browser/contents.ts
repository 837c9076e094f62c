import { EventEmitter } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { ASK_FOR_CONNECTION, BINDING, CLOSE_HELD, CONNECT, LET_CLOSE } from '../../bridge/setup';
import type { ContentsEvents, ShellContents, ShellFrame } from '../types';
import type { PageSocket } from './page_socket';
import type { DevToolsEvent, DevToolsSession } from './pipe';
import { retryPage } from './retry_page';

/** A page that takes longer than this to answer has hung. */
const HUNG_AFTER_MS = 5000;

const CLOSED = '窗口已关闭';

/**
 * Script that waits until the page has drawn something, since anything else that starts before would delay
 * that. In a hidden window nothing is drawn, so it waits two seconds at most.
 */
const SHOWS_SOMETHING = `new Promise((done) => {
  new PerformanceObserver(done).observe({ type: 'largest-contentful-paint', buffered: true });
  setTimeout(done, 2000);
})`;

class Frame implements ShellFrame {
  constructor(public url: string) {}
}

export interface FrameInfo {
  parentId?: string;
  url: string;
  urlFragment?: string;
  /** Set when the browser shows an error page instead of this address. */
  unreachableUrl?: string;
}

interface ContextInfo {
  id: number;
  origin: string;
  auxData: { frameId: string; isDefault: boolean };
}

/** What a page needs from the shell. */
export interface PageHost {
  /** Opens the window on this address. Its first document may load before the bridge is installed. */
  open(address: string): Promise<DevToolsSession>;
  /**
   * Installs the bridge, which is then in every new document before the page's own scripts, and answers the
   * requests that only the program can.
   */
  preparePage(page: DevToolsSession, address: string): Promise<void>;
  /** Opens the address of another site in the system's browser, since it has no place in this window. */
  openOutside(address: string): void;
  /** Called when every new document will have the bridge. */
  onPrepared(): void;
  /** Called when the page has loaded for the first time. */
  onLoaded(page: DevToolsSession): void;
  /** Whether this window has the keys. */
  hasKeys(): Promise<boolean>;
}

/** True if there is an answer in time, false after `HUNG_AFTER_MS`. */
function isAnswered(answer: Promise<unknown>): Promise<boolean> {
  return Promise.race([answer.then(() => true), wait(HUNG_AFTER_MS, false, { ref: false })]);
}

let lastId = 0;

/** The page of one browser window, driven through the debugging pipe. */
export class BrowserContents extends EventEmitter<ContentsEvents> implements ShellContents {
  readonly id = ++lastId;
  mainFrame: ShellFrame = new Frame('');
  private page: DevToolsSession | undefined;
  /** The address of the program's page. If anything leads the window elsewhere, it comes back here. */
  private home = new URL('about:blank');
  /**
   * The id of the main document's script context, set only while the document is the program's own. No other
   * context gets a connection to the program.
   */
  private mainContext: number | undefined;
  private destroyed = false;
  private loading: { resolve(): void; reject(error: Error): void } | undefined;
  /** The bridge in the main document has asked for its connection. */
  private isBridged = false;
  private isLoaded = false;
  /** The last document has crashed, and the next one replaces it. */
  private hasCrashed = false;
  /** The window shows an address outside of the program's page. */
  private isForeign = false;
  /**
   * The address that the window is about to open. The browser reports it before it asks the page whether it
   * can be left.
   */
  private leavingFor: string | undefined;
  private closeHeld = false;
  private closing: ((closed: boolean) => void)[] = [];
  private hungCheck: Promise<boolean> | undefined;

  constructor(
    private readonly socket: PageSocket,
    private readonly host: PageHost,
    /**
     * Called when something outside the program, such as the desktop, wants to close the window. The page
     * stays until `close` is called.
     */
    private readonly onCloseAsked: () => void,
  ) {
    super();
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  async load(address: string): Promise<void> {
    const page = await this.host.open(address);
    if (this.destroyed) throw new Error(CLOSED);
    this.page = page;
    this.home = new URL(address);
    page.on('event', (event) => this.receive(event));
    page.once('closed', () => this.destroy());
    const loaded = new Promise<void>((resolve, reject) => {
      this.loading = { resolve, reject };
    });
    // The promise is awaited below. Without this line, an earlier failure would count as unhandled.
    loaded.catch(() => {});
    const [, { frameTree }] = await Promise.all([
      this.host.preparePage(page, address),
      page.send<{ frameTree: { frame: FrameInfo } }>('Page.getFrameTree'),
    ]);
    this.host.onPrepared();
    const { url, unreachableUrl } = frameTree.frame;
    // A document that loaded before the bridge was installed shows nothing, and a page that could not be
    // reached may be there now. In both cases the page is loaded again.
    if ((url === address || unreachableUrl) && !this.isBridged)
      await page.send('Page.navigate', { url: address });
    await loaded;
    await page.attempt('Runtime.evaluate', { expression: SHOWS_SOMETHING, awaitPromise: true });
    this.host.onLoaded(page);
  }

  /**
   * Reloads by a script in the page. The browser's own reload is reported before the page has been asked
   * about unsaved work.
   */
  reload(): void {
    void this.page?.attempt('Runtime.evaluate', { expression: 'location.reload()' });
  }

  replaceIfHung(): Promise<boolean> {
    // Only one check runs at a time: a second one would end the new page, too.
    this.hungCheck ??= this.endHungPage().finally(() => {
      this.hungCheck = undefined;
    });
    return this.hungCheck;
  }

  toggleDeveloperTools(): void {
    void this.page?.toggleDeveloperTools();
  }

  send(channel: string, payload: unknown): void {
    if (!this.destroyed) this.socket.send(this.mainFrame, channel, payload);
  }

  /** Closes the window; true once it is gone, false when the page keeps it open for unsaved work. */
  close(): Promise<boolean> {
    if (this.destroyed) return Promise.resolve(true);
    const closed = new Promise<boolean>((settle) => this.closing.push(settle));
    // A window that is only being opened has no unsaved work, so it closes without asking.
    if (!this.page) this.destroy();
    else if (this.closing.length === 1) void this.askPageToClose();
    return closed;
  }

  /** The absolute path of a file object that the page holds in a global variable. */
  async filePath(variable: string): Promise<string> {
    if (!this.page) return '';
    const found = await this.page.send<{ result: { objectId?: string } }>('Runtime.evaluate', {
      expression: `window[${JSON.stringify(variable)}]`,
    });
    const { objectId } = found.result;
    return (await this.page.send<{ path: string }>('DOM.getFileInfo', { objectId })).path;
  }

  private async endHungPage(): Promise<boolean> {
    const { page } = this;
    if (!page || (await isAnswered(page.attempt('Runtime.evaluate', { expression: '0' })))) return false;
    // If the browser itself has hung, it is ended, and the next one opens the window again.
    if (!(await isAnswered(page.attempt('Page.crash')))) await page.pipe.endBrowser();
    return true;
  }

  /**
   * Lets the page close itself, so that it can ask about unsaved work. If it has hung, the window is closed
   * without asking.
   */
  private async askPageToClose(): Promise<void> {
    const { page } = this;
    if (!page) return;
    const letClose = page.attempt('Runtime.evaluate', { expression: `window.${LET_CLOSE}?.()` });
    if (await isAnswered(letClose)) await page.attempt('Page.close');
    else if (!(await isAnswered(page.closeUnasked()))) await page.pipe.endBrowser();
  }

  private receive({ method, params }: DevToolsEvent): void {
    switch (method) {
      case 'Page.frameStartedNavigating':
        if (params.frameId !== this.page?.targetId) return;
        if (!/sameDocument/i.test(String(params.navigationType))) this.leavingFor = String(params.url);
        break;
      case 'Page.frameStoppedLoading':
        if (params.frameId === this.page?.targetId) this.leavingFor = undefined;
        break;
      case 'Page.frameNavigated':
        this.commit(params.frame as FrameInfo);
        break;
      case 'Page.navigatedWithinDocument':
        if (params.frameId !== this.page?.targetId) return;
        (this.mainFrame as Frame).url = params.url as string;
        this.emit('navigated-in-page', this.mainFrame.url);
        break;
      case 'Page.loadEventFired':
        this.isLoaded = this.isBridged;
        if (this.isLoaded) this.loading?.resolve();
        if (this.hasCrashed) void this.takeKeysBack();
        break;
      case 'Page.javascriptDialogOpening':
        void this.refuseDialog(params.type === 'beforeunload');
        break;
      case 'Inspector.targetCrashed':
        this.recover();
        break;
      case 'Runtime.executionContextCreated':
        this.noteContext(params.context as ContextInfo);
        break;
      case 'Runtime.bindingCalled':
        if (params.name !== BINDING || params.executionContextId !== this.mainContext) return;
        if (params.payload === ASK_FOR_CONNECTION) void this.admit();
        if (params.payload === CLOSE_HELD) this.closeHeld = true;
        break;
    }
  }

  /**
   * Loads the page again after it has crashed, instead of leaving the browser's own error page, which leads
   * elsewhere. A document that crashed before it had started would only crash again, so the person gets a
   * page with a button to retry.
   */
  private recover(): void {
    const hadStarted = this.isLoaded;
    this.isBridged = false;
    this.hasCrashed = true;
    this.emit('renderer-gone');
    if (hadStarted) void this.page?.attempt('Page.reload');
    else void this.page?.attempt('Page.navigate', { url: retryPage(this.home.href) });
  }

  /**
   * Gives the new document the keys. The browser would leave them with the crashed page until somebody
   * clicks.
   */
  private async takeKeysBack(): Promise<void> {
    this.hasCrashed = false;
    // Only if this window has the keys already: otherwise a person who works in another window would lose
    // them.
    if (await this.host.hasKeys()) await this.page?.attempt('Page.bringToFront');
  }

  private commit({ parentId, url, urlFragment = '', unreachableUrl }: FrameInfo): void {
    if (parentId) return;
    this.leavingFor = undefined;
    // Only now has the last document been left for certain.
    this.emit('navigation-started', { mainFrame: true, sameDocument: false });
    this.mainFrame = new Frame(url + urlFragment);
    this.isBridged = false;
    this.isLoaded = false;
    this.closeHeld = false;
    if (unreachableUrl) this.loading?.reject(new Error(`无法打开 ${unreachableUrl}`));
    const shown = unreachableUrl ?? url;
    this.isForeign = new URL(shown).origin !== this.home.origin && shown !== retryPage(this.home.href);
    this.emit('committed', this.mainFrame.url);
  }

  private noteContext({ id, origin, auxData }: ContextInfo): void {
    if (!auxData.isDefault || auxData.frameId !== this.page?.targetId) return;
    this.mainContext = origin === this.home.origin ? id : undefined;
    // Leads the window back to the program's page. Earlier than this, the browser would drop the navigation,
    // because it is still installing the document.
    if (this.isForeign) void this.page?.attempt('Page.navigate', { url: this.home.href });
  }

  /**
   * Answers every dialog of the browser at once, so that none is seen and none stops the page. To refuse the
   * question before leaving means that the page stays, which is what the page wants. A page of another site
   * is left without a say.
   */
  private async refuseDialog(isVeto: boolean): Promise<void> {
    // These are read first, since the browser forgets where it was going as soon as it has its answer.
    const { closeHeld, leavingFor } = this;
    this.closeHeld = false;
    // The dialog is answered quickly: while it is open, the browser brings back a window that is hidden or
    // minimised.
    await this.page?.attempt('Page.handleJavaScriptDialog', { accept: isVeto && this.isForeign });
    if (!isVeto || this.isForeign) return;
    if (closeHeld) {
      // The document may have been replaced since the last one agreed to close, so this one is asked, too.
      if (this.closing.length > 0) void this.askPageToClose();
      else if (leavingFor) this.leaveByPage(leavingFor);
      else this.onCloseAsked();
    } else {
      this.settleClosing(false);
      this.emit('unload-vetoed');
    }
  }

  /**
   * Lets the page carry out a navigation that was started without it, by a reload of the developer tools or
   * by a frame of another site. The bridge has held that back like a close. Now the page does it itself, and
   * can first ask about unsaved work.
   */
  private leaveByPage(address: string): void {
    if (new URL(address).origin === this.home.origin) this.reload();
    else this.host.openOutside(address);
  }

  private async admit(): Promise<void> {
    this.isBridged = true;
    const contextId = this.mainContext;
    const address = await this.socket.admit({ contents: this, frame: this.mainFrame });
    await this.page?.attempt('Runtime.evaluate', {
      contextId,
      expression: `${CONNECT}(${JSON.stringify(address)})`,
      // Without a gesture of the person, the browser wouldn't let the page hold back a close.
      userGesture: true,
    });
  }

  private settleClosing(closed: boolean): void {
    for (const settle of this.closing.splice(0)) settle(closed);
  }

  private destroy(): void {
    this.destroyed = true;
    this.emit('destroyed');
    this.settleClosing(true);
    // This comes last: if the program ends together with its window, it has ended before the failed start
    // could be reported.
    this.loading?.reject(new Error(CLOSED));
  }
}
