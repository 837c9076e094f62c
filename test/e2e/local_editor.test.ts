/*
 * Types into the text editor, saves, and compares the files on the disk with what should have
 * reached them, above all where a text could get lost: a killed program, a change from outside, a
 * rename, a full disk. The display and the home folder are made apart from the program, because
 * the first test stops the program and starts another one on the same two. The tests run in order
 * on one growing state: the text of site.conf and the place of the caret pass from one to the
 * next, and so do the open texts.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { canMount, smallDisk } from '../peers/bad_disks';
import { removeFolder } from '../remove_folder';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Display, openDisplay, type Program, startProgram } from './program';

let display: Display;
let home: string;
let program: Program;

beforeAll(async () => {
  display = await openDisplay();
  // The temporary folder may be reached through a link. The paths are later compared with those
  // the program reports, so the real one is used from the start.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'kv-editor-')));
  mkdirSync(at(''));
  // Three ways to end lines: as on Windows, mixed, and no line end at all.
  for (const [name, text] of Object.entries({ 'site.conf': 'one\r\n', 'mixed.txt': 'a\r\nb\n', other: 'x' }))
    writeFileSync(at(name), text);
  program = await startProgram({ display, home });
  const request = { path: at(''), requestId: crypto.randomUUID(), filter: '' };
  await program.page.evaluate((request) => window.localFile.list(request), request);
  await openFiles();
});
// The program goes first, since it still uses the display and the home folder.
afterAll(async () => {
  await program?.stop();
  display.close();
  removeFolder(home);
});

const at = (name: string) => join(home, 'work', name);
const read = (name: string) => readFileSync(at(name), 'utf8');
const editor = () => program.page.locator('.editor-tabs:visible');
const button = (name: string) => program.page.getByRole('button', { name, exact: true });
const notice = (text: string) => editor().getByRole('alert').filter({ hasText: text });
const type = (text: string) => program.page.keyboard.type(text);
const press = (key: string) => program.page.keyboard.press(key);

async function openFiles(): Promise<void> {
  await button(label('word.localTerminal')).first().waitFor();
  await button(label('word.files')).click();
}

/**
 * A double click returns long before the text is there. The editor's group carries the full path
 * as its name and is busy until the file has been read.
 */
async function open(name: string): Promise<void> {
  await program.page.locator('.local-file-browser [data-row-key]').filter({ hasText: name }).dblclick();
  await editor()
    .getByRole('group', { name: at(name) })
    .and(program.page.locator('[aria-busy=false]'))
    .waitFor();
}

const isStored = (path: string) =>
  expect
    .poll(async () => {
      // A failed listing gives false, which contains no path, so the poll just asks again.
      const drafts = await program.page.evaluate(() => window.localFile.listDrafts());
      return drafts.ok && drafts.data.map((draft) => draft.path);
    })
    .toContain(path);

test('what was typed and never saved outlives a killed program, and is saved as the file ends its lines', async () => {
  await open('site.conf');
  await type('zero\n');
  // The program may be stopped only once the draft is on record; before that there would be
  // nothing to restore.
  await isStored(at('site.conf'));
  await program.stop();
  program = await startProgram({ display, home });
  await openFiles();
  await open('site.conf');
  // Nobody has decided yet: neither text may get lost.
  await type('lost');
  await button(label('localWorkspace.files.editor.restore')).click();
  await notice('草稿').waitFor({ state: 'detached' });
  await editor().locator('.ace_line', { hasText: 'zero' }).waitFor();
  await button(label('word.save')).click();
  // The word lost is missing because the editor took no keys before the decision. The typed \n has
  // become \r\n, as in the rest of the file.
  await expect.poll(() => read('site.conf')).toBe('zero\r\none\r\n');
});

