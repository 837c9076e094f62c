/*
 * Tests the list of panels and the consoles opened from it, against panels served by the test
 * itself. Playwright drives the page of the main window, while consoles are windows of their own
 * on the display, so their number, their focus and real key presses go through xdotool and wmctrl.
 * What reached a console is read from the requests its panel received. Program and page are shared
 * by nearly all tests, so each one closes its consoles, and the hooks clear panels, groups and
 * servers between them.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { Locator, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { type PanelOptions, startPanel, type TestPanel } from '../peers/panel';
import { until } from '../peers/until';
import { findBarriers } from './accessibility';
import { answerFileDialogs } from './desktop_dialog';
import { label } from './label';
import { type Program, startProgram } from './program';

let program: Program;
let page: Page;
/**
 * Filled by `start` and closed after each test. A test that replaces a server has to replace its
 * entry here too.
 */
let servers: TestPanel[] = [];
/** Holds what the file dialog gives and takes. */
const folder = mkdtempSync(join(tmpdir(), 'kv-panels-'));

beforeAll(async () => {
  // The file dialog is answered with one fixed path, so an export writes the same file that an
  // import then reads.
  const env = answerFileDialogs(folder, `echo '${folder}/panels.json'`);
  program = await startProgram({ env });
  page = program.page;
});
afterAll(async () => {
  await program.stop();
  rmSync(folder, { recursive: true });
});

/** Each test begins on an empty list. */
beforeEach(() => screen('面板').click());
afterEach(async () => {
  await page.evaluate(async () => {
    // Asks for the first page with up to 100 entries, far more than the 11 panels of the largest
    // test.
    const [panels, groups] = [await window.panel.list('', 1, 100), await window.panelGroup.list()];
    if (panels.ok && panels.data.total > 0)
      await window.panel.deleteAll(panels.data.panels.map(({ id }) => id));
    // If the groups could not be read, the loop runs over an empty list and the rest of the
    // cleaning goes on.
    for (const { id } of groups.ok ? groups.data : []) await window.panelGroup.delete(id);
  });
  // Leaves the screen of panels, so that the click before the next test enters it anew. The
  // servers are closed after that, when no saved panel needs them any more.
  await screen('工具箱').click();
  await Promise.all(servers.map((server) => server.close()));
  servers = [];
});

async function start(options?: PanelOptions): Promise<TestPanel> {
  const server = await startPanel(options);
  servers.push(server);
  return server;
}

/** Saves a panel behind the page's back. */
async function save(title: string, server: TestPanel, groupId = ''): Promise<void> {
  const fields = { title, secretKey: server.key, groupId, proxyId: '' };
  // Not awaited yet: for a panel with a certificate of its own the call ends only after the
  // question in the page is answered, so waiting here would block the answer below.
  const saving = page.evaluate((panel) => window.panel.add(panel), fields);
  if (server.certificate) await trustCertificate(server);
  const saved = await saving;
  expect(saved).toMatchObject({ ok: true });
}

async function trustCertificate({ certificate }: TestPanel): Promise<void> {
  const question = page.getByRole('dialog', { name: label('trust.certificate.title') });
  // Waits for the text of this very certificate, so that a question about another server is not
  // answered by mistake.
  await question.getByText(certificate).waitFor();
  await question.getByRole('button', { name: label('trust.unknown.trust') }).click();
}

const screen = (name: string) => page.locator('#kv-side').getByRole('button', { name, exact: true });
const button = (name: string) => page.getByRole('button', { name, exact: true });
const card = (title: string) => page.getByRole('article', { name: title, exact: true });
const titles = () =>
  page.getByRole('article').evaluateAll((cards) => cards.map(({ ariaLabel }) => ariaLabel));
/**
 * Several messages may stand on the page at once, hence the last one that has the text.
 */
const toast = (text: string) => page.locator('.el-message', { hasText: text }).last().waitFor();
const openTabs = () => page.locator('#kv-header').getByRole('listitem');
const opener = (title: string) => card(title).getByRole('button', { name: label('panel.body.open') });
/**
 * Without an argument there must be exactly one tab, since Playwright refuses to click when a
 * locator matches several.
 */
const closeTab = (tab = openTabs()) => tab.getByRole('button', { name: label('word.close') }).click();

/**
 * A failing call counts as an empty title, so a poll goes on in the moments when no window has the
 * focus.
 */
