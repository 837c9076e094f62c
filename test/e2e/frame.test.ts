/*
 * Drives the page in frames from buildFrames, where window.main holds the answers to service calls
 * and a log of the calls made. Each test opens its own page, mostly through start, with answers
 * given then or changed later by answerWith. It acts by role and label and reads the outcome from
 * the screen, from window.stores or through callsOf. The frames serve the whole file and the page
 * variable one test after another, so the tests can't run side by side. Reading calls empties the
 * log, so each reading covers what came since the one before.
 */
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest';
import type { AgentRunDTO } from '../../src/types/agent_contract';
import { buildFrames, type FrameOptions, type Frames, SETTINGS } from '../peers/frame';
import { findBarriers } from './accessibility';
import { englishLabel, label } from './label';

let frames: Frames;
let page: Page;
beforeAll(async () => {
  frames = await buildFrames();
});
// The page is closed after each test, so a test has to open one before it uses input, button or
// any other helper here.
afterEach(() => page.close());
// If the build failed, frames is unset, and without the question mark the cleanup would throw an
// error of its own.
afterAll(() => frames?.close());

/**
 * Without exact, Playwright takes a name as a part in any case of letters, so 'Terminal' would
 * also find longer names that contain it.
 */
const input = (name: string) => page.getByRole('textbox', { name, exact: true });
const button = (name: string) => page.getByRole('button', { name, exact: true });

/** Opens the page and waits for its first screen. */
async function start(options?: FrameOptions): Promise<void> {
  page = await frames.open(options);
  await page.getByRole('navigation').waitFor();
}

/** One pixel. */
const PICTURE = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';

/**
 * Replaces the answers of the operations given and leaves the others as they were. The void keeps
 * evaluate from sending the whole answers object back to the test.
 */
const answerWith = (answers: Record<string, unknown>) =>
  page.evaluate((given) => void Object.assign(window.main.answers, given), answers);

/** The calls of these services since the last time, in order. */
const callsOf = (...services: string[]) =>
  page.evaluate((names) => {
    // The splice takes out the whole log, so calls of services that were not asked for are gone as
    // well. With no service named, nothing passes the filter, and callsOf() simply empties the
    // log.
    const calls = window.main.calls.splice(0);
    return calls
      .filter(([operation]) => names.some((name) => operation.startsWith(`${name}.`)))
      .map((call) => call.join(' '));
  }, services);

/**
 * Sends the page the message that the window is asked to close; with 0, the tests below get a
 * question with a cancel button.
 */
const askToClose = (closeAction: 0 | 1) =>
  page.evaluate(
    (action) => window.main.send('window_callbacks', { type: 'close-requested', closeAction: action }),
    closeAction,
  );

