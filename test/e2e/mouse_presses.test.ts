/*
 * Presses the controls around an open terminal one after another, puts away what each press
 * opened, and then types a line without clicking into the pane again. The shell on `web` appends
 * the typed lines to a file in its home, which the test reads from disk. `use` runs one such
 * round, with `closeAgain` restoring the page in between. The expected text grows from round to
 * round, so a line that is lost, doubled or typed elsewhere shows up at once.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ElementHandle, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { label } from './label';
import { type Program, startProgram } from './program';

let program: Program;
let page: Page;
let web: SshServer;
let db: SshServer;

beforeAll(async () => {
  [web, db, program] = await Promise.all([startSshServer(), startSshServer(), startProgram()]);
  page = program.page;
  for (const [name, server] of Object.entries({ web, db })) {
    server.trustIn(program.dataDir);
    const host = { ...accessByKey(server), name, osType: 0, homeDir: server.home };
    await page.evaluate((saved) => window.terminal.add(saved), host);
  }
});
afterAll(() => Promise.all([program.stop(), web.stop(), db.stop()]));

type Button = ElementHandle<HTMLElement>;

const panes = () => page.locator('.pane:visible');
const tabs = () => page.locator('[data-workspace-tab]:visible');
const layers = () => page.locator('.el-dialog:visible, [role=menu]:visible, [popover]:visible');
const card = (name: string) => page.locator('#kv-header .tab-card', { hasText: name });
const screen = () => page.locator('#kv-side').getByRole('button', { name: label('word.terminal') });
const row = (name: string) => page.getByRole('treeitem', { name });

/** Everything around the terminal that can be pressed, except what closes it. */
const around = () =>
  page
    .locator('button:enabled, [role=button], [role=tab], [role=treeitem]')
    .and(page.locator(`:not(.pane *, .window-controls *, [aria-label^="${label('word.closeTab')}"])`))
    .filter({ visible: true });

/** What a button shows of the part that it opens. */
const stateOf = (button: Button) =>
  button.evaluate((element) => `${element.ariaPressed} ${element.ariaExpanded}`);

/** Waits until a press has had its effects, which nothing else on the page tells. */
const rest = () =>
  page.evaluate(
    () =>
      new Promise<void>((rested) => {
        // The timer starts before anything is observed, so a press that changes nothing still ends
        // the wait after 100 ms. Each change of the page starts the 100 ms anew.
        let timer = setTimeout(rested, 100);
        const changes = new MutationObserver(() => {
          clearTimeout(timer);
          timer = setTimeout(rested, 100);
        });
        changes.observe(document.body, { subtree: true, childList: true, attributes: true });
      }),
  );

/** Closes what a press has opened, until the terminal stands there as before. */
async function closeAgain(button: Button, before: string): Promise<void> {
  // Each pass takes one step at most and then throws, and only a pass that finds nothing left to
  // do returns. After a press that opened one menu, the first pass sends Escape and throws, and
  // the next one gets through all conditions.
  await until(async () => {
    // Some menus open under a resting pointer, too.
    await page.mouse.move(0, 0);
    await rest();
    const field = page.locator('input:focus, .quick-command-bar textarea:focus');
    if ((await layers().count()) + (await field.count()) > 0) await page.keyboard.press('Escape');
    else if ((await screen().getAttribute('aria-current')) === null || (await row('web').count()) === 0)
      await screen().click();
    else if ((await card('web').and(page.locator('.active')).count()) === 0) await card('web').click();
    else if ((await panes().count()) + (await tabs().count()) > 2)
      await page.keyboard.press('Control+Shift+W');
    else if ((await stateOf(button)) !== before) await button.click();
    else return;
    throw new Error(`Something is still open after a press on ${await button.innerText()}`);
  });
}

test('whatever the mouse presses around a terminal and closes again, the next line is typed into that terminal', async () => {
  for (const name of ['db', 'web']) {
    await row(name).dblclick();
    await panes().filter({ hasText: 'tester$' }).waitFor();
  }
  // Set only in the shell on `web`, which was opened last, so a line that another shell runs would
  // lack the word `web`.
  await page.keyboard.type('MINE=web\n');
  let expected = '';
  const use = async (button: Button, press: () => Promise<void>) => {
    await panes().click();
    const before = await stateOf(button);
    await press();
    await closeAgain(button, before);
    // Each run of characters other than ASCII letters, digits and underscores shrinks to one
    // space, so no quote or `$` in a label can change the shell command: `Add (2)` becomes `Add 2`
    // and a space.
    const line = (await button.innerText()).replace(/\W+/g, ' ');
    await page.keyboard.type(`echo "$MINE ${line}" >> ~/typed\n`);
    expected += `web ${line}\n`;
    await expect.poll(() => readFileSync(join(web.home, 'typed'), 'utf8')).toBe(expected);
  };
  await panes().click();
  const buttons = (await around().elementHandles()) as Button[];
  // A selector that matches nothing would otherwise leave the loop empty and the test green.
  expect(buttons.length).toBeGreaterThan(30);
  // The handles are collected once, before the first press, so a button may have gone from view by
  // its turn.
  for (const button of buttons) if (await button.isVisible()) await use(button, () => button.click());

  const choose = (action: string) => async () => {
    await row('db').click({ button: 'right' });
    await page.getByRole('menuitem', { name: action }).click();
  };
  const copyAddress = async () => {
    await row('db').hover();
    await row('db')
      .getByRole('button', { name: label('word.copy') })
      .click();
  };
  // The presses below belong to no button of the list, so the card of `db` lends its state and its
  // text to their rounds.
  const other = (await card('db').elementHandle()) as Button;
  const others = [
    choose(label('word.notes')),
    copyAddress,
    () => other.click({ button: 'middle' }),
    // Nothing can be pressed there.
    () => page.getByText(label('terminal.side.allServers')).click(),
  ];
  for (const press of others) await use(other, press);
  expect(existsSync(join(db.home, 'typed'))).toBe(false);
});