test('a file that another program has changed is not written over', async () => {
  writeFileSync(at('site.conf'), 'theirs\n');
  await type('mine ');
  await press('Control+s');
  await notice('文件已被外部修改').waitFor();
  expect(read('site.conf')).toBe('theirs\n');
  expect(await findBarriers(program.page)).toEqual([]);
  // Reading the file again would cost the unsaved words, so it goes on only after they are given
  // up.
  await editor()
    .getByRole('button', { name: label('word.refresh') })
    .click();
  await button(label('localWorkspace.files.editor.discard')).click();
  await editor().locator('.ace_line', { hasText: 'theirs' }).waitFor();
  expect(await notice('文件已被外部修改').count()).toBe(0);
});

test('what is typed while a text is on the way into its file stays, and goes there next', async () => {
  await program.page.evaluate(() => {
    const { localFile } = window;
    const { saveText } = localFile;
    // Holds up exactly one save. The real function is put back before the wait, so the second save
    // goes straight through, while the first keeps the text it was called with until the event
    // comes.
    localFile.saveText = async (...request) => {
      localFile.saveText = saveText;
      await new Promise((done) => addEventListener('goes on', done, { once: true }));
      return saveText(...request);
    };
  });
  await type('one ');
  await press('Control+s');
  await type('two ');
  await program.page.evaluate(() => dispatchEvent(new Event('goes on')));
  // The file gets the text as it was at Control+s, without the two typed meanwhile. The next save
  // brings two and three, and must not take the program's own writing for a change from outside.
  await expect.poll(() => read('site.conf')).toBe('one theirs\n');
  await type('three ');
  await press('Control+s');
  await expect.poll(() => read('site.conf')).toBe('one two three theirs\n');
});

test('a file that gets another name while it is open takes what was typed along, and is saved there', async () => {
  const rename = async (from: string, to: string) => {
    await program.page.locator('.local-file-browser [data-row-key]').filter({ hasText: from }).click();
    await press('F2');
    await program.page
      .getByRole('dialog', { name: label('word.rename') })
      .locator('input:focus')
      .fill(to);
    await press('Enter');
    // The group with the new path shows that the editor has followed the rename, and the click
    // gives it the keys back from the list.
    await editor()
      .getByRole('group', { name: at(to) })
      .click();
  };
  await type('four ');
  await rename('site.conf', 'page.conf');
  await press('Control+s');
  await expect
    .poll(() => existsSync(at('page.conf')) && read('page.conf'))
    .toBe('one two three four theirs\n');
  // A save that still went to the old path would have made this file anew.
  expect(existsSync(at('site.conf'))).toBe(false);
  // The tests below open the file by its first name again.
  await rename('page.conf', 'site.conf');
});

test('a file with mixed line ends is only shown', async () => {
  await open('mixed.txt');
  // Neither the typing nor the save may have an effect, since saving with one kind of line end
  // would change lines nobody touched.
  await type('lost');
  await press('Control+s');
  await editor().getByText('MIXED', { exact: true }).waitFor();
  expect(read('mixed.txt')).toBe('a\r\nb\n');
});

test('a double click shows what another program has written since, where the person was', async () => {
  // So many lines do not fit into the window, so whether the last one is in sight tells where the
  // text is scrolled to.
  const lines = Array.from({ length: 300 }, (_, place) => `line ${place}\n`);
  writeFileSync(at('site.conf'), lines.join(''));
  await open('site.conf');
  const line = (text: string) => editor().locator('.ace_line:visible', { hasText: text });
  const last = line('line 299');
  // The text was open before, and is read anew while it takes keys.
  await line('line 1').first().waitFor();
  // The caret now stands behind the last line end, on an empty line. The other program writes its
  // words exactly there, so if the caret keeps its place, typing lands before them: "mine, and
  // theirs".
  await press('Control+End');
  await last.waitFor();
  writeFileSync(at('site.conf'), `${lines.join('')}and theirs\n`);
  await open('site.conf');
  await line('and theirs').waitFor();
  await last.waitFor();
  await type('mine, ');
  await press('Control+s');
  await expect.poll(() => read('site.conf')).toContain('line 299\nmine, and theirs\n');
});