describe('start', () => {
  test('settings that never arrive end in a retry, in the look and language of last time', async () => {
    // The helper start won't do here: it waits for the navigation, which comes after the settings
    // have been answered.
    page = await frames.open({
      answers: { 'settings.get': 'never' },
      storage: { THEME: 'dark', LANGUAGE: 'en-US' },
      clock: true,
    });
    // No settings have arrived, so the English text can come from the stored language alone.
    await page.getByText(englishLabel('setting.startupPage.appLoading')).waitFor();
    expect(await page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark');
    // The page was opened with a clock that the test moves, so ten seconds pass for its timers
    // without being waited for.
    await page.clock.runFor(10_000);
    await page.getByRole('alert').waitFor();
    // The answer has to be in place before the button is pressed, or the retry would hang as the
    // first call did.
    await answerWith({ 'settings.get': { ok: true, data: SETTINGS } });
    await button(englishLabel('word.reload')).click();
    await page.getByRole('navigation').waitFor();
  });

  test('behind the lock screen nothing opens until the passphrase is right', async () => {
    page = await frames.open({
      answers: {
        'settings.get': { ok: true, data: { ...SETTINGS, lockScreen: { enabled: 1 } } },
        'settings.getStartupPage': { ok: true, data: 'local' },
        'account.login': { ok: false, error: '安全密码不正确' },
      },
    });
    const passphrase = page.locator('.is-focus input[type=password]');
    // The spaces around the passphrase don't reach the service: the log at the end has
    // 'account.login secret'.
    await passphrase.fill(' secret ');
    await passphrase.press('Enter');
    await page.getByText('安全密码不正确').waitFor();
    // By now the refusal has been shown, so a terminal that had opened in spite of it would be
    // counted.
    expect(await input('Terminal').count()).toBe(0);
    expect(await findBarriers(page)).toEqual([]);
    // The window can be closed from here too.
    await askToClose(0);
    await button(englishLabel('word.cancel')).click();

    await answerWith({ 'account.login': { ok: true, data: null } });
    // The next try takes the place of the wrong one.
    await page.keyboard.type('right');
    // The text was typed without naming or clearing a field. That the log has 'right', and not
    // 'secretright', shows that the field had the focus again and its old text was replaced.
    await passphrase.press('Enter');
    await button(englishLabel('word.localTerminal')).waitFor();
    expect(await callsOf('account')).toEqual(['account.login secret', 'account.login right']);
  });

  test.each([
    ['opens this machine', {}, '/', 'local'],
    ['is passed over by who starts elsewhere', {}, '/ftp', 'remote'],
    ['is the servers when it cannot be read', { 'settings.getStartupPage': { ok: false } }, '/', 'remote'],
  ])('the startup page %s', async (_, answers, route, resource) => {
    // The row's answers are spread last and so win over 'local'. In the third row the failed
    // answer leads to 'remote'; in the second the answer stays 'local', but the route '/ftp' keeps
    // it from being used.
    await start({ route, answers: { 'settings.getStartupPage': { ok: true, data: 'local' }, ...answers } });
    expect(await page.evaluate(() => window.stores.terminal.activeResource)).toBe(resource);
  });

  test('a newer version is told of, and leads to where it is installed', async () => {
    const release = { version: '3.3.0', is_latest: true, createdAt: 0 };
    await start({
      answers: {
        'settings.get': { ok: true, data: { ...SETTINGS, system: { ...SETTINGS.system, updateTips: 1 } } },
        'update.versions': { ok: true, data: [release] },
      },
    });
    await button(englishLabel('word.updateNow')).click();
    await input('section update').waitFor();
    // The notice may go a moment after the section has come, so its count is polled and not read
    // once.
    await expect.poll(() => page.getByText(englishLabel('updateModel.tipTitle')).count()).toBe(0);
  });
});

describe('navigation', () => {
  test('a press on the open screen folds its pane, on another one goes there', async () => {
    await start();
    const side = page.getByRole('navigation');
    // Looks inside the navigation alone, so that a button of the same name on a screen isn't
    // meant.
    const press = (name: string) => side.getByRole('button', { name, exact: true }).click();
    const unfolded = () => page.evaluate(() => window.stores.app.issUnfold);

    // This text is a mark: a screen that was thrown away on leaving and built anew would have an
    // empty field at the end.
    await input('Terminal').fill('kept');
    await press(englishLabel('word.terminal'));
    expect(await unfolded()).toBe(false);
    await press(englishLabel('header.ftp'));
    await input('FTP').waitFor();
    expect(await unfolded()).toBe(true);
    await press(englishLabel('word.panel'));
    await input('Panel').waitFor();
    // The panel is open already, yet this press leaves the pane unfolded, unlike the same press on
    // the terminal above.
    await press(englishLabel('word.panel'));
    expect(await unfolded()).toBe(true);
    await press(englishLabel('word.terminal'));
    expect(await input('Terminal').inputValue()).toBe('kept');

    // A zero in menuData takes the entry out of the navigation while the page runs.
    await page.evaluate(() => void Object.assign(window.stores.app.menuData, { ftp: 0, panel: 0 }));
    await expect.poll(() => side.getByRole('button', { name: /FTP|KvPanel/ }).count()).toBe(0);
  });

  test('the title keeps its place, and a narrow window its room for what is open', async () => {
    await start();
    const title = () => page.getByRole('heading', { level: 1 }).boundingBox();
    const unfolded = () => page.evaluate(() => window.stores.app.issUnfold);
    const place = await title();
    await button(englishLabel('word.panel')).click();
    await input('Panel').waitFor();
    // On the panel the left edge of the title has to stay; back on the terminal its whole box is
    // compared.
    expect((await title())?.x).toBe(place?.x);
    await button(englishLabel('word.terminal')).click();
    await input('Terminal').waitFor();
    expect(await title()).toEqual(place);

    await page.setViewportSize({ width: 800, height: 600 });
    // The new size reaches the page with a delay. Read too early, the pane's state would still
    // belong to the wide window.
    await expect.poll(() => page.evaluate(() => innerWidth)).toBe(800);
    expect(await unfolded()).toBe(true);
    // A width of 800 alone doesn't fold the pane. It folds once a server is on screen too, comes
    // back at 1600 and folds again at 800.
    await page.evaluate(() => {
      window.openServers('web');
      window.stores.terminal.activateServerConnection('web');
    });
    await expect.poll(unfolded).toBe(false);
    await page.setViewportSize({ width: 1600, height: 900 });
    await expect.poll(unfolded).toBe(true);
    await page.setViewportSize({ width: 800, height: 600 });
    await expect.poll(unfolded).toBe(false);

    // The second click of a double click still meets the list.
    await page.evaluate(() => {
      window.stores.app.issUnfold = true;
      const activate = () => window.stores.terminal.activateServerConnection('web');
      // With once, the listener serves a single click, so the server is activated during the click
      // below and by none after it.
      document.addEventListener('click', activate, { once: true });
    });
    await title().then((box) => page.mouse.click((box?.x ?? 0) + 2, (box?.y ?? 0) + 2));
    // Read without a poll, as the pane has to be there still right after the click; folding at
    // once would put something else under the pointer.
    expect(await unfolded()).toBe(true);
    await expect.poll(unfolded).toBe(false);
    // With no server named there is nothing to make room for, so the pane unfolds though the
    // window is still narrow.
    await page.evaluate(() => window.openServers());
    await expect.poll(unfolded).toBe(true);
  });

  test('the last press decides, also when a screen takes a while to come', async () => {
    await start();
    await page.evaluate(() => {
      // The promise is resolved by the 'arrive' event, which is dispatched after both presses. The
      // screen pressed first is thus still on its way when the second press comes.
      window.arrival = new Promise((arrive) => addEventListener('arrive', () => arrive()));
    });
    for (const name of ['FTP', englishLabel('word.terminal')]) await button(name).click();
    const route = await page.evaluate(async () => {
      dispatchEvent(new Event('arrive'));
      // A timeout runs after the promise callbacks that are already waiting, so a late change to
      // the FTP route would show in the hash that is read next.
      await new Promise((handled) => setTimeout(handled));
      return location.hash;
    });
    expect(route).toBe('#/');
  });

  test('one key leads from part to part of the window, and back to where one was', async () => {
    await start();
    await page.evaluate(() => window.openServers('web'));
    await input('agent').waitFor();
    // An element is known by its label or, where it has none, by its trimmed text.
    const focused = () =>
      page.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent?.trim());
    await input('Terminal').focus();
    // Starting from the terminal's field, the third and the fourth press both end on something
    // with the terminal's name, so that name stands twice.
    const parts = ['agent', 'web', englishLabel('word.terminal'), englishLabel('word.terminal')];
    for (const part of parts) {
      await page.keyboard.press('Control+F6');
      expect(await focused()).toBe(part);
    }
    // One step back and a Tab put the focus on FTP, inside a part. Going on and back again has to
    // return to that button and not to the place where the part was first entered.
    await page.keyboard.press('Control+Shift+F6');
    await page.keyboard.press('Tab');
    await page.keyboard.press('Control+F6');
    await page.keyboard.press('Control+Shift+F6');
    expect(await focused()).toBe('FTP');
  });

  test('the account menu opens and closes by keyboard and leads to the settings', async () => {
    await start();
    await button(englishLabel('setting.account.user')).press('Enter');
    await page.keyboard.press('Tab');
    await page.keyboard.press('Escape');
    expect(await button(englishLabel('word.settings')).count()).toBe(0);
    // Enter names no element, so the menu opens again only if Escape has given the focus back to
    // the account button.
    await page.keyboard.press('Enter');
    // The menu takes the keys a moment after it has opened.
    const hasKeys = () => page.evaluate(() => document.activeElement?.closest('[role=dialog]') !== null);
    await expect.poll(hasKeys).toBe(true);
    await button(englishLabel('word.settings')).press('Enter');
    const dialog = page.getByRole('dialog', { name: englishLabel('word.settings') });
    await dialog.waitFor();
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'hidden' });
    // The focus returns some time after the dialog is hidden, so it is polled.
    await expect
      .poll(() =>
        button(englishLabel('setting.account.user')).evaluate((it) => it === document.activeElement),
      )
      .toBe(true);
  });
});

