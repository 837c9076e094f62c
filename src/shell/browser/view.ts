import { EventEmitter } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { SITE_BINDING, SITE_ENTERED } from '../../bridge/setup';
import type { SystemView } from '../system/window';
import type { ShellView, ViewBounds, ViewEvents } from '../types';
import type { FrameInfo } from './contents';
import { bridgeCode } from './first_page';
import type { DevToolsEvent, DevToolsSession } from './pipe';
import type { ViewLogin } from './view_proxy';

/** The name of the script world in which the program's scripts run, out of the site's reach. */
const GUARD = 'guard';
/** A site that takes longer than this to answer has hung, and couldn't save anything. */
const HUNG_AFTER_MS = 2000;
/** An address that is answered without content, so that the site stays on its page when it is led there. */
const NOWHERE = 'https://nowhere.invalid/';
/** Script that tells whether the window has no page, and no other page has written one into it. */
const IS_EMPTY = "location.href === 'about:blank' && !document.body?.hasChildNodes()";

/**
 * Events about a frame: with the first ones it is about to leave its page, with the second ones it has
 * arrived, stays after all, or is gone.
 */
const LEAVING = ['Page.frameRequestedNavigation', 'Page.frameStartedNavigating'];
const SETTLED = ['Page.frameClearedScheduledNavigation', 'Page.frameStoppedLoading', 'Page.frameDetached'];
/** Events that say that a frame has a new document, or that another page is writing one into it. */
const ARRIVED = ['Page.frameNavigated', 'Page.documentOpened'];

interface AttachedFrame {
  sessionId: string;
  targetInfo: { targetId: string };
}

interface DownloadProgress {
  guid: string;
  receivedBytes: number;
  totalBytes: number;
  state: 'inProgress' | 'completed' | 'canceled';
}

/** Prepares a page that hasn't loaded its first document yet, and lets it continue. */
export async function prepareView(page: DevToolsSession, login: ViewLogin): Promise<DevToolsSession> {
  page.on('event', ({ method, params: { requestId, request, authChallenge } }) => {
    if (method === 'Fetch.requestPaused') {
      const isNowhere = (request as { url: string }).url === NOWHERE;
      if (isNowhere) void page.attempt('Fetch.fulfillRequest', { requestId, responseCode: 204 });
      else void page.attempt('Fetch.continueRequest', { requestId });
    }
    if (method !== 'Fetch.authRequired') return;
    // When the site itself asks for a login, the person enters it.
    const isProxy = (authChallenge as { source: string }).source === 'Proxy';
    const authChallengeResponse = isProxy
      ? { response: 'ProvideCredentials', ...login }
      : { response: 'Default' };
    void page.attempt('Fetch.continueWithAuth', { requestId, authChallengeResponse });
  });
  // Waits for all answers: if the page navigated before, the browser would forget some of these settings.
  await Promise.all([
    // The program's proxy ends the TLS connection with a certificate of its own. It has checked the site's
    // certificate itself.
    page.attempt('Security.setIgnoreCertificateErrors', { ignore: true }),
    page.attempt('Fetch.enable', { handleAuthRequests: true }),
    begin(page),
  ]);
  return page;
}

/** Installs the program's scripts in a frame, so that they run before the site's own. */
async function begin(frame: DevToolsSession, runImmediately = false): Promise<void> {
  const addScript = (call: string, worldName?: string) => {
    const source = `(() => { ${bridgeCode()}; kvBridge.${call}(); })();`;
    return frame.attempt('Page.addScriptToEvaluateOnNewDocument', { source, worldName, runImmediately });
  };
  frame.on('event', ({ method, params }) => {
    if (method === 'Target.attachedToTarget') beginWithin(frame, params as unknown as AttachedFrame);
  });
  await Promise.all([
    frame.attempt('Page.enable'),
    frame.attempt('Runtime.enable'),
    frame.attempt('Runtime.addBinding', { name: SITE_BINDING, executionContextName: GUARD }),
    addScript('guardSite', GUARD),
    addScript('replaceSiteHabits'),
    frame.attempt('Target.setAutoAttach', {
      ...{ autoAttach: true, waitForDebuggerOnStart: true, flatten: true },
      filter: [{ type: 'iframe' }],
    }),
    frame.attempt('Runtime.runIfWaitingForDebugger'),
  ]);
}

