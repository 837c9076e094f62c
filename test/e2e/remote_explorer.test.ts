/** Files on a real server, in the real window, as a person in a hurry works with them. */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type SlowLine, startSlowLine } from '../peers/slow_line';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { findBarriers } from './accessibility';
import { dropFromDesktop } from './desktop_drop';
import { fileRow } from './file_row';
import { label } from './label';
import { letTimePass, type Program, startProgram, stopTime } from './program';

/**
 * The tests share one window and one server and run in the order they stand in. Each takes over
 * the folder on screen, the open texts and the files of the one before: `new.txt`, for one, gets
 * its name in the first test and is used by most that follow.
 */
let program: Program;
let page: Page;
let server: SshServer;
/**
 * A second way to the same server, which `cut` can break while the direct connection goes on.
 */
let line: SlowLine;
let folder: string;
let tools: string;

beforeAll(async () => {
  // Whatever is called slow takes a server an hour to copy or to delete.
  tools = mkdtempSync(join(tmpdir(), 'kv-slow-'));
  // `mkdtempSync` makes a folder that its owner alone may enter, but the server's sessions run
  // these tools as the user who logs in.
  chmodSync(tools, 0o755);
  for (const tool of ['cp', 'rm']) {
    // The arguments are joined and searched for `/slow`: `rm …/docs/slow` sleeps, `rm
    // …/docs/meanwhile` goes straight on to the real tool. That one is called by its full path,
    // because a bare name would find this script again through `PATH`.
    const script = `#!/bin/sh\ncase "$*" in */slow*) sleep 3600;; esac\nexec /bin/${tool} "$@"\n`;
    writeFileSync(join(tools, tool), script, { mode: 0o755 });
  }
  // The folder comes first in `PATH`, so that a plain `cp` or `rm` on the server finds the scripts
  // before the real tools.
  const config = [`SetEnv PATH=${tools}:/usr/bin:/bin`];
  [program, server] = await Promise.all([startProgram(), startSshServer({ config })]);
  // Needs the server's port, so it can't start along with the other two.
  line = await startSlowLine(server.port, 40_000);
  page = program.page;
  server.trustIn(program.dataDir);
  folder = join(server.home, 'site');
  for (const path of ['a/b/c/d/e', 'docs']) mkdirSync(join(folder, path), { recursive: true });
  for (const path of ['a', 'a/b', 'a/b/c']) {
    for (let file = 0; file < 200; file++) writeFileSync(join(folder, path, `file ${file}`), '');
  }
  // The name holds a quote, a space and a dollar sign, which a command on the server must not
  // interpret. The line ends are CRLF, and the first save is expected to keep them.
  writeFileSync(join(folder, "it's $HOME.conf"), 'port=80\r\nuser=www\r\n');
  writeFileSync(join(folder, 'old.txt'), 'old');
  // Everything so far belongs to the user of the test process. Without this the login could be
  // kept from changing it.
  execFileSync('chown', ['-R', '--reference', server.home, folder]);
  const access = { ...accessByKey(server), osType: 0, homeDir: folder };
  // All three hosts lead to one server. The second differs in its port and the third in its host
  // name, so the window asks about their keys when they are first opened. The third has `/` as its
  // folder, which counts as none chosen.
  await page.evaluate(
    async ([direct, far]) => {
      await window.terminal.add({ ...direct, name: '网站' });
      await window.terminal.add({ ...far, name: '远方' });
      await window.terminal.add({ ...direct, host: 'localhost', name: '新机', homeDir: '/' });
    },
    [access, { ...access, port: line.port }] as const,
  );
});
afterAll(async () => {
  line.close();
  await Promise.all([program.stop(), server.stop()]);
  // Goes last, since the server's sessions look for their commands in this folder as long as they
  // run.
  rmSync(tools, { recursive: true });
});

/**
 * The files of this machine have a browser of their own beside this one, with rows that can bear
 * the same names, so the search begins at the remote side.
 */
const pane = () => page.locator('.sftp-explorer .file-pane:visible');
const row = (name: string) => fileRow(pane(), name);
/**
 * The texts of the first cells, in the order on screen. A row without grid cells adds nothing, so
 * an empty folder gives an empty list.
 */
const names = () => pane().getByRole('row').locator('[role=gridcell]:first-child').allInnerTexts();
/**
 * The full path is read from the button's title. Tests wait for it after a change of folder,
 * because a row of the same name may exist in the old folder too.
 */
const path = () =>
  pane()
    .getByRole('button', { name: label('word.path') })
    .getAttribute('title');
/**
 * Sends one key right after the other without waiting for an effect, as somebody in a hurry does.
 * Where a key needs the result of the last one, the test has to wait in between.
 */
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

async function openFiles(host: string): Promise<void> {
  await page.getByRole('treeitem', { name: host }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('word.files') }).click();
}

/**
 * Drops at half the pane's width and 300 pixels below its top edge: a pane at x 400 that is 600
 * wide gets the files at x 700.
 */
async function send(...files: string[]): Promise<void> {
  const { x = 0, y = 0, width = 0 } = (await pane().boundingBox()) ?? {};
  await dropFromDesktop(page, files, x + width / 2, y + 300);
}

