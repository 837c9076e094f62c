import { randomUUID } from 'node:crypto';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { SystemWindow, WantedView } from '../system/window';
import type { ShellView, ViewBounds, ViewOptions } from '../types';
import { openFurtherWindow, type Target, turnAway } from './launch';
import type { DevToolsSession } from './pipe';
import { prepareViewFolder } from './profile';
import { BrowserView, prepareView } from './view';
import { type ViewLogin, ViewProxy } from './view_proxy';

/** How long a view may take to open. A busy browser takes a second or two. */
const OPENING_MS = 20_000;

/** Where a view is put: over this window, which shows this page. */
export interface ViewPlace {
  page: DevToolsSession;
  system: SystemWindow;
}

/** A new window that a site has asked for. Its page comes a moment later. */
interface WantedWindow {
  url: string;
  windowFeatures: string[];
}

/** What all views of one site share: their stored data, and their way to the network. */
interface Site {
  host: string;
  place: { system: SystemWindow; scale: number };
  login: ViewLogin;
  pages: Set<DevToolsSession>;
  /** To be called when the last page of the site has closed. */
  release(): void;
}

interface OpenView {
  view: BrowserView;
  page: DevToolsSession;
  site: Site;
  /** The last window that the site has asked for. */
  wanted: WantedWindow | undefined;
}

/**
 * Opens and keeps the windows that show other sites. Each site has a folder of its own in the browser's
 * profile: only then does it have its own stored data, and a proxy that it can't bypass.
 */
export class BrowserViews {
  private readonly awaited = new Map<string, (page: DevToolsSession) => void>();
  private readonly taken = new Set<number>();
  private readonly viewsByPageId = new Map<string, OpenView>();
  /** For each page, the browser's id for the place where it stores its data. */
  private readonly stores = new WeakMap<DevToolsSession, string | undefined>();
  private proxy: Promise<ViewProxy> | undefined;

  constructor(
    private readonly profile: string,
    private readonly openOutside: (address: string) => void,
  ) {}

  /**
   * Takes over a page that has just opened, if the program has asked for it or a view has opened it;
   * otherwise false.
   */
  readonly take = (page: DevToolsSession, target: Target): boolean => {
    const title = [...this.awaited.keys()].find((one) => target.url.includes(one));
    this.stores.set(page, target.browserContextId);
    const opener = this.viewsByPageId.get(target.openerId ?? '') ?? this.findShown(target);
    if (title) {
      this.awaited.get(title)?.(page);
      this.awaited.delete(title);
    } else if (opener) void this.follow(opener, page, target);
    return title !== undefined || opener !== undefined;
  };

  async openSite({ address, bounds, dial }: ViewOptions, { page, system }: ViewPlace): Promise<ShellView> {
    this.proxy ??= ViewProxy.open();
    const proxy = await this.proxy;
    const { scale, whole } = await measure(page);
    const number = this.takeNumber();
    const folder = prepareViewFolder(this.profile, number, proxy.port);
    const { login, end } = proxy.admit(dial);
    const site: Site = {
      ...{ host: new URL(address).hostname, place: { system, scale }, login, pages: new Set() },
      release: () => {
        end();
        this.taken.delete(number);
      },
    };
    const title = randomUUID();
    const limit = AbortSignal.timeout(OPENING_MS);
    const opened = this.await(title, limit);
    try {
      const prepared = opened.then((one) => prepareView(one, login));
      const putting = this.put(site, { title }, prepared, limit, bounds ?? whole);
      openFurtherWindow(this.profile, folder, waitingPage(title));
      const view = await putting;
      void view.open(address);
      return view;
    } catch (error) {
      // The window would stay open and empty, so it is closed as soon as it appears.
      const closed = opened.then((late) => late.closeUnasked());
      closed.then(site.release, site.release);
      throw limit.aborted ? new Refusal(say('VIEW_NOT_OPENED')) : error;
    }
  }

  /** Lays a window of the browser over the program's window, as a view. */
  private async put(
    site: Site,
    wanted: WantedView['window'],
    opened: Promise<DevToolsSession>,
    signal: AbortSignal,
    bounds: ViewBounds,
  ): Promise<BrowserView> {
    const { system, scale } = site.place;
    const window = system.takeView({
      ...{ window: wanted, bounds, scale, signal },
      onRestless: () => void opened.then((page) => page.closeUnasked()),
    });
    const [over, page] = await Promise.all([window, opened]);
    const view = new BrowserView(page, over, bounds);
    const open: OpenView = { view, page, site, wanted: undefined };
    this.viewsByPageId.set(page.targetId, open);
    site.pages.add(page);
    page.on('event', ({ method, params }) => {
      if (method === 'Page.windowOpen') open.wanted = params as unknown as WantedWindow;
    });
    page.once('closed', () => {
      this.viewsByPageId.delete(page.targetId);
      site.pages.delete(page);
      if (site.pages.size === 0) site.release();
    });
    return view;
  }

