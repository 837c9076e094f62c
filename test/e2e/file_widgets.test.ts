/*
 * Drives a list of files in a real browser by keys and mouse, and checks what the list, the focus
 * and the path show afterwards. All tests share one page, which is reloaded before each, so
 * deleted and renamed files are back for the next one. Rows are found by their text, and most
 * steps poll, since the page answers a moment after the key. Much turns on which element has the
 * focus, because the next key goes there.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type Gallery, openGallery } from './gallery';
import { label } from './label';

let gallery: Gallery;
let page: Page;

beforeAll(async () => {
  gallery = await openGallery('Files');
  page = gallery.page;
});
afterAll(() => gallery?.close());
beforeEach(async () => {
  await page.reload();
});

const pane = () => page.locator('#pane-files');
/**
 * Matches any part of the row's text, so a name must not be contained in that of another row.
 */
const row = (name: string) => pane().locator('[data-row-key]').filter({ hasText: name });
const field = () => pane().locator('.file-name-field');
/**
 * Gives the label of the focused element or, without one, its text. A row yields all it shows,
 * which is why names of files are checked with toContain.
 */
const focused = () =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent,
  );
const path = () =>
  pane()
    .getByRole('button', { name: label('word.path') })
    .getAttribute('title');

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

/** As the browser tells a field that another window had the keys meanwhile. */
async function comeBackToWindow(): Promise<void> {
  // The events are only sent, and the focus itself doesn't move, so “:focus” finds the same field
  // both times. A field that takes its text when it is left must not fall for this.
  for (const type of ['blur', 'focus']) await page.locator(':focus').dispatchEvent(type);
}

test('a new folder and another name are typed in the list, and stay open until they are taken', async () => {
  await pane()
    .getByRole('button', { name: label('fileToolbar.create') })
    .focus();
  await press('Enter');
  await expect.poll(focused).toBe('文件夹');
  await press('Enter');
  await expect.poll(focused).toBe('新建文件夹');
  await page.keyboard.type('ss');
  await comeBackToWindow();
  // If coming back selected the whole text again, this letter would replace “ss”, and the field
  // would hold “l”.
  await page.keyboard.type('l');
  await press('Enter');
  await pane().getByRole('alert').waitFor();
  expect(await field().inputValue()).toBe('ssl');
  // The field is still open with the refused name and the cursor at its end, so this makes
  // “ssl-2026”.
  await page.keyboard.type('-2026');
  await press('Enter');
  await row('ssl-2026').waitFor();
  expect(await pane().getByRole('alert').count()).toBe(0);

  // Renaming a file selects its name without the extension, and the keys go on from its row.
  await row('notes.txt').click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('word.rename') }).click();
  await expect.poll(focused).toBe('重命名');
  // Replaces just the selected “notes”, and “.txt” stays behind it.
  await page.keyboard.type('todo');
  await press('Enter');
  await row('todo.txt').waitFor();
  await expect.poll(focused).toContain('todo.txt');

  // Opens the menu of the row by keys; Enter takes its first entry, which is renaming.
  await press('Shift+F10', 'Enter');
  await expect.poll(focused).toBe('重命名');
  await page.keyboard.type('other');
  // Drops “other”, and the row that keeps its old name has the keys again.
  await press('Escape');
  await expect.poll(focused).toContain('todo.txt');
  expect(await field().count()).toBe(0);
});

test('keys act on the file that has them, whatever was clicked before, and stay with it when its new name moves it', async () => {
  await row('index.html').click();
  // The arrow leads from index.html to logo.png. F2 selects the name without its extension, and
  // Control+A takes that in as well.
  await press('ArrowDown', 'F2', 'Control+A');
  await page.keyboard.type('a.png');
  await press('Enter');
  await expect.poll(focused).toContain('a.png');
  // Under its new name the file stands further up, right before backup.tar.gz. Had the focus
  // stayed at the old place, the arrow would lead to another file.
  await press('ArrowDown', 'Delete');
  await row('backup.tar.gz').waitFor({ state: 'detached' });
  // Neither the renamed file nor the one clicked at first may go along with the deleted one.
  for (const name of ['a.png', 'index.html']) expect(await row(name).count()).toBe(1);
});

