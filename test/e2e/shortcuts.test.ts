/*
 * Changes key combinations in the settings and tries them in an open terminal of the same page.
 * Both tests share one program, and the second starts in the shortcut settings that the first
 * leaves open.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Program, startProgram } from './program';

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  ({ page } = program);
  // Behind open settings no terminal begins.
  await terminal().waitFor();
});
// `program` is still unset if the start has failed.
afterAll(() => program?.stop());

const terminal = () => page.locator('.xterm-scrollable-element');
const button = (name: string) => page.getByRole('button', { name, exact: true });
const keys = (action: string) => page.getByRole('button', { name: `修改${action}的键位` });
/**
 * Narrows a search to one action, since several can carry the mark of a change at once.
 */
const row = (action: string) => page.getByRole('listitem').filter({ has: keys(action) });

async function openShortcuts(): Promise<void> {
  await button(label('setting.account.user')).click();
  await button(label('word.settings')).click();
  await button(label('setting.shortcuts.title')).click();
  await keys('清屏').waitFor();
}

async function record(action: string, combination: string): Promise<void> {
  await keys(action).press('Enter');
  // Keys pressed before this prompt would not be recorded but go to the page.
  await keys(action).getByText('请按下新的组合键').waitFor();
  await page.keyboard.press(combination);
}

test('keys that another action had work at once in an open terminal, and the defaults come back', async () => {
  await openShortcuts();
  await record('清屏', 'F2');
  // F2 belongs to renaming a tab, and nothing changes until the takeover is confirmed.
  await page.getByText('该组合已被「重命名当前标签」占用，未保存。').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await button(label('setting.shortcuts.errors.takeover')).click();
  await row('清屏').getByText(label('setting.shortcuts.modified')).waitFor();
  await expect.poll(() => keys('清屏').innerText()).toBe('F2');
  expect(await keys('重命名当前标签').innerText()).toBe('未绑定');
  await page.keyboard.press('Escape');

  await terminal().click();
  // The shell makes `one2three` of it, a text that the typed line does not contain.
  await page.keyboard.type('echo one$((1+1))three\n');
  await page.getByText('one2three').waitFor();
  await page.keyboard.press('F2');
  // F2 now clears the screen, and without a restart.
  await page.getByText('one2three').waitFor({ state: 'hidden' });

  await openShortcuts();
  await button('恢复重命名当前标签的默认键位').click();
  // Restoring the default takes F2 back from clearing, which moves to Ctrl Shift L and still
  // counts as changed.
  await expect.poll(() => keys('重命名当前标签').innerText()).toBe('F2');
  await expect.poll(() => keys('清屏').innerText()).toMatch(/^Ctrl\s+Shift\s+L$/);
  await row('清屏').getByText(label('setting.shortcuts.modified')).waitFor();
  await button(label('setting.shortcuts.resetAll')).click();
  await button(label('word.resetToDefault')).click();
  await page.getByText(label('setting.shortcuts.modified')).waitFor({ state: 'hidden' });
  await page.keyboard.press('Escape');
  await keys('清屏').waitFor({ state: 'hidden' });
  // Opened once more to show the defaults, and left open for the next test.
  await openShortcuts();
});

test('what no action may have is refused, and what typing would lose is told', async () => {
  await record('粘贴', 'Control+Escape');
  // The paste keys are the same as before, so this combination was not taken.
  expect(await keys('粘贴').innerText()).toMatch(/^Ctrl\s+V$/);
  for (const [combination, answer] of [
    ['Enter', '需要搭配 Ctrl、Alt、Shift 或 Cmd 等修饰键。'],
    ['Control+c', '该组合是 shell 的中断信号 SIGINT，不能占用。'],
    ['Control+l', '该组合在 shell 中原本用于「清屏」'],
    ['Shift+A', '该组合在 shell 中原本用于「输入大写字母或上档字符」'],
  ] as const) {
    await record('粘贴', combination);
    await page.getByText(answer).waitFor();
  }
  // The interrupt keeps its keys for good, so its button is disabled.
  expect(await keys('中断当前命令').getAttribute('aria-disabled')).toBe('true');
  await page.getByRole('textbox', { name: label('setting.shortcuts.searchPlaceholder') }).fill(' shift a ');
  // Capitals and outer spaces do not matter, and a longer combination matches too: `shift a` finds
  // Shift A as well as Ctrl Shift A.
  await expect.poll(() => page.locator('kbd').allInnerTexts()).toEqual(['Shift', 'A', 'Ctrl', 'Shift', 'A']);
  await page.getByRole('textbox', { name: label('setting.shortcuts.searchPlaceholder') }).fill('nothing');
  await page.getByText(label('setting.shortcuts.empty')).waitFor();
});