describe('tabs', () => {
  /** Presses a card's own close button. */
  const close = (name: string) =>
    page
      .locator('li', { has: button(name) })
      .getByRole('button', { name: englishLabel('word.closeTab') })
      .click();

  test('closing the server on screen shows the last one, and never leaves this machine for it', async () => {
    await start();
    await page.evaluate(() => window.openServers('a', 'b', 'c'));
    const shown = () =>
      page.evaluate(() => [window.stores.terminal.serverActive, window.stores.terminal.activeResource]);
    // Dropping a on c puts it behind c, which turns a,b,c into b,c,a. The strip is read as well,
    // since the store alone wouldn't show that the cards were drawn in that order.
    await button('a').dragTo(button('c'));
    const order = () => page.evaluate(() => window.stores.terminal.serverList.map(({ name }) => name).join());
    await expect.poll(order).toBe('b,c,a');
    expect(await page.locator('.tab-strip').innerText()).toMatch(/b\s+c\s+a/);
    await button('a').click();
    expect(await shown()).toEqual(['a', 'remote']);
    // Closing a leaves b and c, and c, the last of them, comes on screen.
    await close('a');
    await expect.poll(shown).toEqual(['c', 'remote']);
    // From here this machine is on screen. Closing c makes b the active server, but the resource
    // shown stays 'local'.
    await page.evaluate(() => window.stores.terminal.activateLocalResource());
    await close('c');
    await expect.poll(shown).toEqual(['b', 'local']);
    await close('b');
    await expect.poll(shown).toEqual(['', 'local']);
    // When this machine is closed too, the resource falls back to 'remote', even with no server
    // left.
    await button(englishLabel('localWorkspace.terminal.close')).click();
    await expect.poll(shown).toEqual(['', 'remote']);
  });

  test('unsaved work keeps its server, this machine and the page, until the person gives it up', async () => {
    await start();
    await page.evaluate(() => {
      window.openServers('web', 'db');
      window.stores.terminal.activateLocalResource();
      // This is the answer that the unsaved work gives when it is to be closed. While it is false,
      // the two closes below leave the servers and this machine open.
      window.mayLeave = false;
      for (const owner of ['terminal:web', 'terminal:db', 'local']) window.openUnsavedWork(owner);
    });
    await close('web');
    await button(englishLabel('localWorkspace.terminal.close')).click();
    const open = () =>
      page.evaluate(() => {
        const { localResourceOpened, serverList } = window.stores.terminal;
        return [localResourceOpened, ...serverList.map(({ name }) => name)];
      });
    expect(await open()).toEqual([true, 'web', 'db']);
    await page.evaluate(() => void Object.assign(window, { mayLeave: true }));
    await close('web');
    await expect.poll(open).toEqual([true, 'db']);

    // Dismissing the browser's question keeps the page where it is, so its stores can be read
    // after a reload that was held back.
    page.on('dialog', (veto) => veto.dismiss());
    const reload = (mayLeave: boolean) =>
      page.evaluate((answer) => {
        window.mayLeave = answer;
        location.reload();
      }, mayLeave);
    await reload(false);
    // Each try of the poll empties the log, so the call has to be found in the very batch that
    // brings it.
    await expect.poll(() => callsOf('app')).toContain('app.cancelClose');
    // Even with leave given, this first reload doesn't go through: app.resumeUnload is called and
    // the tabs are still there. The one after it does load the page anew.
    await reload(true);
    await expect.poll(() => callsOf('app')).toContain('app.resumeUnload');
    expect(await open()).toEqual([true, 'db']);
    await reload(true);
    // The test set mayLeave on the old window, so undefined means that a new page has been loaded.
    await page.waitForFunction(() => window.mayLeave === undefined);
  });

  test('a web console is on screen only with its own route, and leaves its place to its neighbour', async () => {
    // Where there is none any more, the list is.
    await start({ route: '/panel-no' });
    await input('Panel').waitFor();
    await page.evaluate(() => {
      for (const key of ['a', 'b', 'c'])
        window.stores.panel.panelDataConnect.push({ id: key, key, title: key });
    });
    // The person goes on before a busy program has answered.
    const closes = {
      'panelWindow.hasUnsaved': { ok: true, data: false },
      'panelWindow.destroy': { ok: true },
    };
    // With show left unanswered, focus, closing and the move to the neighbour must still go on.
    // The expected calls run from a, shown and destroyed, to b, which takes its place.
    await answerWith({ 'panelWindow.show': 'never', ...closes });
    await button('a').click();
    await input('console').waitFor();
    await close('a');
    await expect
      .poll(() => callsOf('panelWindow'))
      .toEqual([
        ...['panelWindow.show a', 'panelWindow.focus a', 'panelWindow.hasUnsaved a', 'panelWindow.destroy a'],
        ...['panelWindow.show b', 'panelWindow.focus b'],
      ]);
    // When the view can't be destroyed, the reason is shown and the tab stays, so that it still
    // stands for something that exists.
    await answerWith({ 'panelWindow.destroy': { ok: false, error: '视图不存在' } });
    await close('c');
    await page.getByText('视图不存在').waitFor();
    expect(await button('c').count()).toBe(1);
    // Empties the log, so that the list below holds just what the two presses cause.
    await callsOf('panelWindow');
    await answerWith({ 'panelWindow.hasUnsaved': 'never' });
    // The first question gets no answer, so the second press meets a close under way: hasUnsaved
    // is called once, and destroy not at all.
    for (let press = 1; press <= 2; press++) await close('c');
    expect(await callsOf('panelWindow')).toEqual(['panelWindow.hasUnsaved c']);
    // Leaving the panel's route hides b, the console on screen; c was not shown and gets no call.
    await button(englishLabel('header.ftp')).click();
    await input('FTP').waitFor();
    expect(await callsOf('panelWindow')).toEqual(['panelWindow.hide b']);
    // One that ends by itself takes its tab along, wherever the person is.
    await page.evaluate(() => window.main.send('panel_console_callbacks', { type: 'closed', key: 'c' }));
    await button(englishLabel('word.panel')).click();
    // Waiting for b first makes sure that the tabs are drawn before c is counted as gone.
    await button('b').waitFor();
    expect(await button('c').count()).toBe(0);
  });

  test('a web console makes room for a menu or a question, and is there again afterwards', async () => {
    await start({ route: '/panel', answers: { 'panelWindow.picture': { ok: true, data: PICTURE } } });
    await page.evaluate(() => {
      window.stores.panel.panelDataConnect.push({ id: 'a', key: 'a', title: 'a' });
    });
    await button('a').click();
    await input('console').waitFor();
    // callsOf empties the log at each look, so the calls are gathered here and a poll that comes
    // too early loses none.
    const calls: string[] = [];
    const called = async () => {
      calls.push(...(await callsOf('panelWindow')));
      return calls.join();
    };
    for (const ask of [() => button(englishLabel('setting.account.user')).click(), () => askToClose(0)]) {
      await ask();
      // The picture has to be asked for before the view is hidden; it then stands in the page
      // where the console was.
      await expect.poll(called).toMatch(/panelWindow.picture a,panelWindow.hide a$/);
      // The states attached and detached ask whether the image is in the document, not whether it
      // can be seen behind the menu or dialog.
      await page.locator(`img[src="${PICTURE}"]`).waitFor({ state: 'attached' });
      await page.keyboard.press('Escape');
      await expect.poll(called).toMatch(/hide a,panelWindow.show a$/);
      await page.locator(`img[src="${PICTURE}"]`).waitFor({ state: 'detached' });
    }
  });

  test('cards that do not fit stand in a list', async () => {
    await start({ route: '/ftp' });
    await page.evaluate(() => {
      const rest = { body: {} as never, tabList: [], activeKey: 0 };
      // Thirty cards are more than the strip has room for, which brings up the button for the
      // rest.
      for (let id = 0; id < 30; id++)
        window.stores.ftp.ftpDataConnect.push({ id: `${id}`, name: `connection ${id}`, ...rest });
    });
    await button(englishLabel('layout.moreTabs')).click();
    await page.getByRole('menuitem', { name: 'connection 29' }).click();
    // The ids were made from the loop's numbers as text, so the key is '29' and not 29.
    expect(await page.evaluate(() => window.stores.ftp.ftpKey)).toBe('29');
    await expect.poll(() => button('connection 29').isVisible()).toBe(true);
    // Nor does a part of one stand there, whose buttons could be taken for its neighbour's.
    await expect.poll(() => button('connection 0').count()).toBe(0);
  });
});

