/** Texts of a server in their tabs, and the dialogs that files are moved, replaced and deleted with. */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { sampleServer } from '../../src/web/gallery/sample_server';
import { type Gallery, openGallery } from './gallery';
import { label } from './label';

let gallery: Gallery;
let page: Page;

// One page serves every test here; it is opened once, and the reload before each test drops what
// the one before has left in it.
beforeAll(async () => {
  gallery = await openGallery('Editor', 'FileDialogs');
  page = gallery.page;
});
// If opening has failed, gallery is still undefined, and the ?. keeps a second error from covering
// the first.
afterAll(() => gallery?.close());
beforeEach(async () => {
  await page.reload();
});

type Server = typeof sampleServer;
/**
 * The function travels as its source text and is built anew in the page, so it can't use anything
 * from around it in this file: what it needs must come in as `given`. That and the result must
 * survive the way between Node and the browser. A promise is awaited there.
 */
const onServer = <Result, Given>(work: (server: Server, given: Given) => Result, given?: Given) =>
  page.evaluate(([code, value]) => new Function(`return (${code})(...arguments)`)(window.sftp, value), [
    String(work),
    given,
  ] as const) as Promise<Awaited<Result>>;
/**
 * Writes into the map itself and not through writeFile, so a held or failing save doesn't touch
 * it. To the editor it is a change that somebody else has made.
 */
const put = (path: string, text: string) =>
  onServer((server, [at, content]) => void server.texts.set(at, content), [path, text] as [string, string]);
/**
 * Gives undefined for a path without a text, hence the ?. wherever its result is worked on.
 */
const textOf = (path: string) => onServer((server, at) => server.texts.get(at), path);

const dialog = () => page.getByRole('dialog').filter({ visible: true });
/**
 * Without `exact` a name would also match buttons that merely contain it.
 */
const button = (name: string) => dialog().getByRole('button', { name, exact: true });
/** What stands before the name tells whether it is saved. */
const tab = (name: string) =>
  page.locator('.editor-tabs').getByRole('button', { name: new RegExp(`${name}$`) });
const notice = () => page.locator('.notice-bar').filter({ visible: true });
const marks = () => page.getByRole('img', { name: label('word.unsaved') }).count();
/**
 * The answers of all dialogs since the reload stand here one after another, as in “[false]
 * [true]”.
 */
const answers = () => page.textContent('#dialog-answers');

/** The next save waits for what this gives back, and then fails if that is given a reason. */
async function holdSave(): Promise<(error?: string) => Promise<void>> {
  await onServer((server) => {
    const write = server.writeFile;
    server.writeFile = async (...text) => {
      server.writeFile = write;
      // It starts to listen when the save begins. Letting go before that is heard by nobody, and
      // the save would then wait for ever.
      const { detail: error } = await new Promise<CustomEvent<string>>((done) =>
        addEventListener('goes on', (event) => done(event as CustomEvent), { once: true }),
      );
      // A call without a reason arrives as an empty detail, so the real write runs now, with the
      // text that was handed over when the save began.
      return error ? { ok: false, data: null, error } : write(...text);
    };
  });
  return (error) =>
    page.evaluate((detail) => void dispatchEvent(new CustomEvent('goes on', { detail })), error);
}

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

/** Opens a text, waits until it has the keys, and goes to its end. */
async function edit(path: string): Promise<void> {
  await page.fill('#editor-path', path);
  await page.click('#edit');
  // Several texts can be open at once. The group around the focused element bears the path, which
  // tells this text from another that still has the keys.
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.closest('[role=group]')?.ariaLabel))
    .toBe(path);
  // A field can have the focus and still be read-only, and what is typed then would be lost.
  await page.locator('.ace_text-input:focus:not([readonly])').waitFor();
  await press('Control+End');
}