test('closing asks about unsaved text only; a no keeps it and a yes gives it up for good', async () => {
  await open('other');
  await type('mine ');
  const question = program.page.getByRole('dialog').filter({ hasText: at('other') });
  const closeTexts = async () => {
    await editor().locator('li:visible').first().click({ button: 'right' });
    await program.page.getByRole('menuitem', { name: label('rightClick.closeAll') }).click();
  };
  // With the whole tab, and then only the texts.
  for (const close of [
    () => program.page.locator('[data-workspace-tab] button').last().click(),
    closeTexts,
  ]) {
    await close();
    await question.waitFor();
    // mixed.txt is open as well but has no changes, so the question must not name it.
    expect(await question.innerText()).not.toContain('mixed.txt');
    await press('Escape');
    await question.waitFor({ state: 'hidden' });
  }
  // After two refusals site.conf, mixed.txt and other are all still open.
  expect(await editor().locator('li').count()).toBe(3);

  await closeTexts();
  await button(label('localWorkspace.files.editor.discard')).click();
  await editor().waitFor({ state: 'detached' });
  await open('other');
  // A yes also removes the stored draft, or opening the file again would offer it.
  expect(await notice('草稿').count()).toBe(0);
});

test('texts that were never saved and fill all room make room for others once the person agrees', async () => {
  // Goes past the editor to leave twenty drafts behind quickly. Each round reads the file under a
  // new request, stores a draft for that document and closes it without saving, so the drafts pile
  // up.
  await program.page.evaluate(async (path) => {
    const { readText, saveDraft, closeText } = window.localFile;
    for (let count = 0; count < 20; count++) {
      const file = await readText({ path, requestId: crypto.randomUUID() });
      if (!file.ok) throw new Error(file.error);
      const { documentId, version } = file.data;
      await saveDraft({ documentId, version, text: `draft ${count}`, revision: 1 });
      await closeText(documentId);
    }
  }, at('site.conf'));
  await type('mine ');
  await press('Control+s');
  // The first button only asks; the old drafts go with the one of the same name in the dialog.
  await editor()
    .getByRole('button', { name: label('localWorkspace.files.editor.discardOld') })
    .click();
  await program.page
    .getByRole('dialog')
    .getByRole('button', { name: label('localWorkspace.files.editor.discardOld') })
    .click();
  await notice('草稿').waitFor({ state: 'detached' });
  await press('Control+s');
  await expect.poll(() => read('other')).toBe('mine x');
});

test.runIf(canMount())('a save is told that the disk is full, and works once there is room', async () => {
  const disk = smallDisk();
  const others = join(disk.path, 'others');
  // Takes up the room that the save will need: the new text has 4000 times 4 characters, 16,000
  // and the old three.
  writeFileSync(others, 'x'.repeat(20_000));
  writeFileSync(join(disk.path, 'log'), 'old');
  // The link stands in the folder that is open, but what is written through it lands on the small
  // disk.
  symlinkSync(join(disk.path, 'log'), at('full.log'));
  await program.page
    .locator('.local-file-browser')
    .getByRole('button', { name: label('word.refresh') })
    .click();
  await open('full.log');
  await program.page.keyboard.insertText('new '.repeat(4000));
  await press('Control+s');
  await notice('磁盘空间已满').waitFor();
  // The failed save has left the old text whole, not cut off or emptied.
  expect(read('full.log')).toBe('old');
  // Gives 20,000 bytes back, enough for the same save to succeed without typing anything again.
  rmSync(others);
  await press('Control+s');
  await expect.poll(() => read('full.log')).toMatch(/^(new ){4000}old$/);
  await notice('磁盘空间已满').waitFor({ state: 'detached' });
  disk.end();
});
