import type { SystemView } from '../system/window';
import type { ShellView, ViewBounds } from '../types';
import { bridgeCode } from './first_page';
import type { DevToolsSession } from './pipe';
import type { ViewLogin } from './view_proxy';

/** Readies a page that still waits for its first document. */
export async function prepareView(page: DevToolsSession, login: ViewLogin): Promise<DevToolsSession> {
  page.on('event', ({ method, params: { requestId } }) => {
    if (method === 'Fetch.requestPaused') void page.attempt('Fetch.continueRequest', { requestId });
    if (method === 'Fetch.authRequired')
      void page.attempt('Fetch.continueWithAuth', {
        requestId,
        authChallengeResponse: { response: 'ProvideCredentials', ...login },
      });
  });
  await Promise.all([
    // Its proxy ends TLS, and has checked the site's own certificate.
    page.send('Security.setIgnoreCertificateErrors', { ignore: true }),
    page.send('Fetch.enable', { handleAuthRequests: true }),
    page.send('Page.enable'),
    page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(() => { ${bridgeCode()}; kvBridge.guardKeys(); })();`,
      worldName: 'keys',
    }),
    page.send('Runtime.runIfWaitingForDebugger'),
  ]);
  return page;
}

/** A site in a browser window that lies over the program's. */
export class BrowserView implements ShellView {
  constructor(
    private readonly page: DevToolsSession,
    private readonly system: SystemView,
    address: string,
  ) {
    void this.start(address);
  }

  show(): void {
    this.system.show();
  }

  hide(): void {
    this.system.hide();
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

  destroy(): Promise<void> {
    return this.page.closeUnasked();
  }

  private async start(address: string): Promise<void> {
    await this.page.attempt('Page.navigate', { url: address });
    // From its first answer on, the browser knows the proxy's login.
    await this.page.attempt('Fetch.disable');
  }
}