  /**
   * Handles a new window that a view's site has opened, or the browser at the person's request. It becomes a
   * view, too, or is closed and its address opened elsewhere.
   */
  private async follow(opener: OpenView, page: DevToolsSession, target: Target): Promise<void> {
    const { view, site } = opener;
    // Without an opener, `wanted` may be left from a window that the browser has blocked, and says nothing
    // about this page.
    const wanted = target.openerId ? opener.wanted : undefined;
    opener.wanted = undefined;
    const url = wanted?.url || target.url;
    if (wanted && !wanted.windowFeatures.includes('toolbar') && isOf(site, url)) {
      const limit = AbortSignal.timeout(OPENING_MS);
      const prepared = prepareView(page, site.login);
      try {
        const opened = await this.put(site, { targetId: page.targetId }, prepared, limit, view.bounds);
        view.emit('opened', opened);
        void opened.tellAddress();
        // The browser has the proxy's login from the first view, so requests needn't be paused for it.
        void page.attempt('Fetch.disable');
        return;
      } catch {
        // The window has closed already, or never appeared.
      }
    }
    this.hideUntilClosed(page, opener);
    turnAway(page);
    if (!URL.canParse(url)) return;
    // Opens the same address again, in a window that can be a view.
    const expression = `open(${JSON.stringify(url)}, '_blank', 'noopener')`;
    const openAgain = () => void opener.page.attempt('Runtime.evaluate', { expression, userGesture: true });
    if (isOf(site, url)) page.once('closed', openAgain);
    else if (/^https?:/.test(url)) this.openOutside(url);
  }

  /**
   * Hides a window until it is closed. Otherwise it would be visible for a moment, with the browser's bars.
   */
  private hideUntilClosed(page: DevToolsSession, { site, view }: OpenView): void {
    const closed = new AbortController();
    page.once('closed', () => closed.abort());
    const { system, scale } = site.place;
    const window = { targetId: page.targetId };
    const wanted = { window, bounds: view.bounds, scale, signal: closed.signal, onRestless() {} };
    system.takeView(wanted).catch(() => {
      // The window closed before it was visible.
    });
  }

  /**
   * The view from which the person has opened this page by the browser's own means. It is the visible one
   * that stores its data in the same place.
   */
  private findShown({ url, browserContextId }: Target): OpenView | undefined {
    if (url.startsWith('devtools:')) return undefined;
    const isIt = ({ page, view }: OpenView) => view.isShown && this.stores.get(page) === browserContextId;
    return [...this.viewsByPageId.values()].find(isIt);
  }

  private await(title: string, signal: AbortSignal): Promise<DevToolsSession> {
    return new Promise((resolve, reject) => {
      this.awaited.set(title, resolve);
      signal.addEventListener('abort', () => {
        this.awaited.delete(title);
        reject(signal.reason);
      });
    });
  }

  /**
   * The lowest free number for a profile folder. Numbers are used again, because the browser remembers every
   * folder that it has ever opened.
   */
  private takeNumber(): number {
    let number = 1;
    while (this.taken.has(number)) number++;
    this.taken.add(number);
    return number;
  }
}

/** The page that shows until the site answers. Its title identifies the window. */
function waitingPage(title: string): string {
  const style = `:root { color-scheme: light dark }
    body { display: grid; place-content: center; height: 100vh; margin: 0 }
    i { width: 32px; height: 32px; border: 3px solid #7873e5; border-right-color: #0000; border-radius: 50%;
      animation: turn 1s linear infinite }
    @keyframes turn { to { rotate: 1turn } }`;
  return `data:text/html,<title>${title}</title>${encodeURIComponent(`<style>${style}</style><i></i>`)}`;
}

/**
 * Whether an address belongs to the site. A page without an address of its own belongs to the site that has
 * created it.
 */
const isOf = ({ host }: Site, url: string) =>
  /^(about|blob):/.test(url) || (URL.canParse(url) && new URL(url).hostname === host);

async function measure(page: DevToolsSession): Promise<{ scale: number; whole: ViewBounds }> {
  const expression =
    '({ scale: devicePixelRatio, whole: { x: 0, y: 0, width: innerWidth, height: innerHeight } })';
  const { result } = await page.send<{ result: { value: { scale: number; whole: ViewBounds } } }>(
    'Runtime.evaluate',
    { expression, returnByValue: true },
  );
  return result.value;
}
