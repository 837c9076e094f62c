import { randomUUID } from 'node:crypto';
import { Refusal } from '../../common/errors';
import type { SystemWindow } from '../system/window';
import type { ShellView, ViewBounds, ViewOptions } from '../types';
import { openFurtherWindow } from './launch';
import type { DevToolsSession } from './pipe';
import { prepareViewFolder } from './profile';
import { BrowserView, prepareView } from './view';
import { ViewProxy } from './view_proxy';

/** A busy browser takes a second or two. */
const OPENING_MS = 20_000;

/** Where a view is put: the window under it, and that one's page. */
export interface ViewPlace {
  page: DevToolsSession;
  system: SystemWindow;
}

/**
 * The windows that show sites of others. Each stands in a folder of the browser's profile of its own: only so has it
 * its own store, and a proxy that nothing passes by.
 */
export class BrowserViews {
  private readonly awaited = new Map<string, (page: DevToolsSession) => void>();
  private readonly taken = new Set<number>();
  private proxy: Promise<ViewProxy> | undefined;

  constructor(
    private readonly profile: string,
    private readonly openOutside: (address: string) => void,
  ) {}

  /** Whether this page, which has just opened, is one that was asked for. */
  readonly take = (page: DevToolsSession, address: string): boolean => {
    const title = [...this.awaited.keys()].find((one) => address.includes(one));
    if (!title) return false;
    this.awaited.get(title)?.(page);
    this.awaited.delete(title);
    return true;
  };

  async open({ address, bounds, dial }: ViewOptions, { page, system }: ViewPlace): Promise<ShellView> {
    this.proxy ??= ViewProxy.open();
    const proxy = await this.proxy;
    const { scale, whole } = await measure(page);
    const number = this.takeNumber();
    const folder = prepareViewFolder(this.profile, number, proxy.port);
    const { login, end } = proxy.admit(dial);
    const release = () => {
      end();
      this.taken.delete(number);
    };
    const title = randomUUID();
    const limit = AbortSignal.timeout(OPENING_MS);
    const opened = this.await(title, limit);
    try {
      const window = system.takeView({
        ...{ title, bounds: bounds ?? whole, scale, signal: limit },
        onRestless: () => void opened.then((site) => site.closeUnasked()),
      });
      openFurtherWindow(this.profile, folder, `data:text/html,${title}`);
      const [over, site] = await Promise.all([window, opened.then((one) => prepareView(one, login))]);
      site.once('closed', release);
      return new BrowserView(site, over, address, this.openOutside);
    } catch (error) {
      // It would stand there empty, with nobody to close it.
      const closed = opened.then((site) => site.closeUnasked());
      closed.then(release, release);
      throw limit.aborted ? new Refusal('浏览器没有打开窗口') : error;
    }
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

async function measure(page: DevToolsSession): Promise<{ scale: number; whole: ViewBounds }> {
  const expression =
    '({ scale: devicePixelRatio, whole: { x: 0, y: 0, width: innerWidth, height: innerHeight } })';
  const { result } = await page.send<{ result: { value: { scale: number; whole: ViewBounds } } }>(
    'Runtime.evaluate',
    { expression, returnByValue: true },
  );
  return result.value;
}