const titleOn = ({ display }: Program) =>
  display.run('xdotool', 'getwindowfocus', 'getwindowname').catch(() => '');
const focusedTitle = () => titleOn(program);

/** A console's page that has this title from its first key on. */
const titled = (title: string, body: string) =>
  `${body}<script>addEventListener('keydown', () => { document.title = '${title}' }, { once: true })</script>`;

/** The browser keeps all keys from a page that it has not drawn yet. */
const hearsKeys = (title: string, where = program) =>
  expect
    .poll(async () => {
      // Shift types nothing but still raises `keydown`, which makes a page from `titled` take its
      // title. It is pressed again at each attempt, as earlier presses may have been lost.
      await where.display.run('xdotool', 'key', 'shift');
      return titleOn(where);
    })
    .toBe(title);

/** As a person does. After a click that is only played to the page, its window may take the keys back from a console. */
async function clickOnScreen({ display }: Program, target: Locator): Promise<void> {
  // Adds the window's place on the screen to the middle of the element: a window at 100 with a
  // button at 20 that is 30 wide gives 100 + 20 + 15 = 135. This holds as long as the page begins
  // at the window's own corner.
  const place = await target.evaluate((one) => {
    const { x, y, width, height } = one.getBoundingClientRect();
    return [screenX + x + width / 2, screenY + y + height / 2].map((edge) => String(Math.round(edge)));
  });
  // One call moves, clicks and then takes the pointer to the far corner, so that it does not stay
  // over the target.
  await display.run('xdotool', 'mousemove', ...place, 'click', '1', 'mousemove', '1919', '1079');
}

async function windows(): Promise<string[]> {
  // Counts only windows that can be seen. With one program on the display, 1 means that no console
  // is shown and 2 that one stands over the page.
  const found = await program.display.run('xdotool', 'search', '--onlyvisible', '--class', 'kv-term');
  return found.split('\n');
}

/** The only one. */
async function closeConsole(): Promise<void> {
  // Needs a single open tab and a console that lets itself be closed without a question.
  await closeTab();
  await expect.poll(windows).toHaveLength(1);
}

test('a panel is added by its key, shows its loads, and opens in consoles of its own', async () => {
  // The key of the second panel goes into the form first and is then replaced by that of the
  // first, so an address left over from the earlier key would show.
  const [server, other] = [await start(), await start()];
  await page
    .locator('.page-placeholder')
    .getByRole('button', { name: label('word.panel') })
    .click();
  await button(label('word.ok')).click();
  await page.getByPlaceholder(label('panel.popup.form.plo.title')).fill('北京');
  await button(label('word.ok')).click();
  // What is typed next goes to the field that is wrong.
  await page.getByPlaceholder(label('panel.popup.form.plo.secretKey')).and(page.locator(':focus')).waitFor();
  await page.getByPlaceholder(label('panel.popup.form.plo.secretKey')).fill('nonsense');
  await page.keyboard.press('Tab');
  await toast('这不是面板的连接密钥，请从面板重新复制');
  await page.getByPlaceholder(label('panel.popup.form.plo.secretKey')).fill(other.key);
  await page.keyboard.press('Tab');
  // Leaving the field has the key parsed, and the address appears some time after that, so it is
  // polled.
  await expect
    .poll(() => page.getByPlaceholder(label('panel.popup.form.plo.url')).inputValue())
    .toBe(other.url);
  expect(await findBarriers(page)).toEqual([]);
  // The click that saves leaves the key too, and its address comes when it comes.
  await page.evaluate(() => {
    // Holds the answer back for 300 ms, so at the click on OK the form still has the address of
    // the other panel. The wrapper stays in the page until it is reloaded.
    const { parseSecretKey } = window.panel;
    window.panel.parseSecretKey = async (key) => {
      await new Promise((later) => setTimeout(later, 300));
      return parseSecretKey(key);
    };
  });
  await page.getByPlaceholder(label('panel.popup.form.plo.secretKey')).fill(server.key);
  await button(label('word.ok')).click();
  await card('北京').getByText('上行（1.5 KB）').waitFor();
  expect(await findBarriers(page)).toEqual([]);

  // The same panel is opened twice and gets a tab each time. Going back to the list hides the
  // console but leaves its tab.
  for (const at of [0, 1]) {
    await opener('北京').click();
    await openTabs().nth(at).waitFor();
    // The program's own window and the console over it.
    await expect.poll(windows).toHaveLength(2);
    await screen('面板').click();
    await expect.poll(windows).toHaveLength(1);
  }
  await openTabs().first().click();
  await expect.poll(windows).toHaveLength(2);
  // Closes the console that is not in front, so the one shown from the first tab remains.
  await closeTab(openTabs().last());
  await expect.poll(() => openTabs().count()).toBe(1);
  // As the desktop's own key for closing a window does.
  await program.display.run('wmctrl', '-c', 'Console');
  // The last console is gone with its window, so the list has to be back in view and the tab has
  // to disappear.
  await card('北京').getByText('上行（1.5 KB）').waitFor();
  expect(await openTabs().count()).toBe(0);
});