/**
 * Prepares a frame that the browser runs in a process of its own, such as one of another site. Keys that are
 * pressed in it don't reach the page around it.
 */
function beginWithin(outer: DevToolsSession, { sessionId, targetInfo }: AttachedFrame): void {
  const frame = outer.pipe.openSession(sessionId, targetInfo.targetId);
  frame.on('event', (event) => {
    if (['Runtime.bindingCalled', ...LEAVING, ...SETTLED].includes(event.method)) outer.emit('event', event);
  });
  // The frame's document may have loaded already, so the scripts also run at once.
  void begin(frame, true);
}

/** A site in a browser window of its own, which lies over the program's window. */
export class BrowserView extends EventEmitter<ViewEvents> implements ShellView {
  readonly closed: Promise<void>;
  isShown = false;
  /** The first page of the site has loaded. */
  private hasPage = false;
  private isEmptyPageForgotten = false;
  /** A dialog of the site is open, or the browser's question whether to leave the page. */
  private isAsking = false;
  /** The ids of the frames that are about to leave their page. */
  private readonly leavingFrames = new Set<unknown>();
  /** The names of files that are being downloaded, by the browser's ids. */
  private readonly downloads = new Map<string, string>();

  constructor(
    private readonly page: DevToolsSession,
    private readonly system: SystemView,
    public bounds: ViewBounds,
  ) {
    super();
    page.on('event', (event) => this.receive(event));
    this.closed = new Promise((closed) => page.once('closed', closed));
    void this.closed.then(() => system.end());
  }

  /** Loads the first page. */
  async open(address: string): Promise<void> {
    // Deletes the data of an earlier view with the same folder. It may still be there, because the browser
    // keeps it as long as a question about saving a file is open.
    const { origin } = new URL(address);
    await Promise.all([
      this.page.attempt('Network.clearBrowserCookies'),
      this.page.attempt('Storage.clearDataForOrigin', { origin, storageTypes: 'all' }),
    ]);
    await this.page.attempt('Page.navigate', { url: address });
    // The browser has learnt the proxy's login with the first request, so requests needn't be paused any
    // more.
    await this.page.attempt('Fetch.disable');
  }

  /** Sends the present address as an event, for a listener that came after the first page. */
  async tellAddress(): Promise<void> {
    let hasMoved = false;
    this.once('moved', () => {
      hasMoved = true;
    });
    const found = await this.page.attempt<{ frameTree: { frame: FrameInfo } }>('Page.getFrameTree');
    // If the browser sends an event right after its answer, the event is handled first, and has the newer
    // address.
    if (found && !hasMoved) this.noteAddress(found.frameTree.frame);
  }

  show(): void {
    this.isShown = true;
    this.system.show();
  }

  hide(): void {
    this.isShown = false;
    this.system.hide();
  }

  focus(): void {
    this.system.focus();
  }

  setBounds(bounds: ViewBounds): void {
    this.bounds = bounds;
    this.system.setBounds(bounds);
  }

  reload(ignoreCache: boolean): void {
    void this.page.attempt('Page.reload', { ignoreCache });
  }

  async picture(): Promise<string> {
    const { data } = await this.page.send<{ data: string }>('Page.captureScreenshot', { format: 'png' });
    return `data:image/png;base64,${data}`;
  }

  /**
   * Whether the site would ask before it is left. To find out, it is led to `NOWHERE`: it then does what it
   * does before leaving, but stays on its page.
   */
  async hasUnsaved(): Promise<boolean> {
    if (!this.hasPage) return false;
    // While a dialog is open, the site can't answer.
    if (this.isAsking) return true;
    const { page } = this;
    let isKept = false;
    const refuse = ({ method, params }: DevToolsEvent) => {
      if (method !== 'Page.javascriptDialogOpening' || params.type !== 'beforeunload') return;
      isKept = true;
      // The browser's question is refused. The program asks the person in its own words.
      void page.attempt('Page.handleJavaScriptDialog', { accept: false });
    };
    page.on('event', refuse);
    await page.attempt('Fetch.enable', { patterns: [{ urlPattern: NOWHERE }] });
    const answered = page.attempt('Page.navigate', { url: NOWHERE }).then(() => {
      page.off('event', refuse);
      void page.attempt('Fetch.disable');
    });
    await Promise.race([answered, this.closed, wait(HUNG_AFTER_MS, undefined, { ref: false })]);
    return isKept;
  }

