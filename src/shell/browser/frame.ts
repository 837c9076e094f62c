/*
 * Finds the X11 window of the browser's process and returns it, while the smallest size and the
 * icon follow in the background, since both need the page: it tells the pixel ratio and draws the
 * icon.
 */
import { readFileSync } from 'node:fs';
import type { SystemWindow } from '../system/window';
import type { XDisplay } from '../system/x11_display';
import { X11Window } from '../system/x11_window';
import type { WindowOptions } from '../types';
import { bridgeCode } from './first_page';
import type { DevToolsSession } from './pipe';

const ICON_SIZES = [16, 32, 64, 128];

/** Takes the system's frame off the browser's window as soon as there is one, then dresses it. */
export async function frameWindow(
  display: XDisplay,
  pid: number,
  page: Promise<DevToolsSession>,
  options: WindowOptions,
): Promise<SystemWindow> {
  const window = await X11Window.find(display, pid, { frameless: !options.frame });
  // This isn't awaited, so a slow page doesn't hold up the caller. If the page or `dress` fails,
  // that is only logged.
  page
    .then((one) => dress(window, one, options))
    .catch((error) => console.error('窗口图标或最小尺寸无法设置：', error));
  return window;
}

async function dress(window: X11Window, page: DevToolsSession, options: WindowOptions): Promise<void> {
  const pixelRatio = await evaluate<number>(page, 'devicePixelRatio');
  // The options are multiplied into device pixels: a width of 400 at a ratio of 1.5 becomes 600.
  // Without an answer from the page, the ratio counts as 1.
  await window.limitSize(options.minWidth * (pixelRatio ?? 1), options.minHeight * (pixelRatio ?? 1));
  const picture = readFileSync(options.icon).toString('base64');
  // The enclosing function keeps the bridge's declarations out of the page's global scope.
  const icon = await evaluate<number[]>(
    page,
    `(() => { ${bridgeCode()}; return kvBridge.drawIcon('${picture}', ${JSON.stringify(ICON_SIZES)}); })()`,
  );
  if (icon) await window.setIcon(icon);
}

async function evaluate<T>(page: DevToolsSession, expression: string): Promise<T | undefined> {
  const answer = await page.attempt<{ result: { value?: T } }>('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  });
  return answer?.result.value;
}