test('whoever goes on while a console is on its way stays there, and finds it among the tabs', async () => {
  await save('慢', await start());
  await screen('工具箱').click();
  await screen('面板').click();
  // The handle keeps the array inside the page, so navigations that happen after this call are
  // still found in it later.
  const places = await page.evaluateHandle(() => {
    const { panel } = window;
    const { open } = panel;
    panel.open = async (...which) => {
      // Puts the real function back at the first call, so just this one opening is held up until
      // the event `goes on` is sent.
      panel.open = open;
      await new Promise((done) => addEventListener('goes on', done, { once: true }));
      return open(...which);
    };
    const seen: string[] = [];
    window.navigation.addEventListener('navigate', ({ destination }) => seen.push(destination.url));
    return seen;
  });
  await opener('慢').click();
  const search = page.getByPlaceholder('搜索面板');
  await search.click();
  // Typed while the opening is still held, so the person is already in the search field when the
  // console arrives.
  await page.keyboard.type('慢');
  await page.evaluate(() => dispatchEvent(new Event('goes on')));
  await openTabs().first().waitFor();
  // The tab is there, but its console stays hidden, so the main window is the only one.
  expect(await windows()).toHaveLength(1);
  // As the screen has it: what is typed into the page itself would never reach a console over it.
  await program.display.run('xdotool', 'type', 'x');
  await expect.poll(() => search.inputValue()).toBe('慢x');
  // An empty list means that the page navigated nowhere when the console became ready.
  expect(await places.jsonValue()).toEqual([]);
  await closeTab(openTabs().first());
  await expect.poll(() => openTabs().count()).toBe(0);
  // The page is shared, so the filter must not be left to the next test.
  await search.fill('');
});

test('a console has the keys once its tab is clicked, and makes way for a menu even when it hangs', async () => {
  // Each key is reported to the server first. After `h` the page then loops for ever, so the
  // report still arrives although the console hangs from then on.
  const typing = `<script>
    addEventListener('keydown', async ({ key }) => {
      await fetch('/typed/' + key);
      while (key === 'h');
    });
  </script>`;
  const server = await start({ page: typing });
  await save('北京', server);
  await button(label('word.refresh')).click();
  await opener('北京').click();
  await openTabs().waitFor();
  await screen('面板').click();
  await expect.poll(windows).toHaveLength(1);
  // Gives the keys to the main window. Exactly one window is visible at this point, so the list
  // spreads into a single id.
  await program.display.run('xdotool', 'windowfocus', '--sync', ...(await windows()));
  await clickOnScreen(program, openTabs());
  await expect.poll(windows).toHaveLength(2);
  for (const key of ['a', 'h']) {
    // Presses the key again at each attempt, since the console may not have the keys yet right
    // after the click on its tab.
    const typed = async () => {
      await program.display.run('xdotool', 'key', key);
      return server.visited;
    };
    await expect.poll(typed).toContain(`/typed/${key}`);
  }

  // The menu belongs to the page underneath, so the console has to be hidden for it and shown
  // again afterwards, without any help from its hanging page.
  await button(label('setting.account.user')).click();
  await expect.poll(windows).toHaveLength(1);
  await page.keyboard.press('Escape');
  await expect.poll(windows).toHaveLength(2);
  await closeConsole();
});

