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

/** A busy browser takes a second or two. */
const OPENING_MS = 20_000;

/** Where a view is put: the window under it, and that one's page. */
export interface ViewPlace {
  page: DevToolsSession;
  system: SystemWindow;
}

/** A window that a site has asked for, before its page comes. */
interface WantedWindow {
  url: string;
  windowFeatures: string[];
}

/** What the views of one site share: their store, and the way to any network. */
interface Site {
  host: string;
  place: { system: SystemWindow; scale: number };
  login: ViewLogin;
  pages: Set<DevToolsSession>;
  /** The last of its pages has closed. */
  release(): void;
}

interface OpenView {
  view: BrowserView;
  page: DevToolsSession;
  site: Site;
  /** What its site has asked for last. */
  wanted: WantedWindow | undefined;
}

/**
 * The windows that show sites of others. Each site stands in a folder of the browser's profile of its own: only so has
 * it its own store, and a proxy that nothing passes by.
 */
export class BrowserViews {
  private readonly awaited = new Map<string, (page: DevToolsSession) => void>();
  private readonly taken = new Set<number>();
  /** By the ids of their pages. */
  private readonly open = new Map<string, OpenView>();
  /** By which the browser tells where a page keeps what it stores. */
  private readonly stores = new WeakMap<DevToolsSession, string | undefined>();
  private proxy: Promise<ViewProxy> | undefined;

  constructor(
    private readonly profile: string,
    private readonly openOutside: (address: string) => void,
  ) {}

  /** Whether this page, which has just opened, is one that was asked for, or a view's. */
  readonly take = (page: DevToolsSession, target: Target): boolean => {
    const title = [...this.awaited.keys()].find((one) => target.url.includes(one));
    this.stores.set(page, target.browserContextId);
    const opener = this.open.get(target.openerId ?? '') ?? this.findShown(target);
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
      // It would stand there empty, with nobody to close it.
      const closed = opened.then((late) => late.closeUnasked());
      closed.then(site.release, site.release);
      throw limit.aborted ? new Refusal(say('VIEW_NOT_OPENED')) : error;
    }
  }

  /** Lays a window of the browser's over the program's. */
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
    this.open.set(page.targetId, open);
    site.pages.add(page);
    page.on('event', ({ method, params }) => {
      if (method === 'Page.windowOpen') open.wanted = params as unknown as WantedWindow;
    });
    page.once('closed', () => {
      this.open.delete(page.targetId);
      site.pages.delete(page);
      if (site.pages.size === 0) site.release();
    });
    return view;
  }

  /** A view's site has opened a further window, or the browser has at the person's wish. */
  private async follow(opener: OpenView, page: DevToolsSession, target: Target): Promise<void> {
    const { view, site } = opener;
    // One that the browser has kept from opening is no news of this page.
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
        // The browser knows the proxy's login from the first view.
        void page.attempt('Fetch.disable');
        return;
      } catch {
        // Its window has gone already, or never came.
      }
    }
    this.hideUntilClosed(page, opener);
    turnAway(page);
    if (!URL.canParse(url)) return;
    // Once more, in a window that can stand here.
    const expression = `open(${JSON.stringify(url)}, '_blank', 'noopener')`;
    const openAgain = () => void opener.page.attempt('Runtime.evaluate', { expression, userGesture: true });
    if (isOf(site, url)) page.once('closed', openAgain);
    else if (/^https?:/.test(url)) this.openOutside(url);
  }

  /** A window with the browser's bars would be seen for a moment. */
  private hideUntilClosed(page: DevToolsSession, { site, view }: OpenView): void {
    const closed = new AbortController();
    page.once('closed', () => closed.abort());
    const { system, scale } = site.place;
    const window = { targetId: page.targetId };
    const wanted = { window, bounds: view.bounds, scale, signal: closed.signal, onRestless() {} };
    system.takeView(wanted).catch(() => {
      // It has closed before it could be seen.
    });
  }

  /** The view in which the person has told the browser to open this page. */
  private findShown({ url, browserContextId }: Target): OpenView | undefined {
    if (url.startsWith('devtools:')) return undefined;
    const isIt = ({ page, view }: OpenView) => view.isShown && this.stores.get(page) === browserContextId;
    return [...this.open.values()].find(isIt);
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

  /** The browser remembers every folder that it has ever opened, so they are used again. */
  private takeNumber(): number {
    let number = 1;
    while (this.taken.has(number)) number++;
    this.taken.add(number);
    return number;
  }
}

/** Until the site answers. Its window is known by the title. */
function waitingPage(title: string): string {
  const style = `:root { color-scheme: light dark }
    body { display: grid; place-content: center; height: 100vh; margin: 0 }
    i { width: 32px; height: 32px; border: 3px solid #7873e5; border-right-color: #0000; border-radius: 50%;
      animation: turn 1s linear infinite }
    @keyframes turn { to { rotate: 1turn } }`;
  return `data:text/html,<title>${title}</title>${encodeURIComponent(`<style>${style}</style><i></i>`)}`;
}

/** Other sites have no place here. A page without an address belongs to whoever has made it. */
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
