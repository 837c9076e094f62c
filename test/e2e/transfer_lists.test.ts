/*
 * Checks the panel of transfer tasks in a gallery page filled with sample tasks, with no real
 * transfer behind it. One test uses nothing but the keyboard and follows where the focus goes, the
 * other chooses and deletes records across pages. What a task was told to do is read from the text
 * of `#transfer-action`. The page is loaded anew before each test, so neither depends on what the
 * other left.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { findBarriers } from './accessibility';
import { type Gallery, openGallery } from './gallery';
import { label } from './label';

let gallery: Gallery;
let page: Page;

beforeAll(async () => {
  gallery = await openGallery('Transfers');
  page = gallery.page;
});
// The gallery is undefined if opening it failed, and this hook runs even then.
afterAll(() => gallery?.close());
beforeEach(async () => {
  await page.reload();
});

const panel = () => page.locator('#gallery-transfers');
const toggle = () => page.getByRole('button', { name: '传输任务（进行中 1）' });
/**
 * The slash and the ending keep 3 from also finding 43.
 */
const row = (place: number) =>
  panel()
    .getByRole('row')
    .filter({ hasText: `/release-${place}.tar.gz` });
const rows = () => panel().locator('.task').count();
const action = () => page.locator('#transfer-action').textContent();
/**
 * Falls back to the text for elements that have no label of their own.
 */
const focused = () =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent,
  );

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

test('by keyboard alone the panel opens, is made higher, offers what a task can do and closes again', async () => {
  await toggle().focus();
  // The panel is open at first, so this Enter closes it and the next one opens it and moves the
  // focus inside.
  await press('Enter');
  await panel().waitFor({ state: 'hidden' });
  await press('Enter');
  await expect.poll(focused).toBe('传输任务');
  await press('Tab');
  await expect.poll(focused).toBe('拖动调整任务面板高度，或使用上下方向键');
  const height = async () => (await panel().boundingBox())?.height;
  await press('ArrowUp', 'Shift+ArrowUp');
  await expect.poll(height).toBe(340);
  await press('End');
  // At its highest, the panel leaves 180 of the 558 pixels to the screen above it.
  await expect.poll(height).toBe(378);

  await row(0)
    .getByRole('button', { name: label('transferTaskPanel.moreActions') })
    .focus();
  await press('ArrowDown');
  await expect.poll(focused).toContain('取消任务');
  // The first Escape closes only the menu and gives the focus back to its button. Another one,
  // further down, closes the panel and returns to the toggle.
  await press('Escape');
  await expect.poll(focused).toBe('更多操作');
  expect(await panel().isVisible()).toBe(true);
  await press('Enter');
  await expect.poll(focused).toContain('取消任务');
  await press('Enter');
  await expect.poll(action).toBe('cancel 0');
  await press('Escape');
  await panel().waitFor({ state: 'hidden' });
  await expect.poll(focused).toContain('传输任务');
});

test('records are chosen on every page, and a page that empties gives way to the one before', async () => {
  expect(await findBarriers(page, '#gallery-transfers')).toEqual([]);
  await page.getByLabel('Grouped').uncheck();
  await expect.poll(rows).toBe(20);
  // What has failed stands above what runs.
  expect(await panel().locator('.task').first().textContent()).toContain('release-3.');
  const all = panel().getByLabel(label('transferTaskPanel.selectAll'));
  // Two full pages of 20 and these 7 make 47 tasks.
  await panel().getByRole('listitem').filter({ hasText: '3' }).click();
  await expect.poll(rows).toBe(7);
  // Chooses on all pages, not just the 7 in view: 43 of 47, as four can't be deleted.
  await all.press('Space');
  // What runs, waits or ended in doubt can't be deleted.
  const remove = panel().getByRole('button', { name: '删除所选（43）' });
  await remove.waitFor();
  // Takes the last record out of the choice again, which leaves 42.
  await row(46).getByRole('checkbox').press('Space');
  await panel().getByRole('button', { name: '删除所选（42）' }).click();
  // 47 less 42 leaves 5. The third page no longer exists, so the panel has to show the first.
  await expect.poll(rows).toBe(5);
  expect(await row(46).count()).toBe(1);
  expect(await findBarriers(page, '#gallery-transfers')).toEqual([]);
});
