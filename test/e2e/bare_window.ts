/** The desktop layer without the program: a browser window on a page of the test's own. */
import { once } from 'node:events';
import { mkdtempSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { BrowserContents } from '../../src/shell/browser/contents';
import { installBridge, pageObjects } from '../../src/shell/browser/first_page';
import { launchBrowser, takePage } from '../../src/shell/browser/launch';
import { PageSocket } from '../../src/shell/browser/page_socket';
import type { DevToolsSession } from '../../src/shell/browser/pipe';
import { removeFolder } from '../remove_folder';
import { type Display, openDisplay } from './program';

export interface BareWindow {
  display: Display;
  page: DevToolsSession;
  contents: BrowserContents;
  /** What was handed to the system's browser. */
  opened: string[];
  /** Runs in the page and gives its answer. */
  evaluate<T>(expression: string): Promise<T>;
  close(): Promise<void>;
}

/** `prepare` sees the contents and the page before the page loads. */
export async function openBareWindow(
  html: string,
  socket = new PageSocket(),
  prepare?: (contents: BrowserContents, page: DevToolsSession) => unknown,
): Promise<BareWindow> {
  const display = await openDisplay();
  process.env.DISPLAY = display.name;
  const server = createServer((_request, response) => {
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(html);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = `http://localhost:${(server.address() as AddressInfo).port}/`;
  const profile = mkdtempSync(join(tmpdir(), 'kv-window-'));
  const browser = await launchBrowser({ profile, address, width: 800, height: 600 });
  const opened: string[] = [];
  const page = await takePage(browser.pipe, (outside) => void opened.push(outside));
  const setup = {
    origin: new URL(address).origin,
    platform: 'linux',
    capabilities: { frameless: false },
    services: pageObjects(socket.channels()),
    accelerators: [],
  };
  const host = {
    open: async () => page,
    preparePage: () => installBridge(page, setup, builtBridge()),
    openOutside: (address: string) => void opened.push(address),
    onPrepared: () => {},
    onLoaded: () => {},
    hasKeys: async () => true,
  };
  const contents: BrowserContents = new BrowserContents(socket, host, () => void contents.close());
  await prepare?.(contents, page);
  await contents.load(address);
  return {
    display,
    page,
    contents,
    opened,
    async evaluate<T>(expression: string) {
      const params = { expression, awaitPromise: true, returnByValue: true, userGesture: true };
      return (await page.send<{ result: { value: T } }>('Runtime.evaluate', params)).result.value;
    },
    async close() {
      await browser.pipe.endBrowser();
      server.close();
      display.close();
      removeFolder(profile);
    },
  };
}

function builtBridge(): string {
  const dist = resolve(import.meta.dirname, '../../dist');
  const [, build = ''] = readFileSync(join(dist, 'current'), 'utf8').split('\n');
  return readFileSync(join(dist, build, 'main', 'bridge.js'), 'utf8');
}
