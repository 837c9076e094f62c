import axe from 'axe-core';
import type { Page } from 'playwright-core';

/**
 * What keeps people out who use a keyboard or a screen reader, or who see little: one text for each fault of
 * the page as it stands. A screen's test can end with `expect(await findBarriers(page)).toEqual([])`.
 */
export async function findBarriers(page: Page, within = 'html'): Promise<string[]> {
  // The hint of a button stays for a moment after the pointer has left it; one under the pointer stays for good.
  const hint = page.locator('.el-popper.is-dark:visible').first();
  await hint.waitFor({ state: 'hidden', timeout: 2000 }).catch(() => {});
  await page.evaluate(axe.source);
  // Nor is a half-faded colour anybody's. Buttons of a question, for one, come alive by themselves, also during the look:
  // so nothing fades as long as that takes, and what moves in another way comes to its end before.
  const { violations } = await page.evaluate(async (part) => {
    const noFading = new CSSStyleSheet();
    noFading.replaceSync('*, ::before, ::after { transition: none !important }');
    document.adoptedStyleSheets.push(noFading);
    try {
      const ending = document
        .getAnimations()
        .filter(({ effect }) => effect?.getComputedTiming().endTime !== Infinity);
      await Promise.allSettled(ending.map(({ finished }) => finished));
      return await (window as unknown as { axe: typeof axe }).axe.run(part);
    } finally {
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter((sheet) => sheet !== noFading);
    }
  }, within);
  return violations.flatMap(({ id, nodes }) =>
    nodes.map(({ html, failureSummary }) => `${id}: ${html}\n${failureSummary}`),
  );
}
