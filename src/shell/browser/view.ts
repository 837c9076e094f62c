import { EventEmitter } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { SITE_BINDING, SITE_ENTERED } from '../../bridge/setup';
import type { SystemView } from '../system/window';
import type { ShellView, ViewBounds, ViewEvents } from '../types';
import type { FrameInfo } from './contents';
import { bridgeCode } from './first_page';
import type { DevToolsEvent, DevToolsSession } from './pipe';
import type { ViewLogin } from './view_proxy';

/** The world of a page's scripts that the site can't reach. */
const GUARD = 'guard';
/** A site that says nothing for longer has hung, and can save nothing. */
const HUNG_AFTER_MS = 2000;
/** Has no content, which leaves the page before it in its place. */
const NOWHERE = 'https://nowhere.invalid/';
/** No page has come, and nobody has written one. */
const IS_EMPTY = "location.href === 'about:blank' && !document.body?.hasChildNodes()";

/** Each names a frame: it begins to be led elsewhere, or is there, stays after all, or has gone. */
const LEAVING = ['Page.frameRequestedNavigation', 'Page.frameStartedNavigating'];
const SETTLED = ['Page.frameClearedScheduledNavigation', 'Page.frameStoppedLoading', 'Page.frameDetached'];
/** A frame has another document, or another page writes one into it. */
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

/** Readies a page that still waits for its first document, and lets it begin. */
export async function prepareView(page: DevToolsSession, login: ViewLogin): Promise<DevToolsSession> {
  page.on('event', ({ method, params: { requestId, request, authChallenge } }) => {
    if (method === 'Fetch.requestPaused') {
      const isNowhere = (request as { url: string }).url === NOWHERE;
      if (isNowhere) void page.attempt('Fetch.fulfillRequest', { requestId, responseCode: 204 });
      else void page.attempt('Fetch.continueRequest', { requestId });
    }
    if (method !== 'Fetch.authRequired') return;
    // A site that asks for a login itself has it from the person.
    const isProxy = (authChallenge as { source: string }).source === 'Proxy';
    const authChallengeResponse = isProxy
      ? { response: 'ProvideCredentials', ...login }
      : { response: 'Default' };
    void page.attempt('Fetch.continueWithAuth', { requestId, authChallengeResponse });
  });
  // A page that went elsewhere before they are answered would forget some of them.
  await Promise.all([
    // Its proxy ends TLS, and has checked the site's own certificate.
    page.attempt('Security.setIgnoreCertificateErrors', { ignore: true }),
    page.attempt('Fetch.enable', { handleAuthRequests: true }),
    begin(page),
  ]);
  return page;
}

/** Our scripts are there before the site's own. */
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

/** A frame of another site, or one that may do little, runs apart, and its keys reach nobody outside of it. */
function beginWithin(outer: DevToolsSession, { sessionId, targetInfo }: AttachedFrame): void {
  const frame = outer.pipe.openSession(sessionId, targetInfo.targetId);
  frame.on('event', (event) => {
    if (['Runtime.bindingCalled', ...LEAVING, ...SETTLED].includes(event.method)) outer.emit('event', event);
  });
  // Its document may be there already.
  void begin(frame, true);
}

/** A site in a browser window that lies over the program's. */
export class BrowserView extends EventEmitter<ViewEvents> implements ShellView {
  readonly closed: Promise<void>;
  isShown = false;
  /** The site has answered. */
  private hasPage = false;
  private isEmptyPageForgotten = false;
  /** A dialog of the site's, or the browser's own question whether to leave it, is open. */
  private isAsking = false;
  /** By their ids. */
  private readonly leavingFrames = new Set<unknown>();
  /** The names of files that are on their way, by the browser's ids. */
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
    // The store of an earlier view lives on while the browser still asks where to save a file, and is now this one's.
    const { origin } = new URL(address);
    await Promise.all([
      this.page.attempt('Network.clearBrowserCookies'),
      this.page.attempt('Storage.clearDataForOrigin', { origin, storageTypes: 'all' }),
    ]);
    await this.page.attempt('Page.navigate', { url: address });
    // From its first answer on, the browser knows the proxy's login.
    await this.page.attempt('Fetch.disable');
  }

  /** For whoever listens only now, when the first page may have come. */
  async tellAddress(): Promise<void> {
    let hasMoved = false;
    this.once('moved', () => {
      hasMoved = true;
    });
    const found = await this.page.attempt<{ frameTree: { frame: FrameInfo } }>('Page.getFrameTree');
    // An event that the browser sends right after its answer is heard before it, and is the newer one.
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

  /** Led to nowhere, the site does what it does before it is left, and then it stays. */
  async hasUnsaved(): Promise<boolean> {
    if (!this.hasPage) return false;
    // It does nothing else meanwhile.
    if (this.isAsking) return true;
    const { page } = this;
    let isKept = false;
    const refuse = ({ method, params }: DevToolsEvent) => {
      if (method !== 'Page.javascriptDialogOpening' || params.type !== 'beforeunload') return;
      isKept = true;
      // The program asks in its own words.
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

  /** Out of sight at once: a page that hangs takes the browser a second to close. */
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

  /** Back from the first page lies only the one that has waited for it. A page that just begins can't do this yet. */
  private async forgetEmptyPage(): Promise<void> {
    if (!this.hasPage || this.isEmptyPageForgotten) return;
    this.isEmptyPageForgotten = (await this.page.attempt('Page.resetNavigationHistory')) !== null;
  }

  /**
   * The site's question before a page is left is the browser's, in words of a browser. Where no page goes elsewhere, the
   * window is about to close, and the program asks.
   */
  private noteQuestion(isBeforeLeaving: boolean): void {
    this.isAsking = !isBeforeLeaving || this.leavingFrames.size > 0;
    if (this.isAsking) return;
    void this.page
      .attempt('Page.handleJavaScriptDialog', { accept: false })
      .then(() => this.emit('close-held'));
  }

  /** A link that opens a further window may lead to a file, and then there is nothing to see in it. */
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
