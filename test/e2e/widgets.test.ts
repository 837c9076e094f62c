/*
 * Drives the widgets in a gallery page by mouse and keys, and checks focus, selection and
 * accessibility after each step. All tests share one page and run in order: some go on with the
 * section that an earlier one has shown, and `#chosen` keeps growing from one menu test to the
 * next. Most checks poll, because the page answers a key or click only after a moment.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBarriers } from './accessibility';
import { type Gallery, openGallery } from './gallery';
import { label } from './label';

let gallery: Gallery;
let page: Page;

beforeAll(async () => {
  gallery = await openGallery('Menus');
  page = gallery.page;
});

// The gallery is missing if opening it failed.
afterAll(() => gallery?.close());

/**
 * Gives the id of the focused element, or its trimmed text if it has none: `pane` for the pane
 * itself, `粘贴` for a menu entry.
 */
const focused = () =>
  page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent?.trim());

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

test('a menu is used by keys alone and gives the focus back', async () => {
  await page.focus('#pane');
  await press('Shift+F10');
  await expect.poll(focused).toBe('粘贴');
  // From the first entry this wraps round to the last. Of the two ArrowDown that follow, one wraps
  // back to `粘贴` and the other goes on to the search entry.
  await press('ArrowUp');
  expect(await focused()).toBe('删除');
  await press('ArrowDown', 'ArrowDown');
  expect(await focused()).toBe('搜索所选内容');

  await press('ArrowRight');
  await expect.poll(focused).toBe('Bing');
  await press('ArrowDown');
  expect(await focused()).toBe('DuckDuckGo');
  // Escape closes one level at a time: first the submenu, with the focus on the entry that opened
  // it, then the menu, with the focus on the pane.
  await press('Escape');
  expect(await focused()).toBe('搜索所选内容');
  await press('Escape');
  await expect.poll(focused).toBe('pane');

  await page.focus('#more');
  await press('Enter');
  await expect.poll(focused).toBe('粘贴');
  await press('End');
  // A key that is still held down from before must not choose.
  await page.evaluate(() =>
    document.activeElement?.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Enter', repeat: true, bubbles: true }),
    ),
  );
  expect(await page.textContent('#chosen')).toBe('');
  // A fresh press does choose, so it was the `repeat` flag alone that held the other one back.
  await press('Enter');
  await expect.poll(() => page.textContent('#chosen')).toBe('delete');
  expect(await focused()).toBe('more');
});

test('a menu of the mouse opens submenus by itself and ignores what is disabled', async () => {
  await page.click('#pane', { button: 'right' });
  const menu = page.locator('[popover] > [role=menu]');
  // `force` skips Playwright's own wait for an enabled element, so the click really reaches the
  // disabled entry. The menu must stay open, as the next line uses it.
  await menu.getByText(label('word.copy')).click({ force: true });
  await menu.getByText('搜索所选内容').hover();
  // The shortest way there leads over other entries.
  const aim = await menu.getByText('DuckDuckGo').boundingBox();
  if (!aim) throw new Error('No submenu');
  // Thirty steps make the pointer really pass over the entries between. In a single jump it would
  // touch none of them, and nothing would try to close the submenu.
  await page.mouse.move(aim.x + 5, aim.y + 5, { steps: 30 });
  await menu.getByText('DuckDuckGo').click();
  // `delete` is left from the test before; only `duck` is new.
  await expect.poll(() => page.textContent('#chosen')).toBe('delete duck');
  expect(await menu.count()).toBe(0);

  // A key takes what the pointer has marked last.
  await page.click('#pane', { button: 'right' });
  // This marks some entry by key first, so that the hover has a mark to take over before Enter.
  await page.keyboard.press('ArrowDown');
  await menu.getByText(label('word.delete')).hover();
  await page.keyboard.press('Enter');
  await expect.poll(() => page.textContent('#chosen')).toBe('delete duck delete');

  await page.click('#pane', { button: 'right' });
  await page.click('h1');
  expect(await menu.count()).toBe(0);

  await page.locator('#pane').evaluate((pane) => {
    pane.dispatchEvent(new MouseEvent('contextmenu', { button: 2, clientX: 1590, clientY: 890 }));
  });
  const { x = 0, y = 0, width = 0, height = 0 } = (await menu.boundingBox()) ?? {};
  // The menu's right and lower edges lie exactly at the pointer, so it has opened to the left and
  // upwards instead of running out of the window.
  expect([x + width, y + height]).toEqual([1590, 890]);
  await page.click('h1');

  // Each click on the button turns the menu over. The press that closes an open menu must not open
  // it again with the same click, or the second count would be 1.
  for (const open of [1, 0, 1, 0]) {
    await page.click('#more');
    expect(await menu.count()).toBe(open);
  }
});

