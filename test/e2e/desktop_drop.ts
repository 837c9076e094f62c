import type { Page } from 'playwright-core';

/** Files and folders are dropped at a place of the window, as from a file manager. */
export async function dropFromDesktop(page: Page, files: string[], x: number, y: number): Promise<void> {
  const devTools = await page.context().newCDPSession(page);
  const data = { items: [], files, dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await devTools.send('Input.dispatchDragEvent', { type, x, y, data });
}