test('whoever comes back from another program goes on in the console', async () => {
  await save('北京', await start({ page: '<title>Editor</title><input autofocus>' }));
  await button(label('word.refresh')).click();
  await opener('北京').click();
  await expect.poll(focusedTitle).toBe('Editor');
  // A page under test would never hear that it gets the keys.
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Emulation.setFocusEmulationEnabled', { enabled: false });
  // The other program has to open on the display of the tested one to be able to take the focus
  // from it.
  const env = { ...process.env, DISPLAY: program.display.name };
  const other = spawn('xev', ['-name', 'Other'], { env, stdio: 'ignore' });
  await expect.poll(focusedTitle).toBe('Other');
  // This activates the main window by its title, yet the keys must end up in the console in front
  // of it.
  await program.display.run('wmctrl', '-a', 'Kelvo');
  await expect.poll(focusedTitle).toBe('Editor');
  other.kill();
  await devtools.detach();
  await closeConsole();
});

test('whoever tires of waiting for a panel calls it off, and may ask again', async () => {
  const server = await start();
  await save('慢', server);
  await button(label('word.refresh')).click();
  // A promise that never settles keeps the opening under way until it is called off.
  server.answers.tmpUrl = () => new Promise(() => {});
  const open = opener('慢');
  await open.click();
  await card('慢')
    .getByRole('button', { name: label('word.cancel') })
    .click();
  // The button to open comes back once the attempt is over, so the answer is changed only after
  // that.
  await open.waitFor();
  // A new empty object drops the hanging answer, and the next attempt succeeds.
  server.answers = {};
  await open.click();
  await openTabs().waitFor();
  // Nobody needs to hear of what they have done themselves.
  expect(await page.getByText('已取消打开面板').count()).toBe(0);
  await closeConsole();
});

test('a panel that tells no figures, or none that can be read, opens all the same', async () => {
  const server = await start();
  await save('慢', server);
  // Each figure is judged by itself: `much` is no number and becomes a dash, while the total of 8
  // can be read, which gives `– / 8 GB`.
  const mem = { used: 'much', total: 8, usedPct: null };
  server.answers.sysloads = () => ({
    code: 1000,
    data: { loads: 'high', cpu: [], mem, sys: { publicIp: {} } },
  });
  await button(label('word.refresh')).click();
  await card('慢').getByText('– / 8 GB').waitFor();
  // Nothing is clicked after this change, so the message shows that the card asks for its figures
  // again by itself.
  server.answers.sysloads = () => ({ code: 1001, message: '太忙' });
  await card('慢').getByText('太忙').waitFor();
  await opener('慢').click();
  await closeConsole();
});

test('whatever a console opens beside itself stands in a tab of its own, and knows the login', async () => {
  // Each key opens a page in another way: a link, a window that gets its address later, a form
  // with and one without a submit event, a click with Control, and a blank window that is written
  // into. The closing tag in the last one is split, as it would otherwise end the surrounding
  // script.
  const ways = `<a id="link" href="/link" target="_blank"></a>
    <form action="/form" method="post" target="_blank"><input name="name" value="value"></form>
    <script>
      const form = document.querySelector('form');
      const ways = {
        a: () => link.click(),
        b: () => {
          const opened = window.open('about:blank');
          setTimeout(() => { opened.location = '/later' }, 50);
        },
        c: () => form.requestSubmit(),
        d: () => form.submit(),
        e: () => link.dispatchEvent(new MouseEvent('click', { ctrlKey: true, bubbles: true, cancelable: true })),
        f: () => window.open('').document.write('<script>fetch("/written")<' + '/script>'),
      };
      addEventListener('keydown', ({ key }) => ways[key]?.());
    </script>`;
  const server = await start({ page: titled('Ways', ways) });
  const asked: string[] = [];
  for (const path of ['/link', '/later', '/form', '/written'])
    server.answers[path] = async (response) => {
      const { method, headers } = response.req;
      // Puts method, path, body and the presence of a cookie into one line. A GET has an empty
      // body, so `GET /link  true` has two spaces.
      asked.push([method, path, await text(response.req), Boolean(headers.cookie)].join(' '));
      response.end();
    };
  await save('北京', server);
  await button(label('word.refresh')).click();
  await opener('北京').click();
  await openTabs().waitFor();
  for (const [key, request, address] of [
    ['a', 'GET /link  true', '/link'],
    ['b', 'GET /later  true', '/later'],
    ['c', 'POST /form name=value true', '/form'],
    ['d', 'POST /form name=value true', '/form'],
    ['e', 'GET /link  true', '/link'],
    // A page that is written has the address of its writer.
    ['f', 'GET /written  true', '/'],
  ] as const) {
    await page.locator('#kv-header').getByText(`${server.url}/`, { exact: true }).waitFor();
    // From the second round on the title is already set, so this then tells that closing the other
    // tab has given the keys back to the first console.
    await hearsKeys('Ways');
    await program.display.run('xdotool', 'key', key);
    // Each attempt empties the list, so no request is carried over to the next key, and a request
    // made twice at once would not pass.
    await expect.poll(() => asked.splice(0), { message: key }).toEqual([request]);
    await openTabs().nth(1).waitFor();
    await page
      .locator('#kv-header')
      .getByText(server.url + address, { exact: true })
      .waitFor();
    await expect.poll(windows).toHaveLength(2);
    await closeTab(openTabs().nth(1));
    await expect.poll(() => openTabs().count()).toBe(1);
  }
  // Where tabs leave no room, they give way to host and port.
  await page.locator('#kv-header .tabs').evaluate((row) => row.setAttribute('style', 'max-width: 240px'));
  const site = page.locator('#kv-header').getByText(`${server.url}/`, { exact: true });
  // Both widths are equal only if nothing of the text is cut off, so the whole address has to fit
  // into the narrowed row.
  expect(await site.evaluate((one) => one.scrollWidth - one.clientWidth)).toBe(0);
  // Later tests use the same page and need the row at its usual width.
  await page.locator('#kv-header .tabs').evaluate((row) => row.removeAttribute('style'));
  await closeConsole();
});