test('a pop-up begins at what is chosen, moves in its lists by keys, and gives them back', async () => {
  await page.focus('#mode');
  await press('ArrowUp');
  await expect.poll(focused).toBe('确认');
  const box = async (selector: string) => (await page.locator(selector).boundingBox()) ?? { y: 0, height: 0 };
  const modes = await box('[role=dialog]');
  // The lower edge of the pop-up lies above the top of its button, so it doesn't cover it.
  expect(modes.y + modes.height).toBeLessThan((await box('#mode')).y);
  await press('ArrowDown', 'ArrowDown');
  expect(await focused()).toBe('只读');
  await press('Escape');
  expect(await focused()).toBe('mode');
  // Moving through the list and leaving by Escape has chosen nothing, so it begins at `确认` again.
  // Only after End and Enter does it begin at `自动`.
  await press('Enter');
  await expect.poll(focused).toBe('确认');
  await press('End', 'Enter');
  await expect.poll(() => page.textContent('#mode')).toBe('自动');
  expect(await focused()).toBe('mode');
  await press('Enter');
  await expect.poll(focused).toBe('自动');
  // Past its last control the keys leave it, and it closes.
  await press('Tab', 'Tab');
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  // Pictures stand in rows of eight.
  await page.getByRole('button', { name: 'picture 9' }).press('Enter');
  // The button shows the same text.
  await page.getByRole('option', { name: 'picture 9', exact: true }).and(page.locator(':focus')).waitFor();
  // From 9 one row down is 17, and one to the right is 18.
  await press('ArrowDown', 'ArrowRight');
  expect(await focused()).toBe('18');
  // Below 18 there is nothing to go to, so ArrowDown leaves the focus there and ArrowLeft leads to
  // 17.
  await press('ArrowDown', 'ArrowLeft', 'Enter');
  await page.getByRole('button', { name: 'picture 17' }).and(page.locator(':focus')).waitFor();
});

test('a question resolves on yes, and every other answer is a refusal', async () => {
  await gallery.show('Dialogs');
  const answers = [
    () => page.click('.confirm-dialog button:has-text("确定")'),
    () => page.click('.confirm-dialog button:has-text("取消")'),
    () => page.click('.confirm-dialog [aria-label="关闭弹窗"]'),
    () => press('Escape'),
  ];
  // The question is asked anew for each way of answering, and each time the focus must come back
  // to the button that asked.
  for (const answer of answers) {
    await page.click('#question');
    // Whoever still types says no.
    await page.locator('.confirm-dialog button:has-text("取消"):focus').waitFor();
    // Beside the dialog nothing closes it.
    await page.mouse.click(5, 5);
    await answer();
    await page.locator('.confirm-dialog').waitFor({ state: 'detached' });
    expect(await focused()).toBe('question');
  }
  // One word is added per answer, in the order of the list. Four words also mean that the clicks
  // beside the dialog answered nothing.
  expect(await page.textContent('#answers')).toBe('true false false false');
});