test('what is deleted, by key or by button, is the file that the person has come to last', async () => {
  const click = (name: string, how?: Parameters<typeof page.click>[1]) => row(name).click(how);
  const ctrl = { modifiers: ['Control' as const] };
  const ways: [way: string, goes: string, go: () => Promise<void>][] = [
    ['on by the arrows', 'logo.png', () => click('index.html').then(() => press('ArrowDown'))],
    [
      'a right click beside two selected files',
      'notes.txt',
      async () => {
        await click('index.html');
        await click('logo.png', ctrl);
        await click('notes.txt', { button: 'right' });
        await press('Escape');
      },
    ],
    [
      'a second file selected, and taken out again',
      'index.html',
      async () => {
        await click('index.html');
        // Two letters, two clicks: the first one selects the file, the second takes it out again,
        // and index.html alone is left.
        for (const _ of 'xx') await click('notes.txt', ctrl);
      },
    ],
    [
      'a rectangle around the last file',
      'notes.txt',
      async () => {
        await click('index.html');
        const { x, y, height } = (await row('notes.txt').boundingBox()) ?? { x: 0, y: 0, height: 0 };
        // The rectangle starts in the free space 20 pixels below the last row and ends 5 pixels
        // inside it, so it touches no other file.
        await page.mouse.move(x + 300, y + height + 20);
        await page.mouse.down();
        await page.mouse.move(x + 200, y + height - 5, { steps: 3 });
        await page.mouse.up();
      },
    ],
  ];
  const names = () => pane().locator('[data-row-key]').allInnerTexts();
  const remove = pane().getByRole('button', { name: label('word.delete') });
  for (const [way, goes, go] of ways)
    for (const act of [() => press('Delete'), () => remove.click()]) {
      // Each way is tried twice, by key and by button, and both need the full list again.
      await page.reload();
      await row(goes).waitFor();
      const before = await names();
      await go();
      await act();
      await expect.poll(async () => (await names()).length, { message: way }).toBeLessThan(before.length);
      const left = await names();
      // Compares the lists before and after, so a second file that went along would show, too.
      expect(
        before.filter((name) => !left.includes(name)),
        way,
      ).toEqual([expect.stringContaining(goes)]);
    }
});

test('the keys go on from the next file when one is deleted, and stay in a list without any', async () => {
  await row('index.html').click();
  await press('Delete');
  await expect.poll(focused).toContain('logo.png');
  // Goes to the last file and selects from there up to the first, so that Delete empties the list.
  await press('End', 'Shift+Home', 'Delete');
  await pane().getByText(label('localWorkspace.files.empty')).waitFor();
  // No row is left to have the focus. The list has to take it, or the next key would go nowhere.
  expect(await page.evaluate(() => document.activeElement?.role)).toBe('grid');
});

test('the head of a column sorts the files, and folders stay in front', async () => {
  const rows = () => pane().locator('[data-row-key]').allTextContents();
  const size = pane().getByRole('columnheader', { name: label('word.size') });
  await size.click();
  await expect.poll(async () => (await rows()).at(-1)).toContain('服务器清单');
  await size.click();
  // The second click turns the order round, so the last file of before can't be the last one now.
  await expect.poll(async () => (await rows()).at(-1)).not.toContain('服务器清单');
  expect((await rows())[0]).toContain('nginx');
});

