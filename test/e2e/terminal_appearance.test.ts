/*
 * Drives one running program through its page and checks how its terminal looks and answers: a
 * custom theme, Escape in the settings, lines for screen readers, reversed text and the wheel. The
 * same program serves all the tests, which run in order on what earlier ones left, such as the
 * open settings or the theme that follows the app. What the terminal shows is read from the page;
 * what was saved is asked from the settings through `stored`.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Program, startProgram } from './program';

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program.stop());

async function stored() {
  const answer = await program.page.evaluate(() => window.settings.getTerminalTheme());
  if (!answer.ok) throw new Error(answer.error);
  return answer.data.settings;
}

/** What the terminal behind the settings stands on. */
const ground = () =>
  program.page
    .locator('.xterm-scrollable-element')
    .evaluate((element) => getComputedStyle(element).backgroundColor);

test("a theme of one's own is made, worn by open terminals, and deleted after another window's change", async () => {
  const { page } = program;
  // Without `exact`, a name would also match a button whose longer name contains it.
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  // Behind open settings none begins.
  await page.locator('.xterm-scrollable-element').waitFor();
  await button(label('setting.account.user')).click();
  await button(label('word.settings')).click();
  await button(label('setting.theme.title')).click();

  await button(label('terminalTheme.create')).click();
  const editor = page.getByRole('dialog', { name: label('terminalTheme.create') });
  const background = editor.getByRole('textbox', {
    name: label('terminalTheme.colors.background'),
    exact: true,
  });
  // Five digits are no full colour, so the dialog can't be confirmed; the sixth makes it valid.
  // Hex 12, 34 and 56 are 18, 52 and 86, which the open terminal must show below.
  await background.fill('#12345');
  expect(await editor.getByRole('button', { name: label('word.ok') }).isDisabled()).toBe(true);
  await background.fill('#123456');
  // The colours stay, whatever Escape was meant for.
  await background.press('Escape');
  await editor.getByRole('button', { name: label('word.ok') }).click();
  await expect.poll(ground).toBe('rgb(18, 52, 86)');
  const made = await stored();
  expect(made).toMatchObject({
    mode: 'fixed',
    customThemes: [{ name: label('terminalTheme.newName'), baseThemeId: 'kv-light' }],
  });
  expect(made.selectedThemeId).toBe(made.customThemes[0]?.id);

  const size = page.getByRole('spinbutton', { name: label('terminalTheme.fontSize') });
  // 33 is one above the range of 8 to 32 and brings the message; 32 is accepted, and the arrow
  // can't go beyond it.
  await size.fill('33');
  await size.press('Enter');
  await page.getByText('请输入 8～32 的整数字号。').waitFor();
  await size.fill('32');
  await size.press('Enter');
  await size.press('ArrowUp');
  expect(await size.inputValue()).toBe('32');
  await size.fill('20');
  await size.press('Enter');
  await expect.poll(async () => (await stored()).font.size).toBe(20);
  expect(await findBarriers(page)).toEqual([]);

  // Saves the settings unchanged, past the open dialog. That is enough to make what the dialog
  // knows outdated, so choosing Nord brings the notice.
  await page.evaluate(async (settings) => window.settings.setTerminalTheme(settings), await stored());
  await page.getByRole('listitem').filter({ hasText: 'Nord' }).getByRole('button').click();
  await page.getByText('主题已在其他窗口中更新').waitFor();
  await button(label('word.reload')).click();
  await page
    .getByRole('listitem')
    .filter({ hasText: label('terminalTheme.newName') })
    .getByText(label('terminalTheme.delete'))
    .click();
  await page
    .getByRole('dialog', { name: label('terminalTheme.deleteTitle') })
    .getByRole('button', { name: label('terminalTheme.delete') })
    .click();
  // The deleted theme was the selected one, so the choice falls back to following the app, and the
  // terminal is recoloured while it stays open.
  await expect.poll(ground).toBe('rgb(249, 249, 249)');
  expect(await stored()).toMatchObject({ mode: 'follow-app', customThemes: [] });
});