test('a console with unsaved work closes only when the person says so, and Control+F6 leads out of it and back', async () => {
  // A frame that may do little runs apart from its page.
  const editor = `<input autofocus><iframe sandbox srcdoc="<input>"></iframe>
    <script>addEventListener('beforeunload', (event) => event.preventDefault())</script>`;
  await save('北京', await start({ page: titled('Editor', editor) }));
  await button(label('word.refresh')).click();
  await opener('北京').click();
  await hearsKeys('Editor');
  const press = (key: string) => program.display.run('xdotool', 'key', key);
  // First the keys are in the page's own field, and Tab then moves them into the frame. The way
  // out has to work from both. Typing also matters for the end of the test, as browsers ask before
  // leaving only a page that has been used.
  for (const key of ['a', 'Tab']) {
    await press(key);
    await press('ctrl+F6');
    await expect.poll(focusedTitle).toBe('Kelvo终端');
    await press('ctrl+shift+F6');
    await expect.poll(focusedTitle).toBe('Editor');
  }
  // A click on the window's own buttons takes the keys from nobody.
  for (const name of [label('layout.maximise'), label('layout.restore')]) {
    await clickOnScreen(program, button(name));
    // Each of the two buttons gives way to the other, so its disappearance tells that the click
    // has taken effect.
    await button(name).waitFor({ state: 'hidden' });
    await expect.poll(focusedTitle).toBe('Editor');
  }
  // Nor does the question of its cross, once the person stays.
  await clickOnScreen(program, page.locator('.window-controls .quit'));
  const offer = page.getByRole('dialog', { name: label('exitTips.tit') });
  // Escape goes to whatever has the keys, so it may only be pressed once the dialog has them and
  // not the console.
  await offer.locator(':focus').waitFor();
  await press('Escape');
  await offer.waitFor({ state: 'hidden' });
  await expect.poll(focusedTitle).toBe('Editor');
  // Each row gives a way to close, the answer to the question, and the number of tabs left after
  // it. The last row ends the console, so it has to stay last.
  for (const [close, answer, left] of [
    [() => press('alt+F4'), label('word.cancel'), 1],
    [closeTab, label('word.cancel'), 1],
    [closeTab, label('word.close'), 0],
  ] as const) {
    await close();
    await page.getByRole('dialog').getByText('未保存的内容').waitFor();
    // Takes the last button where several in the dialog share the name of the answer.
    await page.getByRole('dialog').getByRole('button', { name: answer, exact: true }).last().click();
    await expect.poll(() => page.getByRole('dialog').count()).toBe(0);
    await expect.poll(() => openTabs().count()).toBe(left);
  }
  await expect.poll(windows).toHaveLength(1);
});

