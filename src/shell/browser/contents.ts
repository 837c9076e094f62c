import { EventEmitter } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { ASK_FOR_CONNECTION, BINDING, CLOSE_HELD, CONNECT, LET_CLOSE } from '../../bridge/setup';
import type { ContentsEvents, ShellContents, ShellFrame } from '../types';
import type { PageSocket } from './page_socket';
import type { DevToolsEvent, DevToolsSession } from './pipe';
import { retryPage } from './retry_page';

/** A page that gives no answer for longer has hung. */
const HUNG_AFTER_MS = 5000;

const CLOSED = '窗口已关闭';

/** Whatever else starts ahead of the first picture holds it up. A window out of sight has none. */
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
  /** Set when the browser shows an error page in this one's place. */
  unreachableUrl?: string;
}

interface ContextInfo {
  id: number;
  origin: string;
  auxData: { frameId: string; isDefault: boolean };
}

/** Where a page comes from. */
export interface PageHost {
  /** Opens the window on this address; its document may come before the bridge does. */
  open(address: string): Promise<DevToolsSession>;
  /** Puts the bridge ahead of every document that is yet to come, and answers what only the program can. */
  preparePage(page: DevToolsSession, address: string): Promise<void>;
  /** Some site's address, which has no place in this window. */
  openOutside(address: string): void;
  /** Every document that comes from now on has the bridge. */
  onPrepared(): void;
  /** The page has loaded for the first time. */
  onLoaded(page: DevToolsSession): void;
  /** What somebody types now goes to this window. */
  hasKeys(): Promise<boolean>;
}

/** False for what has not answered in time. */
function isAnswered(answer: Promise<unknown>): Promise<boolean> {
  return Promise.race([answer.then(() => true), wait(HUNG_AFTER_MS, false, { ref: false })]);
}

let lastId = 0;

/** The page of one browser window, driven through the debugging pipe. */
export class BrowserContents extends EventEmitter<ContentsEvents> implements ShellContents {
  readonly id = ++lastId;
  mainFrame: ShellFrame = new Frame('');
  private page: DevToolsSession | undefined;
  /** The program's page, to which the window comes back from wherever it has been led. */
  private home = new URL('about:blank');
  /** The script context of the main document while that is ours; nothing else gets the program's connection. */
  private mainContext: number | undefined;
  private destroyed = false;
  private loading: { resolve(): void; reject(error: Error): void } | undefined;
  /** The main document has the bridge. */
  private isBridged = false;
  private isLoaded = false;
  /** The next document comes in place of one that has crashed. */
  private hasCrashed = false;
  /** The window has been led away from the program's page. */
  private isForeign = false;
  /** Where the window is being led, by the page or past it: the browser begins before it asks the page. */
  private leavingFor: string | undefined;
  private closeHeld = false;
  private closing: ((closed: boolean) => void)[] = [];
  private hungCheck: Promise<boolean> | undefined;

  constructor(
    private readonly socket: PageSocket,
    private readonly host: PageHost,
    /** Somebody outside the program wants the window closed; the page stays until `close` is called. */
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
    // Waited for below; until then its failure is nobody's.
    loaded.catch(() => {});
    const [, { frameTree }] = await Promise.all([
      this.host.preparePage(page, address),
      page.send<{ frameTree: { frame: FrameInfo } }>('Page.getFrameTree'),
    ]);
    this.host.onPrepared();
    const { url, unreachableUrl } = frameTree.frame;
    // A document that came before its bridge shows nothing, and one that could not be reached may be there now.
    if ((url === address || unreachableUrl) && !this.isBridged)
      await page.send('Page.navigate', { url: address });
    await loaded;
    await page.attempt('Runtime.evaluate', { expression: SHOWS_SOMETHING, awaitPromise: true });
    this.host.onLoaded(page);
  }

  /** Asked of the page itself: the browser's own reload is announced before the page has let go. */
  reload(): void {
    void this.page?.attempt('Runtime.evaluate', { expression: 'location.reload()' });
  }

  replaceIfHung(): Promise<boolean> {
    // Two at once would end the next page, too.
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

  /** True once the page has let go and its window is gone, false when it has unsaved work to settle. */
  close(): Promise<boolean> {
    if (this.destroyed) return Promise.resolve(true);
    const closed = new Promise<boolean>((settle) => this.closing.push(settle));
    // Nobody has anything to say yet in a window that is only being opened.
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
    // Where the browser itself has hung, the next one brings the window.
    if (!(await isAnswered(page.attempt('Page.crash')))) await page.pipe.endBrowser();
    return true;
  }

  /** One that has hung is closed unasked. */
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
   * In place of the browser's own page about it, which leads elsewhere. A document that dies before it has
   * started would only do so again: the person says when.
   */
  private recover(): void {
    const hadStarted = this.isLoaded;
    this.isBridged = false;
    this.hasCrashed = true;
    this.emit('renderer-gone');
    if (hadStarted) void this.page?.attempt('Page.reload');
    else void this.page?.attempt('Page.navigate', { url: retryPage(this.home.href) });
  }

  /** Within the browser they are still with the page that has gone, until somebody clicks. */
  private async takeKeysBack(): Promise<void> {
    this.hasCrashed = false;
    // Whoever works in another window would lose them to this one.
    if (await this.host.hasKeys()) await this.page?.attempt('Page.bringToFront');
  }

  private commit({ parentId, url, urlFragment = '', unreachableUrl }: FrameInfo): void {
    if (parentId) return;
    this.leavingFor = undefined;
    // Only now is it certain that the last document has let go, and that this one comes.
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
    // Not before: the browser drops a navigation that comes while it still puts a document in its place.
    if (this.isForeign) void this.page?.attempt('Page.navigate', { url: this.home.href });
  }

  /**
   * No dialog of the browser's own is ever seen, nor may one stop the page. Refusing the one for
   * leaving is also what a veto means: the page stays. A foreign one has no say in it.
   */
  private async refuseDialog(isVeto: boolean): Promise<void> {
    // The browser forgets where it was going as soon as it has its answer.
    const { closeHeld, leavingFor } = this;
    this.closeHeld = false;
    // While its question stands, the browser brings a window that is hidden or minimised back at once.
    await this.page?.attempt('Page.handleJavaScriptDialog', { accept: isVeto && this.isForeign });
    if (!isVeto || this.isForeign) return;
    if (closeHeld) {
      // A document that has come since the last one let go must be told as well.
      if (this.closing.length > 0) void this.askPageToClose();
      else if (leavingFor) this.leaveByPage(leavingFor);
      else this.onCloseAsked();
    } else {
      this.settleClosing(false);
      this.emit('unload-vetoed');
    }
  }

  /**
   * The developer tools reload past the page, and a frame of another site can lead the whole window away. The
   * bridge has held that like a close; now the page does it itself, with its own say about unsaved work.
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
      // A page that nobody has touched yet could not hold back a close.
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
    // Last, so that a program that ends with its window does so before its start can be called a failure.
    this.loading?.reject(new Error(CLOSED));
  }
}