test('a radio row moves over its enabled options and wraps', async () => {
  await gallery.show('Controls');
  const row = page.getByRole('radiogroup', { name: 'Login' });
  await row.getByRole('radio', { checked: true }).focus();
  // Left and right undo each other across the ends of the row: one step back from `密码` is `登录凭证`,
  // and one step on is `密码` again.
  await press('ArrowLeft');
  await expect.poll(focused).toBe('登录凭证');
  await press('ArrowRight');
  await expect.poll(focused).toBe('密码');
  // No key but the arrows was pressed, so moving the focus also checks the option.
  expect(await row.getByRole('radio', { checked: true }).textContent()).toContain('密码');
});

test('a side pane follows the pointer within its limits', async () => {
  const pane = page.locator('aside');
  const width = async () => Math.round((await pane.boundingBox())?.width ?? 0);
  const handle = pane.getByRole('separator');
  const drag = async (by: number) => {
    // The handle moves with the pane, so its place is read again before each drag.
    const at = await handle.boundingBox();
    if (!at) throw new Error('The pane has no handle.');
    await page.mouse.move(at.x + 2, 300);
    await page.mouse.down();
    await page.mouse.move(at.x + 2 + by, 300);
    await page.mouse.up();
  };
  const before = await width();
  await drag(100);
  await expect.poll(width).toBe(before + 100);
  await drag(900);
  // 900 more pixels would go far beyond this; the pane stops at its greatest width.
  await expect.poll(width).toBe(600);
});

test('a button in a row of a tree has its keys and clicks for itself', async () => {
  await gallery.show('Tables');
  const tree = page.getByRole('tree', { name: 'Targets' });
  const done = () => page.textContent('#tree-done');
  const isTicked = (name: string) => tree.getByRole('treeitem', { name }).getAttribute('aria-checked');
  await tree.getByRole('treeitem', { name: 'front' }).click();
  expect(await isTicked('front')).toBe('false');
  await tree.getByRole('button', { name: '检测' }).click();
  // With the click, that makes three presses of the button and three times `detect`. The row
  // around it would have taken the same keys to fold or tick itself, yet it is still expanded.
  await press('Enter', 'Space');
  await expect.poll(done).toBe('detect detect detect');
  expect(
    await tree.getByRole('treeitem', { name: label('word.localTerminal') }).getAttribute('aria-expanded'),
  ).toBe('true');

  // What is disabled takes neither a click nor the tick of its group.
  await tree.getByRole('treeitem', { name: 'lost' }).click({ force: true });
  await press('Space', 'ArrowUp', 'ArrowUp', 'Space');
  // Only `lost` stays unticked. `front`, unticked above, has its tick again, and the group counts
  // as ticked although its disabled member isn't.
  expect(await Promise.all(['SSH', 'front', 'lost', 'db-01'].map(isTicked))).toEqual([
    'true',
    'true',
    'false',
    'true',
  ]);
});