describe('a text', () => {
  // The last case mixes all three line ends. Each must come back as it was, with nothing but the
  // typed c behind the last one.
  test('keeps its line ends, and what has come with the file can’t be undone', async () => {
    const cases = [
      { text: 'a\nb\n', saved: 'a\nb\nc' },
      { text: 'a\r\nb\r\n', saved: 'a\r\nb\r\nc' },
      { text: 'a\r\nb\nc\rd\n', saved: 'a\r\nb\nc\rd\nc' },
    ];
    for (const [place, { text, saved }] of cases.entries()) {
      const path = `/etc/${place}.conf`;
      await put(path, text);
      await edit(path);
      // Nothing has been typed yet, so this must do nothing. If loading counted as a step, it
      // would empty the text, and “c” alone would be saved.
      await press('Control+z');
      await page.keyboard.type('c');
      await press('Control+s');
      await expect.poll(() => textOf(path)).toBe(saved);
      await expect.poll(marks).toBe(0);
    }
  });

  test('can be typed on while it is saved, and what has come since is unsaved until the next save', async () => {
    await put('/a.txt', '');
    await edit('/a.txt');
    // Has to come before Control+s, since it replaces the function that the save calls.
    const goOn = await holdSave();
    await page.keyboard.type('one');
    await press('Control+s');
    await page.keyboard.type(' two');
    await goOn();
    await expect.poll(() => textOf('/a.txt')).toBe('one');
    // The server has got “one”, as the text was at the first Control+s. “ two” came while that was
    // held, so the mark has to stay.
    expect(await marks()).toBe(1);
    await page.keyboard.type(' three');
    await press('Control+s');
    await expect.poll(() => textOf('/a.txt')).toBe('one two three');
    await expect.poll(marks).toBe(0);
  });

  // The first round fails and leaves the tab open with its text, and the second round goes on from
  // there and succeeds. The second Control+w comes while the tab already waits to close; it must
  // neither ask nor close anything else.
  test('that is closed while it is saved goes once it is, and stays where that fails', async () => {
    await edit('/other.txt');
    for (const reason of ['没有空间', undefined]) {
      await edit('/a.txt');
      const goOn = await holdSave();
      await page.keyboard.type('mine');
      await press('Control+s', 'Control+w', 'Control+w');
      // Another text has the keys when the save ends. The x typed afterwards shows that neither
      // the failure nor the closing tab takes them away.
      await tab('other.txt').click();
      await page.locator('.ace_text-input:focus:not([readonly])').waitFor();
      await goOn(reason);
      if (reason) await page.getByText(`/a.txt: ${reason}`).waitFor();
      else await tab('a.txt').waitFor({ state: 'detached' });
      await page.keyboard.type('x');
      expect(await page.locator('.ace_line:visible', { hasText: 'x' }).count()).toBeGreaterThan(0);
    }
    // The text was there before the typing, and both rounds type into it, so only a part of it is
    // compared.
    expect(await textOf('/a.txt')).toContain('mine');
    expect(await dialog().count()).toBe(0);
  });

  // The tabs stand as saved, meant, last. While the menu of “meant” is open, “saved” goes, and the
  // others move up by one. A menu that remembered the second place would now close “last”.
  test('is the one that its tab’s menu closes, also when another tab has gone meanwhile', async () => {
    for (const path of ['/saved.txt', '/meant.txt', '/last.txt']) await edit(path);
    await tab('saved.txt').click();
    await page.locator('.ace_text-input:focus:not([readonly])').waitFor();
    const goOn = await holdSave();
    await page.keyboard.type('mine');
    await press('Control+s', 'Control+w');
    await tab('meant.txt').click({ button: 'right' });
    await goOn();
    await tab('saved.txt').waitFor({ state: 'detached' });
    await page.getByRole('menuitem', { name: label('word.closeTab') }).click();
    await expect.poll(() => tab('meant.txt').count()).toBe(0);
    expect(await tab('last.txt').count()).toBe(1);
  });

  test('shows every underscore', async () => {
    // Three line ends make four lines, and edit() leaves the cursor in the last one, away from the
    // two that are compared.
    await put('/a.conf', '____\n\n\n');
    await edit('/a.conf');
    const pictureOf = async (line: number) => {
      const { x = 0, y = 0 } = (await page.locator('.ace_line:visible').nth(line).boundingBox()) ?? {};
      return page.screenshot({ clip: { x, y, width: 30, height: 18 } });
    };
    // The second line is empty. Equal pictures would mean that the underscores are cut off or
    // covered.
    expect((await pictureOf(0)).equals(await pictureOf(1))).toBe(false);
  });

  // Editors like to add closing brackets, tags, list marks and the stars of a comment. As the
  // whole text is typed here, anything added would stand twice, for example “- - two” in the list.
  test('holds what was typed into it, but for the indentation', async () => {
    const cases = [
      ['/nginx.conf', 'http {\nserver {\nlisten 80;\n}\n}\n'],
      ['/app.js', 'function a() {\nif (b) {\nc("d");\n}\n}\n'],
      ['/page.html', '<ul>\n<li>mine</li>\n</ul>\n'],
      ['/README.md', '- one\n- two\n'],
      ['/main.c', '/**\n* mine\n*/\n'],
    ] as const;
    for (const [path, text] of cases) {
      await put(path, '');
      await edit(path);
      await page.keyboard.type(text);
      await press('Control+s');
      // Spaces and tabs at the start of each line are taken out before comparing, since the editor
      // may indent new lines by itself.
      await expect.poll(async () => (await textOf(path))?.replaceAll(/^[ \t]+/gm, '')).toBe(text);
    }
    await put('/Makefile', '');
    await edit('/Makefile');
    await page.keyboard.type('all:\n');
    await press('Tab');
    // Tab makes no block of lines of this word.
    await page.keyboard.type('ifeq');
    await press('Tab');
    await page.keyboard.type('x');
    await press('Control+s');
    // Both Tabs have to arrive as real tab characters, the one at the start of the line and the
    // one behind the word.
    await expect.poll(() => textOf('/Makefile')).toBe('all:\n\tifeq\tx');
  });

  test('the list of words takes no key until it is asked for', async () => {
    await put('/hosts', '10.0.0.4 web1\n');
    await edit('/hosts');
    const suggested = page.locator('.ace_autocomplete').filter({ visible: true });
    await page.keyboard.type('10.0.0.5 web');
    await suggested.waitFor();
    // The list is open, and still the Tab goes to the text: from column 12 it fills up to 16 with
    // four spaces.
    await press('Tab');
    // A list that is just closing doesn't open for the next word.
    await suggested.waitFor({ state: 'hidden' });
    await page.keyboard.type('web');
    await suggested.waitFor();
    // Enter, too, breaks the line here and takes no word from the open list.
    await press('Enter');
    await page.keyboard.type('web');
    await suggested.waitFor();
    // Escape closes the list, and the next Tab still belongs to the text.
    await press('Escape', 'Tab');
    await page.keyboard.type('we');
    await press('Control+Space');
    await suggested.waitFor();
    // The list was asked for by Control+Space, so this Enter does choose from it and makes “web”
    // of “we”.
    await press('Enter', 'Control+s');
    // The second line has four spaces from the first Tab. In the third, the Tab after Escape fills
    // column 3 up to 4 with one space, and the word behind it is the chosen one.
    await expect.poll(() => textOf('/hosts')).toBe('10.0.0.4 web1\n10.0.0.5 web    web\nweb web');

    // The list comes a moment after the last key, when the person may be elsewhere.
    await page.keyboard.type(' we');
    await page.focus('#editor-path');
    // There is nothing to wait for when a list must not come. Counting at once would pass before
    // it had the time to appear.
    await page.evaluate(() => new Promise((passed) => setTimeout(passed, 500)));
    expect(await suggested.count()).toBe(0);
  });

  test('the key after an undo adds to what has come back', async () => {
    await put('/a.txt', 'old, old\nold\n');
    await edit('/a.txt');
    await press('Control+h');
    await page.locator('.ace_search_field:focus').fill('old');
    // All three places must be found before they are replaced, or the undo would have less to
    // bring back.
    await page.getByText('1 / 3').waitFor();
    await press('Tab');
    await page.locator('.ace_search_field:focus').fill('new');
    await press('Alt+Enter');
    await page.locator('.ace_text-input:focus').waitFor();
    await press('Control+z');
    await page.keyboard.type('x');
    await press('Control+s');
    // Takes out a single x, wherever it stands. A key that replaced a selection left by the undo,
    // or that was typed at several places, would leave another text than the first one.
    await expect.poll(async () => (await textOf('/a.txt'))?.replace('x', '')).toBe('old, old\nold\n');
  });

  test('“Paste” in the menu means the place that was clicked, not a selection out of sight', async () => {
    // Belongs to the browser context, so the reload before a test doesn't take it back.
    await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
    const lines = Array.from({ length: 200 }, (_, place) => `line ${place}`);
    await put('/a.txt', lines.join('\n'));
    await edit('/a.txt');
    await press('Control+Home', 'Shift+End', 'Control+c');
    await page.locator('.ace_content:visible').hover();
    await page.mouse.wheel(0, 1500);
    const clicked = page.locator('.ace_line:visible', { hasText: 'line 62' });
    await clicked.click({ button: 'right', position: { x: 200, y: 8 }, force: true });
    await page.getByRole('menuitem', { name: label('word.paste') }).click();
    await page.locator('.ace_line:visible', { hasText: 'line 62line 0' }).waitFor();
    await press('Control+s');
    await expect.poll(async () => (await textOf('/a.txt'))?.split('\n')[0]).toBe('line 0');
  });

  test('what was typed outlives the connection; everything else is read again', async () => {
    await edit('/clean.txt');
    await edit('/typed.txt');
    await page.keyboard.type('mine');
    await onServer((server) => {
      const write = server.writeFile;
      // Fails once, as a save does when the connection breaks, and then gives way to the real
      // function.
      server.writeFile = async () => {
        server.writeFile = write;
        return { ok: false, data: null, error: '连接已断开' };
      };
    });
    await press('Control+s');
    await page.getByText('连接已断开').waitFor();
    await put('/clean.txt', 'theirs');
    // As if the broken save had got only a part of the text across. It differs from what was read
    // before, so the next save has to ask.
    await put('/typed.txt', 'cut o');
    // Another value here stands for a new connection to the same server; further down, “other”
    // stands for another server.
    await page.fill('#editor-session', '2');
    await tab('clean.txt').click();
    await page.getByText('theirs').waitFor();
    await tab('typed.txt').click();
    await page.locator('.ace_text-input:focus').waitFor();
    await press('Control+s');
    await notice().getByText('已被他人修改').waitFor();
    await notice()
      .getByRole('button', { name: label('editor.overwrite') })
      .click();
    // What is written must begin as the file did when it was read and end with what was typed, so
    // “cut o” is gone. The s lets the dot run across line ends.
    await expect.poll(() => textOf('/typed.txt')).toMatch(/^server .*mine$/s);
    await notice().waitFor({ state: 'detached' });
  });

  test('what a colleague has changed, and what another server has, is not written over unasked', async () => {
    await put('/a.txt', 'loaded ');
    await edit('/a.txt');
    await page.keyboard.type('mine');
    // Changes the file after it was read, so the save finds something else than it started from.
    await put('/a.txt', 'theirs');
    await press('Control+s');
    await notice().getByText('已被他人修改').waitFor();
    expect(await textOf('/a.txt')).toBe('theirs');
    await notice().getByRole('textbox').fill('/mine.txt');
    await notice().getByRole('button', { name: '另存为' }).click();
    await expect.poll(() => textOf('/mine.txt')).toBe('loaded mine');
    await notice().waitFor({ state: 'detached' });

    // Saving under another name has moved the tab to the new path; the old name is gone from it.
    await tab('mine.txt').click();
    await page.locator('.ace_text-input:focus:not([readonly])').waitFor();
    await press('Control+End');
    await page.keyboard.type('!');
    await page.fill('#editor-session', 'other');
    await tab('mine.txt').click();
    await page.locator('.ace_text-input:focus').waitFor();
    await press('Control+s');
    await notice().getByText('来自另一台服务器').waitFor();
    // The path exists on this server, too, but the text came from elsewhere. The “!” must not have
    // been written.
    expect(await textOf('/mine.txt')).toBe('loaded mine');
    await notice()
      .getByRole('button', { name: label('word.refresh') })
      .click();
    // Reading again would drop the “!”, so it asks first, and a no leaves the text as it is.
    await button(label('word.cancel')).click();
    await dialog().waitFor({ state: 'detached' });
    await page.locator('.ace_line:visible', { hasText: 'loaded mine!' }).waitFor();
  });

  test('nothing unsaved is closed without a yes', async () => {
    await edit('/a.txt');
    await page.keyboard.type('x');
    // Whoever closes it by mistake and types on keeps it.
    await page.locator('.editor-tabs li', { hasText: 'a.txt' }).getByRole('button').last().click();
    // Enter would go to the text if it came before the dialog has the keys.
    await dialog().locator(':focus').waitFor();
    // The focused button must be the one that keeps the text. The keys then return to it, and “yz”
    // goes on behind the x.
    await page.keyboard.press('Enter');
    await dialog().waitFor({ state: 'detached' });
    await page.keyboard.type('yz');
    await page.locator('.ace_line:visible', { hasText: 'xyz' }).waitFor();
    await edit('/b.txt');
    await page.click('#leave');
    // b.txt is in front and unchanged, and yet the question has to name a.txt, the one that is
    // unsaved.
    await dialog().getByText('/a.txt').waitFor();
    await button(label('word.cancel')).click();
    await dialog().waitFor({ state: 'detached' });

    await tab('b.txt').click({ button: 'right' });
    await page.getByRole('menuitem', { name: label('rightClick.closeOthers') }).click();
    await button(label('localWorkspace.files.editor.discard')).click();
    await tab('a.txt').waitFor({ state: 'detached' });
    // With a.txt discarded nothing is unsaved, so the last tab goes without a question.
    await page.click('#leave');
    await tab('b.txt').waitFor({ state: 'detached' });
  });

  test('each of several that a crash has left at one path comes back, in a tab of its own', async () => {
    await put('/a.txt', 'now');
    await page.evaluate(async () => {
      for (const text of ['first', 'second']) {
        // Path and server are the same for both, and only draftId tells them apart. Filed by path,
        // the second would replace the first.
        const draft = { draftId: text, server: 'web', path: '/a.txt', text, baseVersion: '' };
        await window.serverText.saveDraft(draft);
      }
    });
    await page.fill('#editor-session', '2');
    await notice()
      .getByRole('button', { name: label('editor.openLeft') })
      .click();
    const line = (text: string) => page.locator('.ace_line:visible', { hasText: text });
    // The one that was saved last has the first tab. Each tab shows the file as it is now until
    // its own text is restored.
    for (const [place, text] of ['second', 'first'].entries()) {
      await page.locator('.editor-tabs li').nth(place).click();
      await line('now').waitFor();
      await notice()
        .getByRole('button', { name: label('localWorkspace.files.editor.restore') })
        .click();
      await line(text).waitFor();
    }
    expect(await notice().count()).toBe(0);
    // Restoring the second tab must not have changed the first.
    await page.locator('.editor-tabs li').first().click();
    await line('second').waitFor();
  });

  test('one that can’t be read is asked for again', async () => {
    await onServer((server) => {
      const read = server.readFile;
      server.readFile = async () => {
        server.readFile = read;
        return { ok: false, data: '' };
      };
    });
    // edit() can't be used, as it waits until the text can be typed into, which doesn't happen
    // while reading fails.
    await page.fill('#editor-path', '/a.txt');
    await page.click('#edit');
    await page
      .getByRole('alert')
      .getByRole('button', { name: label('word.retry') })
      .click();
    await page.getByText('server_name').waitFor();
  });
});