test('what is typed as a path leads there by Enter, and is dropped or taken when the field is left', async () => {
  const address = pane().getByRole('button', { name: label('word.path') });
  const text = pane().getByRole('textbox', { name: label('word.path') });
  // Each case starts where the one before has ended. Spaces around the path and the slash at its
  // end fall away, “//” becomes “/”, and both Escape and Tab leave the path as it was.
  const cases = [
    { typed: ' /srv/data/ ', key: 'Enter', leads: '/srv/data' },
    { typed: '/tmp', key: 'Escape', leads: '/srv/data' },
    { typed: '//', key: 'Enter', leads: '/' },
    { typed: '/etc', key: 'Tab', leads: '/' },
  ];
  for (const { typed, key, leads } of cases) {
    await address.click();
    await text.fill(typed);
    // Coming back to the window is not leaving the field; otherwise the text would be dropped
    // before the key.
    await comeBackToWindow();
    await press(key);
    await expect.poll(path, { message: typed }).toBe(leads);
  }

  // The plain bar takes the text along, and its folders lead where they stand.
  const plain = page.locator('#plain-path');
  await plain.getByRole('link', { name: 'srv' }).click();
  await expect.poll(path).toBe('/srv');
  await plain.getByRole('button', { name: label('sftpFileSelector.parent') }).click();
  await expect.poll(path).toBe('/srv/www');
  await plain.getByRole('button', { name: label('word.path') }).press('Enter');
  await page.keyboard.type('/var');
  // In this bar Tab takes the typed path, where the one above drops it.
  await press('Tab');
  await expect.poll(path).toBe('/var');
});

test('a narrow toolbar folds into its menu, shows the list, and unfolds again', async () => {
  const widen = (width: number) =>
    pane().evaluate((element, pixels) => {
      element.style.width = `${pixels}px`;
    }, width);
  const more = pane().getByRole('button', { name: label('terminal.monitor.more') });
  await pane()
    .getByRole('button', { name: label('word.icons') })
    .click();
  await pane().getByRole('listbox').waitFor();
  await widen(230);
  // The icons were chosen, but at this width the files are shown as a list.
  await pane().getByRole('grid').waitFor();
  await more.click();
  expect(await pane().getByRole('menuitem').allTextContents()).toEqual(['复制', '粘贴', '删除']);
  await pane()
    .getByRole('menuitem', { name: label('word.delete') })
    .click();
  await row('logo.png').waitFor({ state: 'detached' });
  await widen(900);
  await more.waitFor({ state: 'detached' });
  expect(
    await pane()
      .getByRole('button', { name: label('word.icons') })
      .isVisible(),
  ).toBe(true);
});

test('shortcuts go by the key, whatever its letter, and leave typed text alone', async () => {
  const selected = () => pane().locator('[aria-selected=true]').count();
  await row('index.html').click();
  // The A key as a Russian layout sends it: `code` names the key, and `key` the letter it types. A
  // shortcut that went by the letter would miss it.
  await page.evaluate(() =>
    document.activeElement?.dispatchEvent(
      new KeyboardEvent('keydown', { code: 'KeyA', key: 'ф', ctrlKey: true, bubbles: true }),
    ),
  );
  await expect.poll(selected).toBe(9);
  await row('index.html').click();
  await pane().getByRole('button', { name: '筛选' }).click();
  await expect.poll(focused).toContain('筛选');
  await page.keyboard.type('o');
  await press('Control+a');
  // Control+a has selected the text in the field. Had it reached the list, the rows there would be
  // selected.
  expect(await selected()).toBe(0);
});

test('files from the desktop arrive with their paths; anything else that is dragged passes', async () => {
  await page.evaluate(() => {
    // Stands in for the function that finds the path of a dropped file, and fails for “lost”.
    const getPathForFile = async ({ name }: File) =>
      name === 'lost' ? { ok: false, error: '' } : { ok: true, data: `/home/ann/${name}` };
    Object.assign(window, { utils: { getPathForFile } });
  });
  const drop = (...names: string[]) =>
    pane().evaluate((element, files) => {
      const dataTransfer = new DataTransfer();
      for (const name of files) dataTransfer.items.add(new File([''], name));
      if (files.length === 0) dataTransfer.setData('text/plain', 'a link');
      // dispatchEvent gives false when a handler has called preventDefault, so false means that
      // the list took the drop, and true that it let it pass.
      return element.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
    }, names);
  expect(await drop()).toBe(true);
  expect(await drop('a.txt', 'lost', 'b.txt')).toBe(false);
  // The file without a path is left out, and the others still arrive in their order.
  await expect.poll(() => page.textContent('#done')).toBe('/home/ann/a.txt /home/ann/b.txt');
});