test('closing the window does what was chosen, or asks again another time', async () => {
  const saved = { ok: true, data: null };
  const refused = { ok: false, error: 'disk full' };
  const quit = ['settings.setCloseAction 0', 'settings.setExitTips 0', 'app.confirmClose'];
  const keep = ['settings.setCloseAction 1', 'settings.setExitTips 0', 'app.confirmClose'];
  await start();
  await callsOf();
  // Each row holds the choice, the answer to setCloseAction and the calls that must follow, in
  // order. Quit goes on to confirmClose even when saving was refused; Minimize then stops with
  // cancelClose. A null choice stands for the cancel button.
  for (const [choice, saving, expected] of [
    ['Quit', saved, quit],
    ['Quit', refused, quit],
    ['Minimize', saved, keep],
    // What was stored before would end the sessions that were to be kept.
    ['Minimize', refused, ['settings.setCloseAction 1', 'app.cancelClose']],
    [null, saved, ['app.cancelClose']],
  ] as const) {
    await answerWith({ 'settings.setCloseAction': saving });
    await askToClose(0);
    if (choice) await page.getByText(choice, { exact: true }).click();
    await button(englishLabel(choice ? 'word.ok' : 'word.cancel')).click();
    await page.getByRole('dialog').waitFor({ state: 'hidden' });
    // The whole list is compared, so a confirmClose too many would fail, and reading it leaves the
    // log empty for the next row.
    expect(await callsOf('app', 'settings')).toEqual(expected);
  }
});

