import type { SystemView } from '../system/window';
import type { ShellView, ViewBounds } from '../types';
import { bridgeCode } from './first_page';
import type { DevToolsSession } from './pipe';
import type { ViewLogin } from './view_proxy';

/** Readies a page that still waits for its first document. What it is told next comes after all this. */
export function prepareView(page: DevToolsSession, login: ViewLogin): DevToolsSession {
  page.on('event', ({ method, params: { requestId, authChallenge } }) => {
    if (method === 'Fetch.requestPaused') void page.attempt('Fetch.continueRequest', { requestId });
    if (method !== 'Fetch.authRequired') return;
    // A site that asks for a login itself has it from the person.
    const isProxy = (authChallenge as { source: string }).source === 'Proxy';
    const authChallengeResponse = isProxy
      ? { response: 'ProvideCredentials', ...login }
      : { response: 'Default' };
    void page.attempt('Fetch.continueWithAuth', { requestId, authChallengeResponse });
  });
  // Its proxy ends TLS, and has checked the site's own certificate.
  void page.attempt('Security.setIgnoreCertificateErrors', { ignore: true });
  void page.attempt('Fetch.enable', { handleAuthRequests: true });
  void page.attempt('Page.enable');
  void page.attempt('Page.addScriptToEvaluateOnNewDocument', {
    source: `(() => { ${bridgeCode()}; kvBridge.guardSite(); })();`,
    worldName: 'guard',
  });
  void page.attempt('Runtime.runIfWaitingForDebugger');
  return page;
}

/** A site in a browser window that lies over the program's. */
export class BrowserView implements ShellView {
  readonly closed: Promise<void>;

  constructor(
    private readonly page: DevToolsSession,
    private readonly system: SystemView,
    private readonly address: string,
    private readonly openOutside: (address: string) => void,
  ) {
    page.on('event', ({ method, params }) => {
      if (method === 'Page.windowOpen' && params.userGesture) this.follow(String(params.url));
    });
    this.closed = new Promise((closed) => page.once('closed', closed));
    void this.closed.then(() => system.end());
    void this.start();
  }

  show(): void {
    this.system.show();
  }

  hide(): void {
    this.system.hide();
  }

  focus(): void {
    this.system.focus();
  }

  setBounds(bounds: ViewBounds): void {
    this.system.setBounds(bounds);
  }

  reload(ignoreCache: boolean): void {
    void this.page.attempt('Page.reload', { ignoreCache });
  }

  async picture(): Promise<string> {
    const { data } = await this.page.send<{ data: string }>('Page.captureScreenshot', { format: 'png' });
    return `data:image/png;base64,${data}`;
  }

  /** Out of sight at once: a page that hangs takes the browser a second to close. */
  destroy(): Promise<void> {
    this.hide();
    return this.page.closeUnasked();
  }

  /**
   * The site has opened a further window, which nobody gets to see. Its own pages are shown here: elsewhere its login
   * is not known.
   */
  private follow(address: string): void {
    if (!URL.canParse(address)) return;
    const { origin, protocol } = new URL(address);
    if (origin === new URL(this.address).origin) void this.page.attempt('Page.navigate', { url: address });
    else if (/^https?:$/.test(protocol)) this.openOutside(address);
  }

  private async start(): Promise<void> {
    // The store of an earlier view lives on while the browser still asks where to save a file, and is now this one's.
    const { origin } = new URL(this.address);
    await Promise.all([
      this.page.attempt('Network.clearBrowserCookies'),
      this.page.attempt('Storage.clearDataForOrigin', { origin, storageTypes: 'all' }),
    ]);
    await this.page.attempt('Page.navigate', { url: this.address });
    // From its first answer on, the browser knows the proxy's login.
    await this.page.attempt('Fetch.disable');
  }
}