describe('a dialog', () => {
  test('replaces only what was chosen, and gives that back first', async () => {
    await page.click('#open-overwrite');
    await dialog().getByText('覆盖 0 项，合并 0 项，跳过 3 项').waitFor();
    await button(label('word.ok')).click();
    // Nothing was chosen for the three that exist, so they are skipped. What goes on is new.txt
    // alone, which meets no file of its name.
    await expect.poll(answers).toBe('[[{"path":"/srv/www/new.txt","type":0}]]');
    await page.click('#open-overwrite');
    await dialog()
      .getByRole('radiogroup', { name: '/srv/www/deploy.sh' })
      .getByText(label('word.replace'))
      .click();
    await dialog().getByText('覆盖 1 项，合并 0 项，跳过 2 项').waitFor();
    await button(label('word.ok')).click();
    // The first answer still stands in front of this one, so only a part is compared. The replaced
    // file comes before the new one.
    await expect
      .poll(answers)
      .toContain('[[{"path":"/srv/www/deploy.sh","type":0},{"path":"/srv/www/new.txt"');
  });

  test('deletes by one answer, which names the files; whoever still types says no', async () => {
    await page.click('#open-remove');
    await dialog().getByText('4 项', { exact: true }).waitFor();
    await dialog().getByText('deploy.sh').waitFor();
    // Stands for somebody who was still typing when the question came: the first Enter must mean
    // no.
    await press('Enter');
    await expect.poll(answers).toBe('[false]');
    await page.click('#open-remove');
    await button(label('word.delete')).click();
    await expect.poll(answers).toBe('[false] [true]');
  });

  test('finds the directory to move to, in which a refused new one keeps its name', async () => {
    await page.click('#open-move');
    await button(label('sftpFileSelector.selectDirectory')).click();
    const picker = dialog().filter({ hasText: label('sftpFileSelector.selectDirectory') });
    await picker.getByText('已选择： /srv/www').waitFor();
    await picker.getByRole('button', { name: label('word.newFolder') }).click();
    await picker.getByPlaceholder(label('sftpFileSelector.folderName')).waitFor();
    await page.keyboard.type('releases');
    await press('Enter');
    await page.getByText('文件或目录已存在').waitFor();
    // The refused name stays in its field, to be changed and not typed again.
    expect(await picker.getByRole('textbox', { name: label('word.newFolder') }).inputValue()).toBe(
      'releases',
    );
    // Closes the field for the name but not the picker, which is used further on.
    await press('Escape');
    // A file is no place to move to. Its row is disabled, so a plain click would wait in vain; the
    // forced one must choose nothing.
    await picker.getByRole('row', { name: 'deploy.sh', disabled: true }).click({ force: true });
    await picker.getByText('shared').click();
    await picker.getByRole('button', { name: label('word.ok') }).click();
    await picker.waitFor({ state: 'detached' });
    await button(label('word.ok')).click();
    await expect.poll(answers).toBe('[true,"/srv/www/shared"]');
  });

  test('changes the rights that were touched, and leaves each file the rest', async () => {
    await page.fill('#path', '/srv/www /srv/shared');
    await page.click('#open-permissions');
    await dialog()
      .getByRole('group', { name: label('sftp.mode.common') })
      .getByText(label('sftp.mode.read'))
      .click();
    await dialog().getByText(label('sftp.mode.recursive')).click();
    await button(label('word.ok')).click();
    await dialog().getByText('成功 2 个').waitFor();
    // Taking the reading from the others turns their digit into 1, which is execute alone. The
    // digits in front are those of each file: /srv/shared keeps its leading 2, and /srv/www its 0.
    expect(await onServer((server) => [...server.rights])).toEqual([
      ['/srv/www', ['0751', null, null, true]],
      ['/srv/shared', ['2751', null, null, true]],
    ]);
    await press('Escape');
    await expect.poll(answers).toBe('[true]');
  });
});