describe('settings', () => {
  test('a section that may not be left stays, and keeps its dialog open', async () => {
    await start();
    await page.evaluate(() => {
      // No section has this path. The dialog shows the account section instead, and the store's
      // path becomes 'account' as well.
      window.stores.config.settingPath = 'nowhere';
      window.stores.config.settingModelOpen = true;
    });
    const dialog = page.getByRole('dialog', { name: englishLabel('word.settings') });
    await input('section account').waitFor();
    await page.evaluate(() => {
      window.mayLeave = false;
    });
    // While leaving isn't allowed, neither another section nor Escape may have an effect; the path
    // in the store must not run ahead of what is shown.
    await dialog.getByRole('button', { name: englishLabel('setting.settings.title') }).click();
    await page.keyboard.press('Escape');
    expect(await input('section account').count()).toBe(1);
    expect(await page.evaluate(() => window.stores.config.settingPath)).toBe('account');
    await page.evaluate(() => {
      window.mayLeave = true;
    });
    await dialog.getByRole('button', { name: englishLabel('setting.settings.title') }).click();
    // Finding this field proves that the section has changed, and Escape now closes the dialog.
    await input('section settings').press('Escape');
    await dialog.waitFor({ state: 'hidden' });
  });
});

test('look, language and menu change at once, and only when they were saved', async () => {
  const refused = { ok: false, error: 'disk full' };
  await start();
  await page.emulateMedia({ colorScheme: 'dark' });
  await page.evaluate(() => window.stores.config.openSettings('theme'));
  const look = () => page.evaluate(() => document.documentElement.dataset.theme);
  const follow = page.getByRole('switch', { name: englishLabel('setting.theme.system') });
  const toggle = (name: string) => page.getByRole('switch', { name }).press('Space');

  await toggle('Follow system');
  await expect.poll(look).toBe('dark');
  await page.emulateMedia({ colorScheme: 'light' });
  await expect.poll(look).toBe('');
  await page.emulateMedia({ colorScheme: 'dark' });
  await expect.poll(look).toBe('dark');
  // Switching off keeps the look of that moment: the system is dark, so 'dark' is saved as the
  // person's own theme.
  await toggle('Follow system');
  await expect.poll(() => follow.isChecked()).toBe(false);
  expect(await look()).toBe('dark');
  expect(await callsOf('settings')).toEqual(
    expect.arrayContaining(['settings.setTheme system', 'settings.setTheme dark']),
  );

  // With includeHidden a role is also found where it is kept from the accessibility tree, as what
  // lies behind an open dialog can be.
  const side = page.getByRole('navigation', { name: englishLabel('layout.navigation'), includeHidden: true });
  const ftp = side.getByRole('button', { name: englishLabel('header.ftp'), includeHidden: true });
  // The refused press must leave the entry in the navigation. The same press with a good answer
  // then takes it out, which shows that the switch had gone back as well.
  await answerWith({ 'settings.set': refused });
  await toggle('FTP');
  await page.getByText('disk full').waitFor();
  expect(await ftp.count()).toBe(1);
  await answerWith({ 'settings.set': { ok: true, data: null } });
  await toggle('FTP');
  await expect.poll(() => ftp.count()).toBe(0);

  const language = page.getByRole('combobox', { name: englishLabel('setting.theme.langSetting') });
  // The first refusal may still be on the screen.
  await answerWith({ 'settings.setLanguage': { ...refused, error: 'still no room' } });
  await language.press('Enter');
  await page.getByRole('option', { name: englishLabel('extra.language.simplifiedChinese') }).click();
  await page.getByText('still no room').waitFor();
  // The dialog still has its English name, so the refused language was not put on screen.
  expect(await page.getByRole('dialog', { name: englishLabel('word.settings') }).count()).toBe(1);
  await answerWith({ 'settings.setLanguage': { ok: true, data: null } });
  await language.press('Enter');
  await page.getByRole('option', { name: englishLabel('extra.language.simplifiedChinese') }).click();
  // From here the dialog is looked for with label instead of englishLabel, as its name is now in
  // the chosen language.
  await page.getByRole('dialog', { name: label('word.settings') }).waitFor();
});

test('everything can be named and seen, light and dark, in the smallest window', async () => {
  await start();
  await page.setViewportSize({ width: 800, height: 600 });
  for (const theme of ['light', 'dark'] as const) {
    await page.evaluate((next) => {
      const { agent, config, terminal } = window.stores;
      config.cutTheme(next);
      // The first round ends with the settings open. They are closed here so that the dark round
      // starts from the same window.
      config.settingModelOpen = false;
      terminal.activateLocalResource();
      window.openServers('web');
      // A running agent is put into the store so that its marks on the screen are examined too; id
      // and status are all that is given, hence the cast.
      agent.state.runsById.set('run', { id: 'run', status: 'running' } as AgentRunDTO);
      agent.state.runsByConversation.set('', ['run']);
    }, theme);
    // Barriers are looked for twice in each theme, once with the account menu over the window and
    // once with the settings open.
    await button(englishLabel('setting.account.user')).click();
    expect(await findBarriers(page)).toEqual([]);
    await page.evaluate(() => window.stores.config.openSettings('theme'));
    await page.getByText(englishLabel('setting.theme.memTit')).waitFor();
    expect(await findBarriers(page)).toEqual([]);
  }
});
