import { readFileSync } from 'node:fs';
import type { Area, SystemWindow } from '../system/window';
import type { WindowOptions } from '../types';
import { bridgeCode } from './first_page';
import type { DevToolsSession } from './pipe';

const ICON_SIZES = [16, 32, 64, 128];

/**
 * Some desktops change several settings of the screen one after the other. The window is fitted once, after
 * this pause.
 */
const SETTLED_AFTER_MS = 300;

const SCREEN = `({
  scale: devicePixelRatio,
  free: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
})`;

/**
 * Gives the window its icon, and a size that fits the screen, now and whenever the screen changes. The page
 * draws the icon and tells the screen's size.
 */
export async function dressWindow(
  window: SystemWindow,
  page: DevToolsSession,
  options: WindowOptions,
): Promise<void> {
  await fitWindow(window, page, options);
  let timer: NodeJS.Timeout | undefined;
  window.on('screen', () => {
    clearTimeout(timer);
    timer = setTimeout(() => void fitWindow(window, page, options), SETTLED_AFTER_MS).unref();
  });
  const picture = readFileSync(options.icon).toString('base64');
  const icon = await evaluate<number[]>(
    page,
    `(() => { ${bridgeCode()}; return kvBridge.drawIcon('${picture}', ${JSON.stringify(ICON_SIZES)}); })()`,
  );
  if (icon) await window.setIcon(icon);
}

async function fitWindow(
  window: SystemWindow,
  page: DevToolsSession,
  { minWidth, minHeight }: WindowOptions,
): Promise<void> {
  const screen = await evaluate<{ scale: number; free: Area }>(page, SCREEN);
  if (!screen) return;
  const { scale, free } = screen;
  const inPixels = Object.entries(free).map(([name, value]) => [name, Math.round(value * scale)]);
  const least = { width: minWidth * scale, height: minHeight * scale };
  await window.fit({ scale, least, free: Object.fromEntries(inPixels) });
}

async function evaluate<T>(page: DevToolsSession, expression: string): Promise<T | undefined> {
  const answer = await page.attempt<{ result: { value?: T } }>('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  });
  return answer?.result.value;
}
