import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build, type PreviewServer, preview } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBarriers } from './accessibility';

const outDir = mkdtempSync(join(tmpdir(), 'kv-gallery-'));
let server: PreviewServer;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  const input = 'src/web/gallery/index.html';
  await build({
    configFile: 'vite.config.ts',
    logLevel: 'error',
    build: { outDir, rollupOptions: { input } },
  });
  server = await preview({ configFile: false, build: { outDir }, preview: { port: 0 } });
  browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] });
  // Without motion no test waits for an animation, and no half-faded colour is measured.
  page = await browser.newPage({ viewport: { width: 1600, height: 900 }, reducedMotion: 'reduce' });
  await page.goto(`${server.resolvedUrls?.local[0]}gallery/index.html`);
});

afterAll(async () => {
  await browser?.close();
  await server?.close();
  rmSync(outDir, { recursive: true });
});

const focused = () =>
  page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent?.trim());

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

test('a menu is used by keys alone and gives the focus back', async () => {
  await page.focus('#pane');
  await press('Shift+F10');
  await expect.poll(focused).toBe('粘贴');
  await press('ArrowUp');
  expect(await focused()).toBe('删除');
  await press('ArrowDown', 'ArrowDown');
  expect(await focused()).toBe('搜索所选内容');

  await press('ArrowRight');
  await expect.poll(focused).toBe('Bing');
  await press('ArrowDown');
  expect(await focused()).toBe('DuckDuckGo');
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
  await press('Enter');
  await expect.poll(() => page.textContent('#chosen')).toBe('delete');
  expect(await focused()).toBe('more');
});

test('a menu of the mouse opens submenus by itself and ignores what is disabled', async () => {
  await page.click('#pane', { button: 'right' });
  const menu = page.locator('[popover] > [role=menu]');
  await menu.getByText('复制').click({ force: true });
  await menu.getByText('搜索所选内容').hover();
  await menu.getByText('DuckDuckGo').click();
  await expect.poll(() => page.textContent('#chosen')).toBe('delete duck');
  expect(await menu.count()).toBe(0);

  await page.click('#pane', { button: 'right' });
  await page.click('h1');
  expect(await menu.count()).toBe(0);

  await page.locator('#pane').evaluate((pane) => {
    pane.dispatchEvent(new MouseEvent('contextmenu', { button: 2, clientX: 1590, clientY: 890 }));
  });
  const { x = 0, y = 0, width = 0, height = 0 } = (await menu.boundingBox()) ?? {};
  expect([x + width, y + height]).toEqual([1590, 890]);
  await page.click('h1');

  for (const open of [1, 0, 1, 0]) {
    await page.click('#more');
    expect(await menu.count()).toBe(open);
  }
});

test('a question resolves on yes, and every other answer is a refusal', async () => {
  const answers = [
    () => page.click('.confirm-dialog button:has-text("确定")'),
    () => page.click('.confirm-dialog button:has-text("取消")'),
    () => page.click('.confirm-dialog [aria-label="关闭弹窗"]'),
    () => press('Escape'),
  ];
  for (const answer of answers) {
    await page.click('#question');
    await page.locator('.confirm-dialog .el-button--primary:focus').waitFor();
    // Beside the dialog nothing closes it.
    await page.mouse.click(5, 5);
    await answer();
    await page.locator('.confirm-dialog').waitFor({ state: 'detached' });
    expect(await focused()).toBe('question');
  }
  expect(await page.textContent('#answers')).toBe('true false false false');
});

test('the loading mask holds keys back and ends at one hide', async () => {
  await page.click('#mask');
  await page.locator('.loading-mask').waitFor();
  await press('Enter', 'Enter');
  await page.locator('.loading-mask').waitFor({ state: 'detached' });
  expect(await page.evaluate(() => document.body.style.overflow)).toBe('');
});

test('a radio row moves over its enabled options and wraps', async () => {
  const row = page.getByRole('radiogroup', { name: 'Login' });
  await row.getByRole('radio', { checked: true }).focus();
  await press('ArrowLeft');
  await expect.poll(focused).toBe('登录凭证');
  await press('ArrowRight');
  await expect.poll(focused).toBe('密码');
  expect(await row.getByRole('radio', { checked: true }).textContent()).toContain('密码');
});

test('a side pane follows the pointer within its limits', async () => {
  const pane = page.locator('aside');
  const width = async () => Math.round((await pane.boundingBox())?.width ?? 0);
  const handle = pane.getByRole('separator');
  const drag = async (by: number) => {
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
  await expect.poll(width).toBe(600);
});

test('a table of many rows scrolls, and sorts rows without a value first', async () => {
  const files = page.locator('#files');
  await files.getByRole('columnheader', { name: '大小' }).click();
  await expect.poll(() => files.getByRole('row').nth(1).textContent()).toContain('directory-0');
  await files.getByRole('columnheader', { name: '大小' }).click();
  await expect.poll(() => files.getByRole('row').nth(1).textContent()).toContain('27.1 MB');
  await files.evaluate((table) => table.scrollTo(0, table.scrollHeight));
  await expect.poll(() => files.locator('.item').last().textContent()).toContain('directory-');
});

test.each(['light', 'dark'])('no widget keeps anyone out, %s', async (theme) => {
  await page.evaluate((value) => localStorage.setItem('THEME', value), theme);
  await page.reload();
  expect(await findBarriers(page)).toEqual([]);
  for (const id of ['form', 'results', 'question']) {
    await page.click(`#${id}`);
    await page.locator('.el-dialog:visible').waitFor();
    expect(await findBarriers(page, '.el-dialog')).toEqual([]);
    await press('Escape');
    await page.locator('.el-dialog:visible').waitFor({ state: 'hidden' });
  }
});