test('a download of a console shows how far it is, and is named before its tab or the program ends', async () => {
  const server = await start({ page: titled('Files', '<a href="/backup" autofocus>Backup</a>') });
  // Does nothing until the download is asked for. The handler then puts in the function that sends
  // the second half.
  let sendRest = () => {};
  server.answers['/backup'] = (response) => {
    // Half of the announced length is sent and the response stays open: 50,000 of 100,000 bytes,
    // which the page shows as 50%.
    const half = Buffer.alloc(50_000);
    response.writeHead(200, {
      'Content-Type': 'application/x-tar',
      'Content-Disposition': 'attachment; filename="backup.tar"',
      'Content-Length': 2 * half.length,
    });
    response.write(half);
    sendRest = () => response.end(half);
  };
  await save('北京', server);
  await button(label('word.refresh')).click();
  await opener('北京').click();
  await hearsKeys('Files');
  // The link has the focus from the start, so Return follows it. The dialog for saving is a window
  // outside the page and gets its key through the display.
  await program.display.run('xdotool', 'key', 'Return');
  await expect.poll(focusedTitle).toBe('Save File');
  await program.display.run('xdotool', 'key', 'alt+s');
  await page.getByText('50% backup.tar').waitFor();
  await expect.poll(focusedTitle).toBe('Files');

  const question = page.getByRole('dialog', { name: label('extra.ending.title') });
  // Closing the tab and interrupting the program both have to name the download. Cancelling must
  // leave it running, or the second round would find no question.
  for (const end of [closeTab, () => program.process.kill('SIGINT')]) {
    await end();
    await question.getByText('北京：正在下载 backup.tar').waitFor();
    await question.getByRole('button', { name: label('word.cancel') }).click();
    await question.waitFor({ state: 'hidden' });
  }
  sendRest();
  await page.getByText('backup.tar：已保存').waitFor();
  // With the file saved there is nothing left to lose, so the same click now closes the console
  // without a question.
  await closeTab();
  await expect.poll(windows).toHaveLength(1);
});

test('the program ends only when the person gives up what consoles have not saved', async () => {
  // With an empty field the page lets itself be closed. With text in it, it objects and sends a
  // beacon, which is delivered even when the page is being left.
  const editor = `<input autofocus oninput="fetch('/typed/' + value)">
    <script>
      addEventListener('beforeunload', (event) => {
        if (!document.querySelector('input').value) return;
        event.preventDefault();
        navigator.sendBeacon('/left');
      });
    </script>`;
  // This test ends the program, so it starts one of its own and leaves the shared one running.
  const own = await startProgram();
  const server = await start({ page: titled('Editor', editor) });
  const fields = { title: '北京', secretKey: server.key, groupId: '', proxyId: '' };
  // The helper `save` works on the shared page, so the panel is added here directly.
  await own.page.evaluate((panel) => window.panel.add(panel), fields);
  const named = (name: string) => own.page.getByRole('button', { name, exact: true });
  await own.page
    .locator('#kv-side')
    .getByRole('button', { name: label('word.panel') })
    .click();
  // The first console stays empty and the second gets a draft, so only one of the two objects to
  // the end.
  for (const text of ['', 'draft']) {
    await own.page
      .locator('#kv-side')
      .getByRole('button', { name: label('word.panel') })
      .click();
    await named('打开面板').click();
    await hearsKeys('Editor', own);
    if (!text) continue;
    await own.display.run('xdotool', 'type', text);
    await expect.poll(() => server.visited).toContain(`/typed/${text}`);
  }
  const question = own.page.getByRole('dialog').getByText('未保存的内容');
  const focused = () => titleOn(own);
  own.process.kill('SIGTERM');
  await question.waitFor();
  // Only then somebody can answer.
  await expect.poll(focused).not.toBe('Editor');
  await named('取消').click();
  await question.waitFor({ state: 'hidden' });
  // The other one had nothing to lose, and is still there too.
  expect(await own.page.locator('#kv-header').getByRole('listitem').count()).toBe(2);
  // The first attempt to end has already sent `/left`. Emptying the list makes sure that the next
  // one comes from the reload.
  server.visited.length = 0;
  // The browser's own question before a page is left stays without an answer.
  await clickOnScreen(own, own.page.locator('#kv-header').getByRole('listitem').last());
  await expect.poll(focused).toBe('Editor');
  await own.display.run('xdotool', 'key', 'F5');
  await expect.poll(() => server.visited).toContain('/left');
  // The reload is still waiting for an answer, and the program has to raise its own question all
  // the same.
  own.process.kill('SIGTERM');
  await question.waitFor();
  await own.page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.close') })
    .last()
    .click();
  // Waits for the program to end by itself with code 0 before `stop` is called, which could
  // otherwise be what ended it.
  expect(await own.ended).toBe(0);
  await own.stop();
});