test('a folder from the desktop is sent, a new one made, a file renamed, edited and saved, by keys alone', async () => {
  await openFiles('网站');
  // Keys reach the list once a row has the focus, so the test waits for that before it goes on.
  await row('a').and(page.locator(':focus')).waitFor();
  const local = join(program.home, 'from desktop');
  mkdirSync(join(local, 'inner'), { recursive: true });
  writeFileSync(join(local, 'inner/file'), 'sent');
  await send(local);
  // The list shows it by itself once it has arrived.
  await row('from desktop').waitFor();
  expect(readFileSync(join(folder, 'from desktop/inner/file'), 'utf8')).toBe('sent');

  // A link among several files is named, and keeps none of the others.
  const [sheet, link] = ['first.css', 'current.css'].map((name) => join(program.home, name)) as [
    string,
    string,
  ];
  writeFileSync(sheet, '');
  symlinkSync(sheet, link);
  await send(link, sheet);
  await page.getByText(/^current\.css：/).waitFor();
  await row('first.css').waitFor();
  // `existsSync` follows links, and the target of this one exists on the same machine. So it would
  // notice a link that was sent as it is just as well as a copy of its target.
  expect(existsSync(join(folder, 'current.css'))).toBe(false);
  // The row has to go before the arrow keys are counted further down: it would stand between the
  // folders and the file that they should reach.
  rmSync(join(folder, 'first.css'));
  await press('F5');
  await row('first.css').waitFor({ state: 'detached' });

  await row('old.txt').click();
  await press('F2');
  await press('Control+A');
  // `docs` is the name of a folder here, so the server's side is left as it is and the field stays
  // open with the message, ready for another name.
  await page.keyboard.type('docs');
  await press('Enter');
  await pane().getByRole('alert').getByText('新文件或目录已存在').waitFor();
  await press('Control+A');
  await page.keyboard.type('new.txt');
  await press('Enter');
  await row('new.txt').and(page.locator(':focus')).waitFor();
  expect(await findBarriers(page)).toEqual([]);
  // Another file has the old name now, and gets no key that was meant for this one.
  writeFileSync(join(folder, 'old.txt'), 'another');
  await press('F5');
  await row('old.txt').waitFor();
  await row('new.txt').and(page.locator(':focus')).waitFor();
  rmSync(join(folder, 'old.txt'));

  // "配置" as older systems write it is found by keys, too.
  const older = Buffer.from(`${folder}/\xc5\xe4\xd6\xc3`, 'latin1');
  // The path is handed over as bytes, because Node would write a string as UTF-8. With `latin1`
  // each `\x` escape becomes exactly one byte of the name.
  writeFileSync(older, '');
  await press('F5');
  await row('配置').waitFor();
  await press('Home');
  // Each question also presses the key, so the poll walks down the list row by row and ends where
  // the wanted one has the focus. Its place in the list need not be known.
  const goOn = async () => {
    await press('ArrowDown');
    return row('配置').and(page.locator(':focus')).count();
  };
  await expect.poll(goOn).toBe(1);
  rmSync(older);
  await press('F5');
  await row('配置').waitFor({ state: 'detached' });

  // Folders come first: from `a` three steps lead over `docs` and `from desktop` to the first
  // file. A new entry at the top level that sorts before it changes this count.
  await press('Home', 'ArrowDown', 'ArrowDown', 'ArrowDown');
  // Enter opens whatever has the focus, so the place is checked before it is pressed.
  await page.locator(':focus', { hasText: "it's $HOME.conf" }).waitFor();
  await press('Enter');
  await page.locator('.ace_line', { hasText: 'port=80' }).waitFor();
  await press('Control+Home');
  await page.keyboard.type('# mine\n');
  await press('Control+s');
  // The typed `\n` arrives as `\r\n`, like the line ends that the file had. The save takes effect
  // some time after the key, so the file is read until it fits.
  await until(() =>
    expect(readFileSync(join(folder, "it's $HOME.conf"), 'utf8')).toBe('# mine\r\nport=80\r\nuser=www\r\n'),
  );
});

test('after a path was typed, the keys act on its files and not on the text beside them', async () => {
  const text = page.locator('.editor-tabs:visible').getByRole('button', { name: /HOME.conf$/ });
  // First down into `a`, whose first row is `b`, then back up. Each round begins with the focus in
  // the text, which is where the keys would wrongly stay.
  for (const [directory, first] of [
    [join(folder, 'a'), 'b'],
    [folder, 'a'],
  ] as const) {
    await text.click();
    await page.locator('.ace_text-input:focus').waitFor();
    await pane()
      .getByRole('button', { name: label('word.path') })
      .click();
    await page.keyboard.type(directory);
    await press('Enter');
    await row(first).and(page.locator(':focus')).waitFor();
  }
  // Leaves the focus in the text, because the next test goes away and comes back from there and
  // types without a click.
  await text.click();
});

test('whoever comes back from another tab types on in the text, or is at the file where they were', async () => {
  const leaveAndReturn = async () => {
    for (const name of [label('word.localTerminal'), '网站'])
      await page.locator('#kv-header .tab-card', { hasText: name }).click();
  };
  const mark = page.locator('.editor-tabs:visible').getByRole('img', { name: label('word.unsaved') });
  await leaveAndReturn();
  // No click comes before this key. The mark for unsaved changes appears if the letter has landed
  // in the text, and goes once Backspace has restored what was saved. The cursor ends where it
  // was.
  await page.keyboard.type('x');
  await mark.waitFor();
  await press('Backspace');
  await mark.waitFor({ state: 'detached' });
  await row('new.txt').click();
  await leaveAndReturn();
  await row('new.txt').and(page.locator(':focus')).waitFor();
  // Gives the focus back to the text: the next test starts to type at once, at the line below `#
  // mine`.
  await page
    .locator('.editor-tabs:visible')
    .getByRole('button', { name: /HOME.conf$/ })
    .click();
});