test('mouse and keys select among fifty thousand rows, most of which have no element', async () => {
  await gallery.show('Lists');
  await page.click('#open-list');
  const list = page.locator('#long [role=grid]');
  // ARIA counts rows from 1 and one row precedes the items, so place 3 has index 5.
  const row = (place: number) => list.locator(`[aria-rowindex="${place + 2}"]`);
  const selected = () => page.textContent('#selected');
  const scrollTo = (top: number) => list.evaluate((element, y) => element.scrollTo(0, y), top);

  await row(3).click();
  await press('Shift+End');
  // Places 3 to 49,999 make 49,997 rows. The Control click below takes one of them out again.
  await expect.poll(selected).toBe('49997');
  await expect.poll(focused).toContain('report-49999');
  await row(49_990).click({ modifiers: ['Control'] });
  await expect.poll(selected).toBe('49996');

  // The row with the keys keeps them while it is out of sight, and the next key leads back to it.
  await scrollTo(0);
  // Wait until the top is drawn, or the focus would be checked before the list had a reason to
  // drop the far row.
  await row(0).waitFor();
  expect(await focused()).toContain('report-49990');
  expect(await list.locator('.item').count()).toBeLessThan(80);
  // So does one that is being dragged, or the drag would end.
  await row(4).dispatchEvent('dragstart');
  await scrollTo(100_000);
  // Once row 0 is gone, the list has dropped what is out of sight, so row 4 can only be there
  // because of the drag.
  await row(0).waitFor({ state: 'detached' });
  expect(await row(4).count()).toBe(1);
  await row(4).dispatchEvent('dragend');
  await row(4).waitFor({ state: 'detached' });
  await press('ArrowUp');
  await expect.poll(focused).toContain('report-49989');
  expect(await row(49_989).isVisible()).toBe(true);
  await press('Home', 'PageDown', 'Enter');
  // How far a page goes depends on the height of the list, so anything from 10 to 29 will do.
  await expect.poll(() => page.textContent('#opened')).toMatch(/report-000(1|2)/);

  // A marquee takes in rows that the list only then scrolls to.
  await scrollTo(1e9);
  // The browser stops the huge scroll at the end of the list.
  await row(49_999).waitFor();
  const { x = 0, y = 0, width = 0, height = 0 } = (await list.boundingBox()) ?? {};
  await page.mouse.move(x + width / 2, y + height - 10);
  await page.mouse.down();
  await page.mouse.move(x + width / 2 - 30, y + height - 60);
  // The 50 pixels between the two points touch three rows.
  await expect.poll(() => list.locator('.item.selected').count()).toBe(3);
  // The pointer now rests above the list and moves no further, so the list has to scroll by itself
  // while the button is held. More than 12 rows can then only come from beyond the first three.
  await page.mouse.move(x + width / 2 - 30, y - 40);
  await expect.poll(() => list.evaluate((element) => element.scrollTop)).toBeLessThan(1_399_000);
  await page.mouse.up();
  await expect.poll(async () => Number(await selected())).toBeGreaterThan(12);
});

test('a marquee over tiles selects those that it touches', async () => {
  await page.click('#open-grid');
  const list = page.locator('#long [role=listbox]');
  const at = async (place: number) => {
    const box = await list.locator(`[aria-posinset="${place + 1}"]`).boundingBox();
    return [(box?.x ?? 0) + (box?.width ?? 0) / 2, (box?.y ?? 0) + (box?.height ?? 0) / 2] as const;
  };
  // Tiles are laid out 104 pixels apart. From place `perLine + 3` to place 1, the marquee covers
  // columns 1 to 3 in two lines, which makes six tiles.
  const perLine = await list.evaluate((element) => Math.floor(element.clientWidth / 104));
  await page.mouse.move(...(await at(perLine + 3)));
  await page.mouse.down();
  await page.mouse.move(...(await at(1)));
  await page.mouse.up();
  await expect.poll(() => page.textContent('#selected')).toBe('6');
  await press('Escape', 'ArrowDown');
  await expect.poll(focused).toContain('report-');
});

test.each(['light', 'dark'])('no widget keeps anyone out, %s', async (theme) => {
  // Stored before the gallery is shown again, so that the page is drawn with it.
  await page.evaluate((value) => localStorage.setItem('THEME', value), theme);
  await gallery.show();
  await page.click('#open-grid');
  expect(await findBarriers(page, '#long')).toEqual([]);
  await page.click('#open-list');
  expect(await findBarriers(page)).toEqual([]);
  for (const id of ['form', 'results', 'question']) {
    await page.click(`#${id}`);
    await page.locator('.el-dialog:visible').waitFor();
    expect(await findBarriers(page, '.el-dialog')).toEqual([]);
    await press('Escape');
    // The next round looks for any visible dialog and would take this one for its own if it were
    // still closing.
    await page.locator('.el-dialog:visible').waitFor({ state: 'hidden' });
  }
});