test('Escape closes the settings also from a list of choices, and after a click beside them', async () => {
  const { page } = program;
  const settings = page.getByRole('dialog', { name: label('word.settings') });
  const open = async () => {
    await page.getByRole('button', { name: label('setting.account.user'), exact: true }).click();
    await page.getByRole('button', { name: label('word.settings'), exact: true }).click();
    await settings.waitFor();
  };
  // The test before leaves the settings open; run alone, this one opens them itself.
  if (!(await settings.isVisible())) await open();
  const language = page.getByRole('combobox', { name: label('setting.theme.langSetting') });
  await language.press('Enter');
  await page.keyboard.press('Escape');
  // The first Escape belongs to the list alone, and only the second closes the settings.
  await expect.poll(() => language.getAttribute('aria-expanded')).toBe('false');
  expect(await settings.isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  await settings.waitFor({ state: 'hidden' });

  await open();
  await page.mouse.click(5, 300);
  await page.keyboard.press('Escape');
  await settings.waitFor({ state: 'hidden' });
});

test('a screen reader finds the lines of a terminal that is open already, once the settings ask for it', async () => {
  const { page } = program;
  await page.keyboard.press('Escape');
  await page.locator('.xterm').click();
  // The shell works out 42, so `read-42` can only be its output, not the echo of what was typed.
  await page.keyboard.type('echo read-$((6*7))\n');
  const lines = page.locator('.xterm-accessibility [role=listitem]');
  expect(await lines.count()).toBe(0);
  await page.getByRole('button', { name: label('setting.account.user'), exact: true }).click();
  await page.getByRole('button', { name: label('word.settings'), exact: true }).click();
  await page.getByRole('button', { name: label('setting.system.title'), exact: true }).click();
  await page.getByRole('switch', { name: label('setting.system.screenReader') }).press('Space');
  // The text was printed before the switch was turned, so finding it shows that existing lines are
  // exposed, not only new ones.
  await lines.filter({ hasText: 'read-42' }).waitFor({ state: 'attached' });
});

test('reversed text stands in the colours of the terminal exchanged, also where the system forces its own', async () => {
  const { page } = program;
  await page.keyboard.press('Escape');
  await page.locator('.xterm').click();
  // `printf` joins `rev` and `ersed`, so the exact word stands only in the output and not in the
  // echoed command. Code 7 reverses the colours, and the empty one resets them.
  await page.keyboard.type("printf '\\e[7mrev%s\\e[m\\n' ersed\n");
  const reversed = page.locator('.xterm-rows').getByText('reversed', { exact: true });
  const colors = () =>
    reversed.evaluate((element) => {
      const { color, backgroundColor } = getComputedStyle(element);
      return [color, backgroundColor];
    });
  for (const forcedColors of ['none', 'active'] as const) {
    await page.emulateMedia({ forcedColors });
    expect(await colors()).toEqual([await ground(), 'rgb(37, 37, 37)']);
  }
  // The page is shared, so forced colours would stay on for the tests that follow.
  await page.emulateMedia({ forcedColors: 'none' });
});

// Each row holds the end of the title, the mouse modes to turn on, and the keys the program must
// receive. Without a mouse mode the wheel becomes exactly three cursor-down sequences; with 1000
// and 1006 it arrives as a mouse report, in which button 65 is the wheel turned down.
test.each([
  ['moves three lines in a program that has the screen for itself', '', /^\$'(\\E\[B){3}'/],
  ['is left to a program that takes the mouse', '\\e[?1000h\\e[?1006h', /^\$'\\E\[<65;\d+;\d+M'/],
])('the wheel %s', async (_, mouse, keys) => {
  const { page } = program;
  await page.keyboard.press('Escape');
  await page.locator('.xterm').click();
  // Mode 1049 switches to the alternate screen. `read -rs` collects what the wheel sends without
  // echoing it, until Enter ends the line; `%q` then prints it in readable form on the normal
  // screen.
  await page.keyboard.type(
    `clear; printf '\\e[?1049h${mouse}full # '; read -rs keys; printf '\\e[?1049l\\e[?1000l%q\\n' "$keys"\n`,
  );
  await page
    .locator('.xterm-rows')
    .getByText(/^full # *$/)
    .waitFor();
  // The wheel turns where the pointer is, which the click above left on the terminal.
  await page.mouse.wheel(0, 120);
  await page.keyboard.press('Enter');
  await page.locator('.xterm-rows').getByText(keys).waitFor();
});