  /**
   * Closes the view without asking the site. It is hidden first, since the browser takes a second to close a
   * page that hangs.
   */
  destroy(): Promise<void> {
    this.hide();
    return this.page.closeUnasked();
  }

  private noteAddress({ parentId, url, urlFragment = '', unreachableUrl }: FrameInfo): void {
    if (parentId || url.startsWith('data:')) return;
    this.hasPage = true;
    void this.forgetEmptyPage();
    this.emit('moved', unreachableUrl ?? url + urlFragment);
  }

  /**
   * Removes the empty page before the first one from the history, so that nobody can go back to it. While a
   * page is just beginning, this fails and is tried again.
   */
  private async forgetEmptyPage(): Promise<void> {
    if (!this.hasPage || this.isEmptyPageForgotten) return;
    this.isEmptyPageForgotten = (await this.page.attempt('Page.resetNavigationHistory')) !== null;
  }

  /**
   * Handles a dialog of the site. The question before leaving a page is the browser's own, and is left to the
   * person when a frame really leaves. Otherwise the window is about to close: then it is refused, and the
   * program asks.
   */
  private noteQuestion(isBeforeLeaving: boolean): void {
    this.isAsking = !isBeforeLeaving || this.leavingFrames.size > 0;
    if (this.isAsking) return;
    void this.page
      .attempt('Page.handleJavaScriptDialog', { accept: false })
      .then(() => this.emit('close-held'));
  }

  /**
   * Closes a window without content. A link that opens a new window may lead to a download, and leaves the
   * window empty.
   */
  private async closeIfEmpty(): Promise<void> {
    const told = await this.page.attempt<{ result: { value?: unknown } }>('Runtime.evaluate', {
      expression: IS_EMPTY,
    });
    if (told?.result.value === true) await this.page.closeUnasked();
  }

  private noteDownload({ guid, receivedBytes, totalBytes, state }: DownloadProgress): void {
    const name = this.downloads.get(guid);
    if (name === undefined) return;
    const isRunning = state === 'inProgress';
    if (!isRunning) this.downloads.delete(guid);
    const told = isRunning ? 'running' : state === 'completed' ? 'saved' : 'ended';
    this.emit('download', { id: guid, name, state: told, received: receivedBytes, total: totalBytes });
    if (this.downloads.size === 0) void this.closeIfEmpty();
  }

  private receive({ method, params }: DevToolsEvent): void {
    if (LEAVING.includes(method)) this.leavingFrames.add(params.frameId);
    else if (SETTLED.includes(method)) this.leavingFrames.delete(params.frameId);
    else if (method === 'Page.javascriptDialogOpening') this.noteQuestion(params.type === 'beforeunload');
    else if (method === 'Page.javascriptDialogClosed') this.isAsking = false;
    else if (method === 'Page.loadEventFired') void this.forgetEmptyPage();
    else if (method === 'Page.downloadWillBegin')
      this.downloads.set(String(params.guid), String(params.suggestedFilename));
    else if (method === 'Page.downloadProgress') this.noteDownload(params as unknown as DownloadProgress);
    else if (ARRIVED.includes(method)) this.noteAddress(params.frame as FrameInfo);
    else if (method === 'Page.navigatedWithinDocument') {
      if (params.frameId === this.page.targetId) this.emit('moved', String(params.url));
    } else if (method === 'Runtime.bindingCalled' && params.name === SITE_BINDING) {
      if (params.payload === SITE_ENTERED) this.emit('entered');
      else this.emit('left', params.payload === 'back');
    }
  }
}