test('a console leaves the edges to the window, and follows its size, also after a reload', async () => {
  await save('北京', await start());
  // The reload also reads the list anew, so the saved panel appears without the button for
  // refreshing.
  await page.reload();
  await screen('面板').click();
  await opener('北京').click();
  await expect.poll(windows).toHaveLength(2);
  const places = async () =>
    (await program.display.run('wmctrl', '-lG')).split('\n').map((line) => {
      // The columns after the id and the desktop are x, y, width and height. A line with 100, 50,
      // 800 and 600 gives a right edge of 900 and a bottom edge of 650.
      const [x = 0, y = 0, width = 0, height = 0] = line.split(/\s+/).slice(2, 6).map(Number);
      return { right: x + width, bottom: y + height };
    });
  // The window that has filled the screen has its edges again.
  const screenEdge = await page.evaluate(() => window.screen.availWidth);
  await button(label('layout.maximise')).click();
  await expect
    .poll(places)
    .toEqual([
      expect.objectContaining({ right: screenEdge }),
      expect.objectContaining({ right: screenEdge }),
    ]);
  // The last button but one in the header undoes the maximising. The right edge is polled because
  // the window takes a moment to shrink.
  await page.locator('#kv-header').getByRole('button').nth(-2).click();
  await expect.poll(async () => (await places())[0]?.right).toBeLessThan(screenEdge);
  const [{ right, bottom } = { right: 0, bottom: 0 }] = await places();
  // The program comes first in the list and its console second. The console ends 4 pixels short on
  // the right and at the bottom, which leaves the window's edges free to be gripped.
  await expect.poll(places).toEqual([
    { right, bottom },
    { right: right - 4, bottom: bottom - 4 },
  ]);
  const xdotool = (...args: (string | number)[]) => program.display.run('xdotool', ...args.map(String));
  // Takes hold 2 pixels inside the corner, within the margin of 4 that the console leaves free.
  await xdotool('mousemove', right - 2, bottom - 2, 'mousedown', 1);
  for (const way of [20, 40, 60]) await xdotool('mousemove', right - way, bottom - way);
  await xdotool('mouseup', 1, 'mousemove', 1919, 1079);
  // The pointer goes from 2 to 60 pixels inside the old corner, so the window loses 60 - 2 = 58 on
  // each side, and the console keeps its distance of 4.
  const smaller = { right: right - 58, bottom: bottom - 58 };
  await expect.poll(places).toEqual([smaller, { right: smaller.right - 4, bottom: smaller.bottom - 4 }]);
  await closeConsole();
});

test('a panel that has forgotten this machine is bound again, one with another certificate only when asked', async () => {
  const [forgetful, renewed] = [await start({ secure: true }), await start({ secure: true })];
  await save('健忘', forgetful);
  await save('换证', renewed);
  // The panel no longer knows the program, and the attempt to bind again is answered with an
  // error, so the card has to show that message and offer the action.
  forgetful.isBound = false;
  forgetful.answers.bind = () => ({ code: 1001, message: '请稍后' });
  await button(label('word.refresh')).click();
  await card('健忘').getByText('请稍后').waitFor();
  // With this answer removed, binding works again, and the click on the card can succeed.
  delete forgetful.answers.bind;
  await card('健忘')
    .getByRole('button', { name: label('panel.rebind.action') })
    .click();
  await toast(label('panel.rebind.success'));
  await card('健忘').getByText(label('panel.body.load')).waitFor();

  await card('换证').getByText(label('panel.body.load')).waitFor();
  // The port has to be free before the next panel can listen on it. With the same port and token
  // the saved entry still points to it, and only the certificate differs.
  await renewed.close();
  const { port } = new URL(renewed.url);
  const { token } = renewed;
  const other = await startPanel({ secure: true, port: Number(port), token });
  // The panels were started in order, so the renewed one is at index 1. Its successor takes that
  // place and is closed after the test.
  servers[1] = other;
  await card('换证')
    .getByRole('button', { name: label('panel.rebind.trust') })
    .click();
  await trustCertificate(other);
  await card('换证').getByText(label('panel.body.load')).waitFor();
});