test('a text that has changed meanwhile is written over only when somebody asks for it', async () => {
  const file = join(folder, "it's $HOME.conf");
  const notice = page.locator('.notice-bar:visible');
  const openedText = (name: RegExp) => page.locator('.editor-tabs:visible').getByRole('button', { name });
  // Inside this test `line` means a line of the editor and hides the slow line of the same name.
  const line = (text: string) => page.locator('.ace_line:visible', { hasText: text });
  /** The program knows it, too: before that it would ask whoever closes the text. */
  const isSaved = async (text: string) => {
    await until(() => expect(readFileSync(file, 'utf8')).toBe(text));
    await page
      .locator('.editor-tabs:visible')
      .getByRole('img', { name: label('word.unsaved') })
      .waitFor({ state: 'hidden' });
  };
  // Types, saves and expects to be refused: `theirs` is what the file must still hold once the
  // notice is there.
  const change = async (text: string, theirs: string) => {
    await page.keyboard.type(text);
    await press('Control+s');
    await notice.getByText('文件在打开后已被他人修改').waitFor();
    expect(readFileSync(file, 'utf8')).toBe(theirs);
  };
  // Written past the program, which still has the earlier state of the file in mind. That makes
  // the next save a conflict.
  writeFileSync(file, 'theirs');
  await change('# too\n', 'theirs');
  // The notice offers another path to save to. There the text arrives with `# too` in its second
  // line, while the file itself keeps `theirs`.
  await notice.getByRole('textbox').fill(join(folder, 'a/mine'));
  await press('Enter');
  await until(() => expect(readFileSync(join(folder, 'a/mine'), 'utf8')).toMatch(/^# mine\r\n# too/));
  // The key that has saved it there is in no text.
  await openedText(/HOME.conf$/).click();
  await line('theirs').waitFor();

  // From here on the other one is the same person in another tab.
  await openFiles('网站');
  await row("it's $HOME.conf").dblclick();
  await line('theirs').waitFor();
  await press('Control+End');
  await page.keyboard.type(' too');
  await press('Control+s');
  // Saved through the second tab, so for the first one the file has changed behind its back once
  // more.
  await isSaved('theirs too');
  await page
    .locator('.editor-tabs:visible')
    .getByRole('button', { name: label('word.closeTab') })
    .click();
  // `theirs too` has ten characters, so this size shows that the list has taken notice of the
  // save.
  await row("it's $HOME.conf").getByText('10.0 B').waitFor();
  const tabs = page.locator('.workspace-tab-bar:visible .headers');
  await tabs.getByText(label('word.files'), { exact: true }).click();
  await page.locator('.ace_content:visible', { hasText: 'theirs' }).click();
  // With everything selected, the typed lines replace the whole text.
  await press('Control+a');
  await change('# mine\nport=80\n', 'theirs too');
  await notice.getByRole('button', { name: label('editor.overwrite') }).click();
  // The line ends are plain `\n` this time: `theirs`, which was loaded last, had no CRLF to keep.
  await isSaved('# mine\nport=80\n');
  await tabs
    .getByRole('button', { name: label('word.closeTab') })
    .last()
    .click();
});

test('two open texts stay two when their files come to have one name, and go along with the folder above', async () => {
  const read = (path: string) => readFileSync(join(folder, path), 'utf8');
  mkdirSync(join(folder, 'conf'));
  for (const [name, text] of Object.entries({ 'app.conf': 'one', 'app.new.conf': 'two' }))
    writeFileSync(join(folder, 'conf', name), text);
  execFileSync('chown', ['-R', '--reference', server.home, join(folder, 'conf')]);
  // The texts stand in the order in which they were opened: the first is `one` and the last is
  // `two`, whatever their files are called later.
  const opened = page.locator('.editor-tabs:visible li').filter({ hasText: 'app' });
  const line = (text: string) => page.locator('.ace_line:visible', { hasText: text });
  const rename = async (from: string, to: string) => {
    await row(from).click();
    await press('F2', 'Control+A');
    await page.keyboard.type(to);
    await press('Enter');
    await row(to).waitFor();
  };
  // Adds at the end and saves at once, so the contents further down grow step by step: `two`, `two
  // new`, `two newer`, `two newer still`.
  const type = async (text: string) => {
    await press('Control+End');
    await page.keyboard.type(text);
    await press('Control+s');
  };

  await pane()
    .getByRole('button', { name: label('word.refresh') })
    .click();
  await row('conf').dblclick();
  await row('app.conf').dblclick();
  await line('one').waitFor();
  await row('app.new.conf').dblclick();
  await line('two').waitFor();
  await row('app.conf').click();
  await press('Delete');
  await page
    .getByRole('dialog', { name: label('delModel.tit') })
    .getByRole('button', { name: label('word.delete') })
    .click();
  await row('app.conf').waitFor({ state: 'detached' });
  // Now both open texts bear the name `app.conf`: the first had it when its file was deleted, the
  // second gets it here.
  await rename('app.new.conf', 'app.conf');

  await opened.last().click();
  await type(' new');
  await until(() => expect(read('conf/app.conf')).toBe('two new'));
  await opened.first().click();
  await line('one').waitFor();
  // The path of this text now leads to the other one's file. Saving must end in the notice and not
  // put `one old` in place of `two new`.
  await type(' old');
  const notice = page.locator('.notice-bar:visible');
  await notice.getByText('文件在打开后已被他人修改').waitFor();
  expect(read('conf/app.conf')).toBe('two new');
  // The file belongs to the text that has come with it.
  await row('app.conf').dblclick();
  await line('two new').waitFor();

  await pane()
    .getByRole('button', { name: label('sftpFileSelector.parent') })
    .click();
  // Renames the folder above the open text. What is saved next has to arrive under `etc`, without
  // the text being opened again.
  await rename('conf', 'etc');
  await opened.last().click();
  await type('er');
  await until(() => expect(read('etc/app.conf')).toBe('two newer'));
  await opened.first().click();
  // The notice from the refused save still stands. To load the file anew means to give up ` old`,
  // which is why the program asks before it does so.
  await notice.getByRole('button', { name: label('word.refresh') }).click();
  await page.getByRole('button', { name: label('localWorkspace.files.editor.discard') }).click();
  await line('two newer').waitFor();

  // One that is still being saved finds its file again.
  server.freeze();
  await type(' still');
  await row('etc').click();
  await press('F2', 'Control+A');
  await page.keyboard.type('later');
  await press('Enter');
  server.thaw();
  await until(() => expect(read('later/app.conf')).toBe('two newer still'));
});

test('files are copied and cut between folders, and deleted once that is confirmed', async () => {
  await row('new.txt').click();
  await press('Control+c');
  await row('docs').dblclick();
  // Both folders can show a `new.txt`. The path and the empty list together prove that the row
  // awaited below is the pasted one.
  await expect.poll(path).toBe(join(folder, 'docs'));
  await expect.poll(names).toEqual([]);
  // Its menu is open meanwhile, and has no more to say.
  await pane().getByRole('grid').click({ button: 'right' });
  await page.getByRole('menu').waitFor();
  await press('Control+v');
  await row('new.txt').waitFor();
  expect(await page.getByRole('menu').count()).toBe(0);
  // The name is taken by now, so the second paste asks first. Cancelling leaves the single copy
  // there.
  await press('Control+v');
  const question = page.getByRole('dialog', { name: label('word.paste') });
  await question.getByRole('button', { name: label('word.cancel') }).click();

  await row('new.txt').click();
  await press('Delete');
  const deletion = page.getByRole('dialog', { name: label('delModel.tit') });
  await deletion.getByRole('button', { name: label('word.cancel') }).click();
  expect(existsSync(join(folder, 'docs/new.txt'))).toBe(true);

  // A filter begins anew with what is selected.
  await pane().getByRole('search').getByRole('button').click();
  await page.keyboard.type('new');
  // After typing, no row counts as selected, not even one that the filter still shows, so a Delete
  // at this point would have nothing left over from before.
  await expect.poll(() => pane().getByRole('row', { selected: true }).count()).toBe(0);
  await press('Escape');
});

test('what may not be read is named once a folder has been copied without it', async () => {
  const site = join(folder, 'docs/partly');
  mkdirSync(site);
  for (const name of ['key', 'page']) writeFileSync(join(site, name), name);
  execFileSync('chown', ['-R', '--reference', server.home, site]);
  // Mode 0 shuts out the owner too, so the login can list this file but not read it.
  chmodSync(join(site, 'key'), 0);
  const refresh = pane().getByRole('button', { name: label('word.refresh') });
  await refresh.click();
  await row('partly').click();
  await press('Control+c', 'Control+v');
  await page.getByText(join(site, 'key')).waitFor();
  // Pasted where it was copied, the folder gets ` (1)` after its name. The copy goes through with
  // what could be read, and the message has named the rest by its full path.
  expect(readdirSync(`${site} (1)`)).toEqual(['page']);
  for (const path of [site, `${site} (1)`]) rmSync(path, { recursive: true });
  await refresh.click();
});

test('while a folder is copied and another one deleted the pane works on, and each can be stopped', async () => {
  // The name makes the scripts from `beforeAll` sleep, so both copying and deleting this folder
  // last until somebody stops them.
  mkdirSync(join(folder, 'docs/slow/inner'), { recursive: true });
  mkdirSync(join(folder, 'docs/target'));
  execFileSync('chown', ['-R', '--reference', server.home, join(folder, 'docs')]);
  await pane()
    .getByRole('button', { name: label('word.refresh') })
    .click();
  await row('slow').click();
  await press('Control+c');
  await row('target').dblclick();
  await expect.poll(path).toBe(join(folder, 'docs/target'));
  await press('Control+v');
  const work = (text: string) => pane().locator('.work-line', { hasText: text });
  await work('正在粘贴 1 项').waitFor();
  await press('Alt+ArrowUp');
  await row('slow').click();
  // From here on two pieces of work run side by side, each with a line of its own: the paste into
  // `target` and this deletion.
  await press('Delete');
  await page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.delete') })
    .click();
  await work('正在删除 1 项').waitFor();

  // It is going already, so nothing is asked that would stop the next keys.
  await press('Delete');
  // A new folder is made and deleted while both still run. Its path has no `/slow` in it, so the
  // real `rm` gets to work at once.
  await press('Control+Shift+n');
  await page.keyboard.type('meanwhile');
  await press('Enter');
  await row('meanwhile').waitFor();
  await row('meanwhile').click();
  await press('Delete');
  await page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.delete') })
    .click();
  await row('meanwhile').waitFor({ state: 'detached' });

  // Measured while both lines are shown. Each of them goes away in the loop, and the rows must not
  // move up into the space.
  const place = await row('slow').boundingBox();
  for (const text of ['正在粘贴', '正在删除']) {
    await work(text)
      .getByRole('button', { name: label('dialog.break') })
      .click();
    await page.getByText(/已停止/).waitFor();
    await work(text).waitFor({ state: 'detached' });
    // Nobody's click may meet another file than the one that was there.
    expect(await row('slow').boundingBox()).toEqual(place);
  }
  // The program can't know how far a stopped deletion has come, so it says that part of the folder
  // may be gone.
  const results = page.getByRole('dialog').filter({ hasText: '部分内容可能已删除' });
  await results.getByLabel(label('word.close')).click();
  // The scripts were still asleep when they were stopped: nothing had been deleted, and nothing
  // had arrived in `target`.
  expect(existsSync(join(folder, 'docs/slow/inner'))).toBe(true);
  expect(readdirSync(join(folder, 'docs/target'))).toEqual([]);
  // Node removes the folder itself and doesn't run the slow `rm`.
  rmSync(join(folder, 'docs/slow'), { recursive: true });
  rmSync(join(folder, 'docs/target'), { recursive: true });
  await pane()
    .getByRole('button', { name: label('word.refresh') })
    .click();
});

test('files open where the login lands, unless a folder was chosen; paths may begin there', async () => {
  await openFiles('新机');
  await page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  await row('site').waitFor();
  // The host is stored with `/`, yet the pane opens the home folder of the login.
  expect(await path()).toBe(server.home);
  await press('Control+l');
  await page.keyboard.type('~/site/docs');
  await press('Enter');
  await expect.poll(path).toBe(join(folder, 'docs'));
  await press('Control+l');
  // Counted from `docs`, this means `a/b/cc`, which doesn't exist. One Backspace makes it `a/b/c`,
  // one of the folders that were filled with numbered files.
  await page.keyboard.type('../a/b/cc');
  await press('Enter');
  // What was mistyped is there to be corrected, beside the files that still are.
  await pane().locator('input[aria-invalid]:focus').waitFor();
  await row('new.txt').waitFor();
  await press('Backspace', 'Enter');
  await row('file 1').waitFor();
  await page
    .locator('#kv-header .active')
    .getByRole('button', { name: label('word.closeTab') })
    .click();
  // With the tab closed the window is back at the first host, still in `docs`, where the following
  // tests go on.
  await row('new.txt').waitFor();
});

test('a view that is chosen elsewhere holds at once for the files that are open', async () => {
  // Set through the program's settings and not through the pane, so the open pane has to hear of
  // it. The second call brings back the grid, whose rows the other tests search for.
  await page.evaluate(() => window.settings.setViewMode(1));
  await pane().getByRole('listbox').waitFor();
  await page.evaluate(() => window.settings.setViewMode(0));
  await pane().getByRole('grid').waitFor();
});

test('keys and clicks for a file that goes or moves by itself reach no other one', async () => {
  const going = join(folder, 'going');
  mkdirSync(going);
  for (const name of ['a', 'b', 'c']) writeFileSync(join(going, name), name);
  execFileSync('chown', ['-R', '--reference', server.home, going]);
  const goTo = async (directory: string) => {
    await pane()
      .getByRole('button', { name: label('word.path') })
      .press('Enter');
    await page.keyboard.type(directory);
    await press('Enter');
    await expect.poll(path).toBe(directory);
  };
  // The test works in a folder of its own and returns here at the end, because the next one
  // expects to be in `docs`.
  const start = (await path()) ?? '/';
  await goTo(going);
  await row('b').click();
  // The clock stands still before the row goes. So for the page the focus has only just moved from
  // `b` to `c`, and nobody can have seen it.
  await stopTime(page);
  rmSync(join(going, 'b'));
  await press('F5');
  await row('b').waitFor({ state: 'detached' });
  await row('c').and(page.locator(':focus')).waitFor();
  // Counts what the three keys would open: a name field for F2, a dialog for Delete, a text for
  // Enter. An unchanged number means that none of them got through.
  const opened = () => page.locator('.file-name-field, .el-dialog:visible, .editor-tabs li').count();
  const before = await opened();
  await press('F2', 'Delete', 'Enter');
  expect(await opened()).toBe(before);
  // Whoever has looked means the file that has the keys now.
  await letTimePass(page);
  await press('F2');
  await page.locator('.file-name-field').waitFor();
  await press('Escape');

  // Presses where the pointer already is. A click on a row would look for its place anew and so
  // miss the case that is tested here.
  const pressHere = async () => {
    await page.mouse.down();
    await page.mouse.up();
  };
  const selected = () => pane().getByRole('row', { selected: true }).count();
  await row('c').hover();
  await stopTime(page);
  // The list was `a`, `c`, with the pointer on the second row. With `b` back, `c` slides down and
  // `b` lies under the pointer: the first press must select nothing, and the one after a while
  // selects a row.
  writeFileSync(join(going, 'b'), '');
  await press('F5');
  await row('b').waitFor();
  await pressHere();
  expect(await selected()).toBe(0);
  await letTimePass(page);
  await pressHere();
  await expect.poll(selected).toBe(1);
  await goTo(start);
  rmSync(going, { recursive: true });
});

test('what moves to a folder goes into the one on screen of that name; a mistyped path can be corrected', async () => {
  const at = (name: string) => join(folder, 'docs', name);
  mkdirSync(at('backup'));
  for (const name of ['one', 'two']) writeFileSync(at(name), '');
  execFileSync('chown', ['-R', '--reference', server.home, join(folder, 'docs')]);
  await pane()
    .getByRole('button', { name: label('word.refresh') })
    .click();
  // The target is typed as a bare name, without the path before it, and is meant within the folder
  // on screen.
  const moveTo = async (name: string, target: string) => {
    await row(name).click({ button: 'right' });
    await page.getByRole('menuitem', { name: label('rightClick.shift') }).click();
    await page.getByRole('dialog').locator('input:focus').fill(target);
    await press('Enter');
  };
  await moveTo('one', 'backup');
  await row('one').waitFor({ state: 'detached' });
  // What was typed stays and can be corrected.
  await moveTo('two', 'backup/one');
  await page.getByText('目标不是可以进入的目录').waitFor();
  // Three characters go and one comes: `backup/one` becomes `backup/x`, which doesn't exist. The
  // keys arrive because the focus has stayed in the field.
  await press('Backspace', 'Backspace', 'Backspace', 'x');
  await page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.ok') })
    .click();
  await page.getByText('目标目录不存在').waitFor();
  expect([readdirSync(at('backup')), existsSync(at('two'))]).toEqual([['one'], true]);
  // What is left is `backup/`, and now the move succeeds. After the refused click on OK the focus
  // has to be back in the field for this.
  await press('Backspace', 'Enter');
  await row('two').waitFor({ state: 'detached' });
  expect(readdirSync(at('backup')).sort()).toEqual(['one', 'two']);
  rmSync(at('backup'), { recursive: true });
  await pane()
    .getByRole('button', { name: label('word.refresh') })
    .click();
  await row('backup').waitFor({ state: 'detached' });
});

test('what goes down a folder is what was chosen, and a key in it stays closed', async () => {
  const keys = join(folder, 'docs/keys');
  mkdirSync(keys);
  writeFileSync(join(keys, 'id'), '', { mode: 0o600 });
  execFileSync('chown', ['-R', '--reference', server.home, keys]);
  await pane()
    .getByRole('button', { name: label('word.refresh') })
    .click();
  const dialog = page.getByRole('dialog', { name: label('sftp.mode.tit') });
  // Opens the rights of the folder, includes all that is below it, lets `choose` make its change
  // and gives the resulting mode of the file inside. The dialog is closed again, so that it can
  // run twice.
  const change = async (choose: () => Promise<unknown>) => {
    await row('keys').click({ button: 'right' });
    await page.getByRole('menuitem', { name: label('word.permissions') }).click();
    await dialog.getByText(label('sftp.mode.recursive')).click();
    await choose();
    await dialog.getByRole('button', { name: label('word.ok') }).click();
    await page.getByText(label('resultModel.succeed')).filter({ visible: true }).first().waitFor();
    await press('Escape');
    return statSync(join(keys, 'id')).mode & 0o777;
  };
  const owner = dialog.getByRole('combobox').first();
  const chooseSame = async () => {
    await owner.fill('test');
    await page.getByRole('option', { name: 'tester' }).click();
  };
  // Here an owner was chosen and no mode. The key keeps 600 and doesn't take over the folder's
  // mode along the way.
  expect(await change(chooseSame)).toBe(0o600);
  // The field passes through `75` on its way to `755`, so it is really changed, even though it
  // ends with the mode that the folder has.
  const typeSame = async () => {
    for (const mode of ['75', '755']) await dialog.getByPlaceholder('000').fill(mode);
  };
  // A typed mode does go down, but a file gets it without the right to execute: 755 becomes 644.
  expect(await change(typeSame)).toBe(0o644);
  rmSync(keys, { recursive: true });
  await pane()
    .getByRole('button', { name: label('word.refresh') })
    .click();
});

test('what is sent to a folder that was opened through a link shows up there', async () => {
  const [link, target] = [join(folder, 'docs/current'), join(folder, 'a/b/c/d')];
  symlinkSync(target, link);
  await pane()
    .getByRole('button', { name: label('word.refresh') })
    .click();
  // The row shows the link together with its target, so its name is more than `current`.
  await row(`current -> ${target}`).dblclick();
  await row('e').waitFor();
  const file = join(program.home, 'through a link');
  writeFileSync(file, '');
  await send(file);
  await row('through a link').waitFor();
  // The way up leads from `docs/current` to `docs`, not to the parent of the link's target. The
  // next test puts its file into `docs` and looks for it there.
  await pane()
    .getByRole('button', { name: label('sftpFileSelector.parent') })
    .click();
  rmSync(link);
});

test('names with a dot show until they are hidden, and one that is made shows all again', async () => {
  writeFileSync(join(folder, 'docs/.old'), '');
  await pane()
    .getByRole('button', { name: label('word.refresh') })
    .click();
  const choose = async (name: string) => {
    await pane()
      .getByRole('button', { name: label('fileToolbar.actions') })
      .click();
    await page.getByRole('menuitem', { name, exact: true }).click();
  };
  await row('.old').waitFor();
  await choose(label('localWorkspace.files.hideHidden'));
  await row('.old').waitFor({ state: 'detached' });
  await choose(label('localWorkspace.files.preferences.showHidden'));
  await row('.old').waitFor();
  await choose(label('localWorkspace.files.hideHidden'));
  // Choosing from the menu has taken the focus away; the click puts it back into the list, where
  // the shortcut for a new folder is heard.
  await row('new.txt').click();
  await press('Control+Shift+n');
  await pane().locator('input:focus').waitFor();
  await page.keyboard.type('.new');
  await press('Enter');
  await row('.new').waitFor();
  // `.new` alone could have been let through as an exception. That `.old` is back too shows that
  // hiding was switched off.
  await row('.old').waitFor();
});

test('files are copied to this machine and back, also by dragging, and stay where they came from', async () => {
  const local = page.locator('.local-file-browser:visible');
  const localRow = (name: string) => fileRow(local, name);
  await page.getByRole('button', { name: label('word.localFiles') }).click();
  await local.locator('[role=row]:focus').waitFor();
  await localRow('from desktop').dblclick();
  await localRow('inner').waitFor();
  await row('new.txt').click();
  await press('Control+c');
  // This click brings the focus to the local side. The paste goes into the folder that is open
  // there, so `new.txt` appears beside `inner` and not in it.
  await localRow('inner').click();
  await press('Control+v');
  await localRow('new.txt').waitFor();

  await localRow('inner').click();
  // Cutting from one machine to the other is refused with a message, so nothing can be lost at the
  // source.
  await press('Control+x');
  await row('new.txt').click();
  await press('Control+v');
  const refusal = page.getByText(label('sftpFiles.crossCutUnsupported'));
  await refusal.waitFor();

  await press('Alt+ArrowUp');
  await row('docs').and(page.locator('[aria-selected=true]:focus')).waitFor();
  // It lies over the rows, would be what is dropped on, and stays as long as the mouse is on it.
  await page.mouse.move(0, 0);
  await refusal.waitFor({ state: 'hidden' });
  await localRow('inner').dragTo(row('docs'));
  await until(() => expect(readFileSync(join(folder, 'docs/inner/file'), 'utf8')).toBe('sent'));
  // Dragging copies: the file is on the server now and still here.
  expect(existsSync(join(program.home, 'from desktop/inner/file'))).toBe(true);

  // What is typed and not saved yet would stay behind.
  await localRow('new.txt').dblclick();
  const text = page.locator('.ace_content:visible', { hasText: 'old' });
  await text.waitFor();
  await page.keyboard.type('unsaved ');
  const upload = page.getByRole('menuitem', { name: label('sftpFiles.uploadToRemote') });
  const tools = local.getByRole('button', { name: label('fileToolbar.actions') });
  await localRow('new.txt').click();
  await tools.click();
  // While the selected file has unsaved changes, its menu has a disabled item that gives the
  // reason. After the save the item for uploading can be clicked.
  await page.getByRole('menuitem', { name: label('sftpFiles.unsavedLocalFiles'), disabled: true }).waitFor();
  await press('Escape');
  await text.click();
  await press('Control+s');
  await localRow('new.txt').click();
  await tools.click();
  await upload.click();
  await page
    .getByRole('dialog', { name: label('word.upload') })
    .getByRole('button', { name: label('word.cancel') })
    .click();

  // What another program has copied since is newer.
  await localRow('new.txt').click();
  await press('Control+c');
  // The program's own copy has to be complete before the other program takes the clipboard, or it
  // could end up as the newer of the two.
  await page
    .getByText(label('localWorkspace.files.transfer.copyReady', { count: 1 }))
    .first()
    .waitFor();
  writeFileSync(join(program.home, 'late.txt'), 'late');
  const address = `file://${join(program.home, 'late.txt')}`;
  const copy = `printf 'copy\n${address}' | xclip -selection clipboard -t x-special/gnome-copied-files`;
  // `xclip` stays in the background to hand out what was copied. If it kept the output open, `run`
  // would wait for its end. `run` also sets the display, so it is the clipboard of this window
  // that changes.
  await program.display.run('sh', '-c', `${copy} >/dev/null 2>&1`);
  await row('docs').click();
  await press('Control+v');
  await row('late.txt').waitFor();

  // A small window with an open text has room for one side only, and files still find their way across.
  await page.setViewportSize({ width: 640, height: 600 });
  const choose = (side: string) => page.getByRole('button', { name: side }).first().click();
  await choose(label('sftpFiles.remote'));
  await row('docs').click();
  await press('Control+c');
  await choose(label('word.localFiles'));
  // With so little room the editor must not be squeezed flat between the lists.
  expect((await page.locator('.ace_editor:visible').boundingBox())?.height).toBeGreaterThan(200);
  await localRow('new.txt').click();
  await press('Control+v');
  await localRow('docs').waitFor();
  // The size is set back and the local side is hidden, because the next test expects the remote
  // pane without a neighbour.
  await page.setViewportSize({ width: 1600, height: 900 });
  await page
    .getByRole('button', { name: label('sftpFiles.hideLocal') })
    .first()
    .click();
});

test('on a slow line the last of several folders is shown, with the way back; typed text outlives the line', async () => {
  // The folder may exist already from the dragging above; `recursive` makes that no error.
  mkdirSync(join(folder, 'docs/inner'), { recursive: true });
  await openFiles('远方');
  await page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  await row('a').waitFor();
  // No answer is quicker than the next click.
  server.freeze();
  // The rows stay while no answer comes, so four folders are asked for in turn. The last wish
  // counts, and a late answer for `a` must not replace `docs`.
  await row('a').dblclick();
  await row('docs').dblclick();
  await row('a').dblclick();
  await row('docs').dblclick();
  server.thaw();
  await expect.poll(path).toBe(join(folder, 'docs'));
  await row('inner').waitFor();
  // Asked for one folder, and gone on to another before the server has answered.
  await pane().getByRole('grid').click({ button: 'right' });
  server.freeze();
  await page.getByRole('menuitem', { name: label('word.permissions') }).click();
  await press('Alt+ArrowUp');
  server.thaw();
  // The answer is about a folder that is no longer on screen, so the program says so and opens no
  // dialog for it.
  await page.getByText(label('sftp.directoryChanged')).waitFor();
  await pane()
    .getByRole('button', { name: label('localWorkspace.files.back') })
    .click();
  await row('inner').waitFor();
  // Asked for the folder's own rights, and then for a file's, which the list knows at once.
  await pane().getByRole('grid').click({ button: 'right' });
  server.freeze();
  await page.getByRole('menuitem', { name: label('word.permissions') }).click();
  await row('inner').click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('word.permissions') }).click();
  const rights = page.getByRole('dialog', { name: label('sftp.mode.tit') });
  await rights.getByText('inner', { exact: true }).waitFor();
  server.thaw();
  // All that the server knows of the file has come.
  await rights.getByText(/\(\d+\)$/).waitFor();
  // The late answer about the folder has come by now as well, and the dialog must still speak of
  // `inner`.
  expect(await rights.getByText('inner', { exact: true }).count()).toBe(1);
  const sent = join(program.home, 'sent.txt');
  writeFileSync(sent, '');
  // The dialog takes as long to go as for most people, and what is dropped meanwhile is for the folder below it.
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await press('Escape');
  await send(sent);
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await row('sent.txt').waitFor();
  await pane()
    .getByRole('button', { name: label('localWorkspace.files.back') })
    .click();
  await row("it's $HOME.conf").dblclick();
  await page.locator('.ace_line:visible', { hasText: 'port=80' }).waitFor();
  await press('Control+Home');
  await page.keyboard.type('kept ');
  // Breaks the slow line in the middle of typing. The server itself runs on, so a new connection
  // can be made.
  line.cut();
  await pane().getByText('连接已关闭').waitFor();
  await pane()
    .getByRole('button', { name: label('word.retry') })
    .click();
  // It can be pressed once the connection stands.
  await pane()
    .getByRole('button', { name: label('word.refresh') })
    .click();
  await page.locator('.ace_content:visible', { hasText: 'kept # mine' }).click();
  // Saving works with the text from before the break: it was kept, and it finds its file through
  // the new connection.
  await press('Control+s');
  await until(() => expect(readFileSync(join(folder, "it's $HOME.conf"), 'utf8')).toMatch(/^kept # mine/));
  // What was sent over the old connection is found by the new one.
  await page.getByRole('button', { name: label('transferTaskPanel.title') }).click();
  await page.getByRole('button', { name: label('localWorkspace.transfer.actions.revealTarget') }).click();
  await expect.poll(path).toBe(join(folder, 'docs'));

  // Whoever pastes doesn't wait for the last paste, and goes on at once.
  const targets = ['1', '2', '3', '4', '5'].map((name) => join(folder, 'docs', name));
  for (const target of targets) mkdirSync(target);
  execFileSync('chown', ['--reference', server.home, ...targets]);
  await pane()
    .getByRole('button', { name: label('word.refresh') })
    .click();
  await row('5').waitFor();
  await row('sent.txt').click();
  await press('Control+c');
  for (const target of targets) {
    await row(basename(target)).dblclick();
    await expect.poll(path).toBe(target);
    // The way up is pressed right behind the paste, so the folder has changed before the file
    // arrives. The target must be the folder that was open at the paste, not `docs`.
    await press('Control+v', 'Alt+ArrowUp');
    await row('5').waitFor();
  }
  // All five pastes must have ended in their own folders, though none of them was waited for.
  await until(() =>
    expect(targets.map((target) => existsSync(join(target, 'sent.txt')))).not.toContain(false),
  );
});

test('a server that has stopped answering holds nobody back from the rest of the window', async () => {
  await page.locator('.ace_content:visible').click();
  await page.keyboard.type('lost ');
  server.freeze();
  try {
    // This save can't end while the server is frozen, so the tab has work under way and unsaved
    // text when it is closed.
    await press('Control+s');
    await page.getByText('服务器尚未完成操作').waitFor();
    await page.getByRole('treeitem', { name: '网站' }).dblclick();
    await page.locator('#kv-header').getByRole('button', { name: '远方', exact: true }).click();
    await page
      .locator('#kv-header .active')
      .getByRole('button', { name: label('word.closeTab') })
      .click();
    await page
      .getByRole('dialog', { name: label('word.unsaved') })
      .getByRole('button', { name: label('localWorkspace.files.editor.discard') })
      .click();
    // The server is still frozen here: the tab must go without an answer from it.
    await page
      .locator('#kv-header')
      .getByRole('button', { name: '远方', exact: true })
      .waitFor({ state: 'detached' });
  } finally {
    // Also after a failure, so that the clean-up doesn't meet a server that gives no answer.
    server.thaw();
  }
});
