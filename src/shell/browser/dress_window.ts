import { readFileSync } from 'node:fs';
import type { SystemWindow } from '../system/window';
import type { WindowOptions } from '../types';
import { bridgeCode } from './first_page';
import type { DevToolsSession } from './pipe';

const ICON_SIZES = [16, 32, 64, 128];

/** Gives the window its least size and its icon, both with the help of its page. */
export async function dressWindow(
  window: SystemWindow,
  page: DevToolsSession,
  options: WindowOptions,
): Promise<void> {
  const pixelRatio = await evaluate<number>(page, 'devicePixelRatio');
  await window.limitSize(options.minWidth * (pixelRatio ?? 1), options.minHeight * (pixelRatio ?? 1));
  const picture = readFileSync(options.icon).toString('base64');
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