test('panels are found in their groups and on their pages, and go with their group', async () => {
  // The first argument is the name that is shown, the second the id by which panels refer to the
  // group.
  await page.evaluate(() => window.panelGroup.add('机房', 'room'));
  // Numbers 10 and 11 go into the group. Eleven panels are one more than a page holds, so the
  // second page has a single card.
  for (let index = 1; index <= 11; index++)
    await save(`panel ${index}`, await start(), index > 9 ? 'room' : '');
  await button(label('word.refresh')).click();
  await expect.poll(() => page.getByRole('article').count()).toBe(10);
  await page.getByText('共 11 条').waitFor();
  await page.getByRole('listitem', { name: '第 2 页' }).click();
  await expect.poll(titles).toEqual(['panel 11']);

  await page.getByPlaceholder('搜索面板名称').fill('panel 3');
  await page.keyboard.press('Enter');
  await expect.poll(titles).toEqual(['panel 3']);
  // Nobody must think that all are gone.
  await page.getByPlaceholder('搜索面板名称').fill('nonsense');
  await page.keyboard.press('Enter');
  await page.getByText(label('word.noMatches')).waitFor();
  expect(await page.getByText(label('panel.empty.title')).count()).toBe(0);
  await page.getByPlaceholder('搜索面板名称').fill('');
  await page.keyboard.press('Enter');
  // The card deleted next is the only one on this page, so the list has to go back to the page
  // before it.
  await page.getByRole('listitem', { name: '第 2 页' }).click();
  await card('panel 11')
    .getByRole('button', { name: label('word.delete') })
    .click();
  await button(label('panel.del.tit')).click();
  // No page is left without a card.
  await expect.poll(() => page.getByRole('article').count()).toBe(10);

  await page.getByRole('toolbar').getByRole('combobox').press('Enter');
  await page.getByRole('option', { name: '机房' }).click();
  // The group had panels 10 and 11, and the latter has just been deleted.
  await expect.poll(titles).toEqual(['panel 10']);
  await page.getByRole('toolbar').getByRole('combobox').press('Enter');
  await page.getByRole('option', { name: '机房' }).waitFor();
  // Past the button that renames it.
  for (const key of ['Tab', 'Tab', 'Enter']) await page.keyboard.press(key);
  await page.getByText(label('panel.group.del.text')).waitFor();
  await button(label('word.deleteGroup')).click();
  // Panel 10 went with its group, which leaves 9 of the 10.
  await expect.poll(() => page.getByRole('article').count()).toBe(9);
});

test('panels move to another installation by a file, which tells of each that could not come', async () => {
  const [lasting, lost] = [await start(), await start()];
  await save('留下', lasting);
  await save('失联', lost);
  await button(label('word.actions')).click();
  await page.getByRole('menuitem', { name: label('word.export') }).click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.export') })
    .click();
  // The message of something else may still stand there, so only the file tells.
  await until(() =>
    expect(JSON.parse(readFileSync(join(folder, 'panels.json'), 'utf8')).panels).toHaveLength(2),
  );
  await page.evaluate(async () => {
    // Empties the list, so whatever stands there after the import can only have come from the
    // file.
    const saved = await window.panel.list();
    if (saved.ok) await window.panel.deleteAll(saved.data.panels.map(({ id }) => id));
  });
  // Closed only after the export, so the file contains a panel that cannot be reached when it is
  // imported.
  await lost.close();
  await button(label('word.actions')).click();
  await page.getByRole('menuitem', { name: label('word.import') }).click();
  await button(label('word.goOn')).click();
  const rows = page.getByRole('dialog').getByRole('row');
  // A row names a panel by title and address together, so each result is looked for in the row of
  // its own panel.
  await rows
    .filter({ hasText: `失联【${lost.url}】` })
    .getByText('无法连接面板')
    .waitFor();
  await rows
    .filter({ hasText: `留下【${lasting.url}】` })
    .getByText(label('resultModel.succeed'))
    .waitFor();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.close') })
    .click();
  // The panel that could not be reached is told of in the dialog but not saved.
  await expect.poll(titles).toEqual(['留下']);
});
