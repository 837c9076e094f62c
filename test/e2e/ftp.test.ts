/** FTP in the real window, against a real server, as a person in a hurry works with it. */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type SlowLine, startSlowLine } from '../peers/slow_line';
import { until } from '../peers/until';
import { accessToFtp, canRunFtpServer, type FtpServer, startFtpServer } from '../peers/vsftpd';
import { removeFolder } from '../remove_folder';
import { findBarriers } from './accessibility';
import { answerFileDialogs } from './desktop_dialog';
import { dropFromDesktop } from './desktop_drop';
import { fileRow } from './file_row';
import { label } from './label';
import { type Program, startProgram } from './program';

/**
 * Slow enough that the upload of 5,000,000,000 bytes below is still running while the test does
 * other things.
 */
const LINE_SPEED = 10_000_000;

describe.runIf(canRunFtpServer)('FTP', () => {
  // The helpers read page and program at the time they are called, so they go on working after the
  // last test has replaced both.
  let program: Program;
  let page: Page;
  let startAgain: () => Promise<Program>;
  let server: FtpServer;
  let line: SlowLine;
  /** Holds what the file dialog gives. */
  const folder = mkdtempSync(join(tmpdir(), 'kv-ftp-'));

  beforeAll(async () => {
    // This command plays the file dialog: it prints the answer file and then removes it. An answer
    // serves once, so a test has to write it before each dialog.
    const env = answerFileDialogs(folder, `cat '${folder}/answer' && rm '${folder}/answer'`);
    // Each start gets the same home, so a saved connection and unfinished transfers are found
    // again after a kill.
    startAgain = () => startProgram({ env, home: join(folder, 'home') });
    mkdirSync(join(folder, 'home'));
    [server, program] = await Promise.all([startFtpServer(), startAgain()]);
    // The line leads to the server's port, so the server has to be up before it.
    line = await startSlowLine(server.port, LINE_SPEED);
    page = program.page;
    // The tests share this server, the saved connection and the open tabs, and each goes on from
    // what those before it left, so their order matters.
    server.write('site/index.html', 'old');
    server.write('site/empty me not.txt', 'kept');
  });
  afterAll(async () => {
    line.close();
    await Promise.all([program.stop(), server.stop()]);
    // The program's home lies in this folder, so it can go only after the program has stopped.
    removeFolder(folder);
  });

  // Other tabs may keep their panes in the document, so the visible one is picked.
  const pane = () => page.locator('.ftp-file-browser:visible');
  const row = (name: string) => fileRow(pane(), name);
  // The name is matched as a part: '已连接 FTP' also finds '已连接 FTP1'. Where both tabs are open, the
  // callers take the first or ask for an exact name.
  const tab = (name: string) => page.locator('.ftp-tab-bar:visible').getByRole('button', { name });
  /** Not the list of words that the editor offers. */
  const text = () => page.locator('.editor-tabs .ace_content:visible');
  const dialog = (name: string) => page.getByRole('dialog', { name });
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  /** After a cut the next question logs in anew, unless that is refused. */
  const loseSession = async () => {
    // Logins have to be refused before the line is cut, or the refresh would simply connect again.
    // The server stays shut to them until the caller lifts this.
    server.shutOut(true);
    line.cut();
    // Also behind a dialog.
    await pane()
      .getByRole('button', { name: label('word.refresh') })
      .dispatchEvent('click');
    // The loss is noticed through the refresh; until this message stands, a test could still act
    // on a pane that believes itself connected.
    await pane().getByText('服务器结束了连接').waitFor();
  };
  const upload = async (path: string, kind: '文件' | '文件夹') => {
    // The dialog reads the answer when it opens, so it is written before the menu item is pressed.
    // Several paths go one to a line, as in the last test.
    writeFileSync(join(folder, 'answer'), path);
    // After a transfer the list is read again by itself, and a press that comes just then counts all the same.
    await pane()
      .getByRole('button', { name: label('word.upload'), exact: true })
      .click();
    await page.getByRole('menuitem', { name: kind, exact: true }).click();
  };

  test('a connection is saved, opened and followed into a folder; its list has the keys', async () => {
    await page.getByRole('button', { name: 'FTP' }).click();
    await page.getByText(label('ftp.empty.title')).waitFor();
    await page
      .getByRole('button', { name: label('word.server') })
      .first()
      .click();
    // Waits until the field has the focus, because the typing after it names no field and goes
    // wherever the focus is.
    await page.getByPlaceholder(label('ftp.ftpModel.pla.name')).and(page.locator(':focus')).waitFor();
    await page.keyboard.type('网站');
    await press('Tab');
    await page.keyboard.type('localhost');
    await press('Tab', 'Control+a');
    // Port 0 is refused with a message, and the focus stays in the field, so that the next
    // Control+a selects the 0 and the right port replaces it.
    await page.keyboard.type('0');
    await press('Enter');
    await page.getByText(label('word.invalidPort')).waitFor();
    await press('Control+a');
    // This is the line's port and not the server's own, so the connection runs through what
    // loseSession can cut.
    await page.keyboard.type(String(line.port));
    const timeout = dialog(label('ftp.ftpModel.config')).getByRole('spinbutton', {
      name: label('ftp.ftpModel.configModel.timeout'),
    });
    // The first round finds the preset 15 and types 20; the second finds 20, which shows that the
    // value outlived the closing of its dialog.
    for (const seconds of ['15', '20']) {
      await page.getByRole('button', { name: label('ftp.ftpModel.config') }).click();
      await timeout.and(page.locator(':focus')).waitFor();
      expect(await timeout.inputValue()).toBe(seconds);
      // The digits replace what is in the field, so its number must be selected when it gets the
      // focus; otherwise 15 would become 1520 or the like.
      await press('2', '0', 'Enter');
      await timeout.waitFor({ state: 'hidden' });
    }
    const { user, pass } = accessToFtp(server);
    await page.getByPlaceholder(label('word.enterUser')).fill(user);
    await page.getByPlaceholder(label('word.enterPassword')).fill(pass);
    expect(await findBarriers(page)).toEqual([]);
    await press('Enter');
    const connection = page.getByRole('treeitem', { name: '网站' });
    await connection.dblclick();
    await connection.getByRole('img', { name: label('word.connected') }).waitFor();
    // Where the login lands, not in the root.
    await row('site').waitFor();
    await page.locator('.ftp-file-browser [role=grid] :focus').waitFor();
    const path = pane().getByRole('button', { name: label('word.path') });
    await path.click();
    // The name has one letter too many on purpose. The path can't be read, and the field keeps
    // both its text and the focus.
    await page.keyboard.type('~/sitee');
    await press('Enter');
    await page.getByText('文件不存在或没有权限').waitFor();
    await pane()
      .getByRole('textbox', { name: label('word.path') })
      .and(page.locator(':focus'))
      .waitFor();
    // Nothing of what is on screen may be taken for something in a folder that can't be read.
    await press('Escape');
    // Giving up leads back to the folder that is really shown, which is the login's home.
    expect(await path.getAttribute('title')).toBe(server.home);
    await path.click();
    await page.keyboard.type('~/sitee');
    await press('Enter');
    await pane()
      .getByRole('textbox', { name: label('word.path') })
      .and(page.locator(':focus'))
      .waitFor();
    // One Backspace makes '~/sitee' into '~/site', which works only if the field has kept its text
    // with the caret at the end.
    await press('Backspace', 'Enter');
    await row('index.html').waitFor();
    expect(await path.getAttribute('title')).toBe(join(server.home, 'site'));
    expect(await findBarriers(page)).toEqual([]);
  });

  test('a refresh leaves open what a person has opened', async () => {
    // The second group goes into the first by its id, 'room'. Both are added past the screen,
    // through the service.
    await page.evaluate(async () => {
      await window.ftpGroup.add('', '机房', 'room');
      await window.ftpGroup.add('room', '备份');
    });
    const list = page.locator('.saved-list:visible');
    const group = list.getByRole('treeitem', { name: '机房' });
    await group.click();
    await list.getByRole('treeitem', { name: '备份' }).waitFor();
    await list.getByRole('button', { name: label('word.refresh') }).click();
    // The message marks the end of the refresh; before it, the old list could be read and would
    // prove nothing.
    await page.getByText(label('global.suMessage')).waitFor();
    expect(await group.getAttribute('aria-expanded')).toBe('true');
  });

  test('a group that a sync moves while it is being renamed stays where it was moved', async () => {
    await page.evaluate(async () => {
      await window.ftpGroup.add('', 'shops', 'shops');
      await window.ftpGroup.add('', 'old name', 'moved');
    });
    await page.getByRole('treeitem', { name: 'old name' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: label('global.handel1') }).click();
    await dialog(label('word.editGroup')).getByRole('textbox').and(page.locator(':focus')).waitFor();
    // This plays the sync, after the dialog has opened with the group's old place. A dialog that
    // saved that place along with the new name would move the group back out of 'shops'.
    await page.evaluate(() => window.ftpGroup.update('moved', 'old name', 'shops'));
    await page.keyboard.type('new name');
    await press('Enter');
    await dialog(label('word.editGroup')).waitFor({ state: 'hidden' });
    expect(await page.evaluate(() => window.ftpGroup.get('moved'))).toMatchObject({
      data: { name: 'new name', parentId: 'shops' },
    });
    await page.evaluate(() => window.ftpGroup.delete('shops'));
  });

  test('an export that fails says why', async () => {
    // The dialog is closed first, which is no failure.
    for (const answer of ['', join(folder, 'missing/file.json')]) {
      writeFileSync(join(folder, 'answer'), answer);
      await page
        .locator('.saved-list:visible')
        .getByRole('button', { name: label('word.actions') })
        .click();
      await page.getByRole('menuitem', { name: label('word.export') }).click();
      await page
        .getByRole('dialog')
        .getByRole('button', { name: label('word.export') })
        .click();
      // The answer is removed once it has been read, so its absence shows that the dialog has been
      // served and the next round may write its own.
      await until(() => expect(existsSync(join(folder, 'answer'))).toBe(false));
    }
    await page.getByText('导出失败：文件或目录不存在').waitFor();
    // Checked after both rounds: closing the dialog must not have been reported as an error
    // either.
    expect(await page.getByText('未选择任何内容').count()).toBe(0);
  });

  test('no file is emptied or replaced by a name that is taken; cut files go to another folder', async () => {
    // The list doesn't show it yet.
    server.write('site/later.txt', 'kept');
    // The first name is that of a listed file written with './', which a plain comparison with the
    // list would miss. The second exists on the server but not yet in the list.
    for (const name of ['./empty me not.txt', 'later.txt']) {
      await pane()
        .getByRole('button', { name: label('fileToolbar.create') })
        .click();
      await page.getByRole('menuitem', { name: label('word.files'), exact: true }).click();
      await page.keyboard.type(name);
      await press('Enter');
      await pane().getByRole('alert').getByText('已存在同名项目').waitFor();
      await press('Escape');
    }
    expect(readFileSync(join(server.home, 'site/later.txt'), 'utf8')).toBe('kept');
    await row('index.html').click();
    // F2 opens the name for editing, and Control+a takes in the ending too, so that the typed name
    // replaces all of it.
    await press('F2', 'Control+a');
    await page.keyboard.type('empty me not.txt');
    await press('Enter');
    await pane().getByRole('alert').getByText('已存在').waitFor();
    await press('Escape');
    expect(readFileSync(join(server.home, 'site/empty me not.txt'), 'utf8')).toBe('kept');

    await row('empty me not.txt').click();
    await press('Control+x');
    await pane()
      .getByRole('button', { name: label('sftpFileSelector.parent') })
      .click();
    await row('site').waitFor();
    await pane()
      .getByRole('button', { name: label('word.paste') })
      .click();
    await page.getByText('已移动 1 项').waitFor();
    await row('empty me not.txt').waitFor();
    // Sorted first, since a folder can be read in any order. The cut file is missing here, so it
    // was moved and not copied.
    expect(readdirSync(join(server.home, 'site')).toSorted()).toEqual(['index.html', 'later.txt']);
    // What has the old name later isn't what was cut.
    await pane()
      .getByRole('button', { name: label('word.paste'), disabled: true })
      .waitFor();
  });

  test('typed text outlives a lost session, and no close takes it along unasked', async () => {
    await row('site').dblclick();
    await row('index.html').dblclick();
    await page.locator('.ace_line', { hasText: 'old' }).waitFor();
    // With the caret at the end, the pieces typed through this test add up: 'old', ' and', ' new'
    // and 'er' give 'old and newer'.
    await press('Control+End');
    await page.keyboard.type(' and');
    await page.getByRole('button', { name: label('ftp.workspaceEmpty.action') }).click();
    await tab('已连接 FTP1').waitFor();
    await row('site').waitFor();
    await loseSession();
    await tab('已连接 FTP').first().click();
    await page.keyboard.type(' new');
    // This save fails, as the session is gone. What was typed stays in the editor, and more can be
    // added to it before the reconnect.
    await press('Control+s');
    await pane().getByText('服务器结束了连接').waitFor();
    await page.keyboard.type('er');
    // Logins must be let in again before the button is pressed, or the reconnect would be refused
    // like the refresh.
    server.shutOut(false);
    await pane()
      .getByRole('button', { name: label('word.reconnect') })
      .click();
    // One key brings back every tab that was lost.
    await until(async () => expect(await tab('已连接').count()).toBe(2));
    await page
      .locator('.editor-tabs:visible')
      .getByRole('button', { name: label('word.save'), exact: true })
      .click();
    await until(() =>
      expect(readFileSync(join(server.home, 'site/index.html'), 'utf8')).toBe('old and newer'),
    );

    await text().click();
    await page.keyboard.type('!');
    // The menu is opened on the second tab, while the unsaved text is in the first. Closing all
    // has to ask for it all the same and say where it is.
    await tab('已连接 FTP1').click({ button: 'right' });
    await page.getByRole('menuitem', { name: label('rightClick.closeAll') }).click();
    await dialog(label('word.unsaved'))
      .getByText(/网站: .*index.html/)
      .waitFor();
    await dialog(label('word.unsaved'))
      .getByRole('button', { name: label('word.cancel') })
      .click();
    // This closes the whole page of FTP and not one connection, and it has to ask about the same
    // text. Here the text is given up.
    await page
      .locator('#kv-header')
      .getByRole('button', { name: label('word.closeTab') })
      .click();
    await dialog(label('word.unsaved'))
      .getByRole('button', { name: label('localWorkspace.files.editor.discard') })
      .click();
    // The home screen has it among the last ones.
    await page.getByRole('button', { name: /^网站/ }).click();
    await row('site').waitFor();

    await loseSession();
    server.shutOut(false);
    await page.getByRole('treeitem', { name: '网站' }).dblclick();
    await row('site').waitFor();
    // After the loss, opening the saved connection again has to end with one connected tab and not
    // two.
    await expect.poll(() => tab('已连接').count()).toBe(1);
  });

  test('what has a taken name is asked about; an ended transfer leaves nothing half done', async () => {
    const local = join(folder, 'site');
    mkdirSync(local);
    // The local folder has the same name as the one on the server, but 'page' is not in that one,
    // so a merge can be told by its arrival.
    writeFileSync(join(local, 'page'), 'sent');
    await pane()
      .getByRole('button', { name: label('word.path') })
      .click();
    await page.keyboard.type(server.home);
    await press('Enter');
    await row('site').waitFor();
    // Takes the process numbers from those log lines in which a LIST follows, so '[pid 4711] …
    // LIST ' gives 4711. The last one served the latest listing of this pane. It is read before
    // the uploads, as their connections would add later ones.
    const ownConnection = Number(
      server
        .log()
        .match(/(?<=\[pid )\d+(?=\].*LIST )/g)
        ?.at(-1),
    );
    // Confirmed without a choice about the taken name, this upload ends in an error and merges
    // nothing.
    await upload(local, '文件夹');
    await dialog(label('word.upload'))
      .getByRole('button', { name: label('word.ok') })
      .click();
    await page.getByText(label('downloadUpload.errUploadMessage')).waitFor();
    await upload(local, '文件夹');
    await dialog(label('word.upload')).getByText(label('coverModel.allMerge')).waitFor();
    await press('Escape');
    await dialog(label('word.upload')).waitFor({ state: 'hidden' });
    // A third try is needed because the second was left with Escape; this time merging is chosen
    // before the dialog is confirmed.
    await upload(local, '文件夹');
    await dialog(label('word.upload')).getByText(label('coverModel.allMerge')).click();
    await dialog(label('word.upload'))
      .getByRole('button', { name: label('word.ok') })
      .click();
    const progress = page.getByRole('region', { name: label('word.upload') });
    await progress.getByText('100%').waitFor();
    // Reading throws as long as the file isn't there, and until tries again after that, so the
    // file may arrive a little later than the 100%.
    await until(() => expect(readFileSync(join(server.home, 'site/page'), 'utf8')).toBe('sent'));

    const large = join(folder, 'large');
    // Takes no room here.
    writeFileSync(large, '');
    truncateSync(large, 5_000_000_000);
    await upload(large, '文件');
    await progress.getByRole('button', { name: label('dialog.break') }).waitFor();
    // A drop while the large file is being sent is turned down with a message and not mixed into
    // the running upload.
    await dropFromDesktop(page, [local], 800, 500);
    await page.getByText(label('fileToolbar.dropTooEarly')).waitFor();
    // All else can be done meanwhile.
    await pane()
      .getByRole('button', { name: label('fileToolbar.create') })
      .click();
    await page.getByRole('menuitem', { name: label('word.folder') }).click();
    await page.keyboard.type('meanwhile');
    await press('Enter');
    await row('meanwhile').and(page.locator('[aria-selected=true]')).waitFor();
    // Only the files are busy, and don't go unasked.
    await page
      .locator('.ftp-tab-bar')
      .getByRole('button', { name: label('word.closeTab') })
      .first()
      .click();
    await dialog(label('extra.ending.title'))
      .getByRole('button', { name: label('word.cancel') })
      .click();
    await dialog(label('extra.ending.title')).waitFor({ state: 'hidden' });
    // Where the pane has lost its own connection, it finds the next one by itself, shows what still runs, and ends it.
    process.kill(ownConnection, 'SIGKILL');
    // The text is kept and has to change afterwards. That shows the upload still moving after the
    // process of the pane's own connection was killed, so the two use different connections.
    const shown = await progress.innerText();
    await expect.poll(() => progress.innerText()).not.toBe(shown);
    await progress.getByRole('button', { name: label('dialog.break') }).click();
    await dialog(label('dialog.warning'))
      .getByRole('button', { name: label('dialog.break') })
      .click();
    await progress.waitFor({ state: 'hidden' });
    // The session goes on at once.
    await row('site').dblclick();
    await row('page').waitFor();
    // The upload was broken off, so no file may stand under the final name, as it could be taken
    // for a whole one.
    expect(existsSync(join(server.home, 'large'))).toBe(false);
  });

  const goTo = async (path: string) => {
    // A click might meet one of the folders in it.
    await pane()
      .getByRole('button', { name: label('word.path') })
      .press('Enter');
    // The path field opens with its old text replaced by what is typed. Nothing here waits for the
    // new list, so callers go on with a row that is found in the new folder.
    await page.keyboard.type(path);
    await press('Enter');
  };
  test('a download replaces only what the person names; the rest arrives beside it', async () => {
    for (const name of ['a.txt', 'b.txt', 'inner/c.txt']) server.write(`fetched/${name}`, 'theirs');
    const arrivals = join(folder, 'arrivals');
    mkdirSync(arrivals);
    for (const name of ['a.txt', 'b.txt']) writeFileSync(join(arrivals, name), 'mine');
    // Gives one value for each name in this order: the content, or false where there is no file.
    // ['mine', 'mine', false] therefore means that nothing has been fetched.
    const arrived = () =>
      ['a.txt', 'b.txt', 'inner/c.txt'].map(
        (name) => existsSync(join(arrivals, name)) && readFileSync(join(arrivals, name), 'utf8'),
      );
    const download = async () => {
      // Written anew for each download, as the dialog uses up its answer.
      writeFileSync(join(folder, 'answer'), arrivals);
      await row('a.txt').click({ button: 'right' });
      await page.getByRole('menuitem', { name: label('word.download'), exact: true }).click();
      await dialog(label('word.download')).getByText(label('coverModel.allCover')).waitFor();
    };
    await goTo(join(server.home, 'fetched'));
    await row('a.txt').click();
    await press('Control+a');

    // The helper stops with the question about taken names open, so the test decides what comes
    // next; here it is left, and no file may have arrived.
    await download();
    await press('Escape');
    await dialog(label('word.download')).waitFor({ state: 'hidden' });
    expect(arrived()).toEqual(['mine', 'mine', false]);

    await download();
    // Replacing is chosen for b.txt alone. a.txt stays 'mine', b.txt becomes 'theirs', and
    // inner/c.txt, whose name is free, arrives without a question.
    const choice = dialog(label('word.download')).getByRole('row').filter({ hasText: 'b.txt' });
    await choice.getByText(label('word.replace')).click();
    await dialog(label('word.download'))
      .getByRole('button', { name: label('word.ok') })
      .click();
    await page
      .getByRole('region', { name: label('word.download') })
      .getByText('100%')
      .waitFor();
    await until(() => expect(arrived()).toEqual(['mine', 'theirs', 'theirs']));

    // Nothing moves under the pointer when what stands below a list goes, also where that is scrolled to its end.
    for (let file = 100; file < 160; file++) server.write(`long/${file}`, '');
    await goTo(join(server.home, 'long'));
    await row('100').click();
    // The names run from 100 to 159 with three digits each, so they sort alike as text and as
    // numbers, and End leads to 159.
    await press('End');
    const place = async () => (await row('159').boundingBox())?.y;
    // The last row has a place only once it is drawn, so this waits for it before the place is
    // kept for the comparison.
    await expect.poll(place).toBeDefined();
    const before = await place();
    const progress = page.getByRole('region', { name: label('word.download') });
    await progress.getByRole('button', { name: label('setting.system.monitorClosed') }).click();
    await progress.waitFor({ state: 'hidden' });
    expect(await place()).toBe(before);
  });

  // The name is tied to the end of the label: 'notes.txt' doesn't find 'notes.txt.new', while
  // anything may stand before it.
  const openedText = (name: string) =>
    page.locator('.editor-tabs:visible').getByRole('button', { name: new RegExp(`${name}$`) });
  const notice = () => page.locator('.notice-bar:visible');
  const readText = (name: string) => readFileSync(join(server.home, name), 'utf8');

  test('a text in an older encoding is read at a click, and changes in the edited line alone', async () => {
    // "許功蓋" and "中文" in Big5, which as GB18030 is other Chinese.
    const [first, second] = ['b35ca55cbb5c0a', 'a4a4a4e5'].map((hex) => Buffer.from(hex, 'hex'));
    const old = Buffer.concat([first ?? Buffer.alloc(0), second ?? Buffer.alloc(0)]);
    server.write('older/big5.txt', old);
    // Compared as hex, because reading these bytes as UTF-8 would replace some of them and hide a
    // difference.
    const read = () => readFileSync(join(server.home, 'older/big5.txt')).toString('hex');
    // "中文.txt" in GBK. It is drawn so, and keeps its bytes when its name is left as it stands.
    const name = Buffer.from('d6d0cec42e747874', 'hex');
    // The path is put together from bytes; a string would be written as UTF-8 and give the file
    // another name on the disk.
    writeFileSync(Buffer.concat([Buffer.from(`${server.home}/older/`), name]), '');
    await goTo(join(server.home, 'older'));
    await row('中文.txt').click();
    await press('F2');
    await expect.poll(() => page.locator('.file-name-field').inputValue()).toBe('中文.txt');
    await press('Enter');
    await page.locator('.file-name-field').waitFor({ state: 'hidden' });
    // In latin1 each byte becomes one character, so the name is compared byte for byte with the
    // one written above.
    expect(readdirSync(join(server.home, 'older'), 'latin1')).toContain(name.toString('latin1'));
    await row('big5.txt').dblclick();
    // The encoding found at first is GB18030, which reads these bytes as other characters; the
    // person corrects it to BIG5 from the menu.
    await page.getByTitle(label('editor.readIn')).filter({ hasText: 'GB18030' }).click();
    await page.getByRole('menuitem', { name: 'BIG5' }).click();
    await page.locator('.ace_line:visible', { hasText: '許功蓋' }).waitFor();
    await press('Control+End');
    // Playwright's insertText puts the character in without key presses, so no input method is
    // needed for it.
    await page.keyboard.insertText('許');
    await press('Control+s');
    // One 許 adds the bytes b35c, with which the file also begins. All that was there before has to
    // be the same to the last byte.
    await until(() => expect(read()).toBe(`${old.toString('hex')}b35c`));
    await page.keyboard.insertText('这');
    await press('Control+s');
    await page.getByText('BIG5 编码中没有“这”').waitFor();
    // A character that the encoding lacks stops the save before anything is written, so the file
    // is still what the save before it left.
    expect(read()).toBe(`${old.toString('hex')}b35c`);
    // Without the character the text is what was saved last, and the mark for unsaved work has to
    // go after this save.
    await press('Backspace', 'Control+s');
    await page
      .locator('.editor-tabs:visible')
      .getByRole('img', { name: label('word.unsaved') })
      .waitFor({ state: 'hidden' });

    // A copy is shown in what it was saved in.
    server.write('older/big5.txt', old);
    // The file was just put back from outside, so it no longer is what this editor saved last. The
    // save is therefore met with a notice that offers a copy.
    await page.keyboard.insertText('許');
    await press('Control+s');
    await notice().getByRole('button', { name: '另存为' }).click();
    await openedText('big5.txt.new').waitFor();
    await page.locator('.ace_line:visible', { hasText: '許功蓋' }).waitFor();
    await press('Control+w');
    // Waits for the copy's tab to go, so that the second Control+w closes the original and doesn't
    // meet the same tab twice.
    await openedText('big5.txt.new').waitFor({ state: 'hidden' });
    await press('Control+w');
    await page.locator('.editor-tabs:visible').waitFor({ state: 'hidden' });
  });

  test('a text that has changed meanwhile is written over only when somebody asks for it', async () => {
    server.write('shared/notes.txt', 'old');
    // The first tab opens the file by way of this link, the second one later by way of 'shared'.
    // It is one file under two paths, and the change has to be noticed in spite of that.
    symlinkSync('shared', join(server.home, 'link'));
    await goTo(server.home);
    await row('link -> shared').dblclick();
    await row('notes.txt').dblclick();
    await page.locator('.ace_line', { hasText: 'old' }).waitFor();
    // The file changes after it was opened and before the save, so the save has to compare with
    // what was read and not just write.
    server.write('shared/notes.txt', 'theirs');
    await press('Control+End');
    await page.keyboard.type(' and mine');
    await press('Control+s');
    await notice().getByText('文件在打开后已被他人修改').waitFor();
    expect(readText('shared/notes.txt')).toBe('theirs');
    // The copy takes the typed text, 'old and mine', and the changed file keeps 'theirs'.
    await notice().getByRole('button', { name: '另存为' }).click();
    await openedText('notes.txt.new').waitFor();
    expect(readText('shared/notes.txt.new')).toBe('old and mine');
    await row('notes.txt.new').waitFor();

    // From here on the other one is the same person in another tab.
    await openedText('notes.txt').click();
    // With its text in the copy, the first tab now shows what the server has, which the next step
    // builds on.
    await page.locator('.ace_line', { hasText: 'theirs' }).waitFor();
    await page.getByRole('button', { name: label('ftp.workspaceEmpty.action') }).click();
    await tab('已连接 FTP1').waitFor();
    await goTo(join(server.home, 'shared'));
    await row('notes.txt').dblclick();
    await page.locator('.ace_line:visible', { hasText: 'theirs' }).waitFor();
    await press('Control+End');
    await page.keyboard.type(' too');
    await press('Control+s');
    await until(() => expect(readText('shared/notes.txt')).toBe('theirs too'));
    await tab('已连接 FTP').first().click();
    await text().click();
    // The first tab still has 'theirs' from before the other tab's save, so with this '!' it is
    // again a text based on an older file.
    await page.keyboard.type('!');
    await press('Control+s');
    await notice().getByText('文件在打开后已被他人修改').waitFor();
    expect(readText('shared/notes.txt')).toBe('theirs too');
    // Asked for by name, the overwrite puts 'theirs' and '!' in place of 'theirs too'; the other
    // tab's addition is gone, as the notice had warned.
    await notice()
      .getByRole('button', { name: label('editor.overwrite') })
      .click();
    await until(() => expect(readText('shared/notes.txt')).toBe('theirs!'));
    await notice().waitFor({ state: 'hidden' });
  });

  test('cut files replace nothing, and on another server nothing is moved unasked', async () => {
    // Both folders have a notes.txt, but free.txt is in this one alone. One paste thus has a file
    // that can move and one that can't.
    server.write('cut/notes.txt', 'cut');
    server.write('cut/free.txt', 'free');
    await goTo(join(server.home, 'cut'));
    await row('free.txt').click();
    await press('Control+a', 'Control+x');
    await goTo(join(server.home, 'shared'));
    // The click gives the list the keys, so that Control+v goes to it and not to the editor.
    await row('notes.txt.new').click();
    await press('Control+v');
    await dialog(label('word.result')).getByText('notes.txt 已存在').waitFor();
    await press('Escape');
    await row('free.txt').waitFor();
    // The file whose name was taken is whole on both sides: the target isn't replaced, and the cut
    // one is still where it was.
    expect([readText('shared/notes.txt'), readText('cut/notes.txt')]).toEqual(['theirs!', 'cut']);

    await page.getByRole('treeitem', { name: '网站' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: label('global.handel1') }).click();
    // The address still leads to the same machine, but the program takes another host for another
    // server. Cut files, open text and pending answers all belong to the old one.
    await page.getByPlaceholder(label('word.enterHost'), { exact: true }).fill('127.0.0.1');
    await press('Enter');
    await page.getByRole('treeitem', { name: '网站' }).getByText('127.0.0.1').waitFor();
    await text().click();
    await page.keyboard.type('!');
    // A yes is to the server on which the taken name was found.
    writeFileSync(join(folder, 'notes.txt'), 'sent');
    const place = await row('notes.txt').boundingBox();
    await dropFromDesktop(page, [join(folder, 'notes.txt')], (place?.x ?? 0) + 20, (place?.y ?? 0) + 10);
    // The choice is made here but not confirmed, so that the session can change between the
    // question and the yes.
    await dialog(label('word.upload')).getByText(label('coverModel.allCover')).click();
    await loseSession();
    server.shutOut(false);
    // As when another tab of the server brings back all of them.
    await pane()
      .getByRole('button', { name: label('word.reconnect') })
      .dispatchEvent('click');
    await page.getByRole('button', { name: '已连接 FTP', exact: true }).waitFor();
    await dialog(label('word.upload'))
      .getByRole('button', { name: label('word.ok') })
      .click();
    await page.getByText(label('sftp.sessionChanged')).waitFor();
    await text().click();
    // The open text was read from the old host, so saving is stopped with a notice although a file
    // with the same path is there.
    await press('Control+s');
    await notice().getByText('此文本来自另一台服务器').waitFor();
    await row('notes.txt').click();
    // The file that could be moved isn't meant any more.
    const question = dialog(label('dialog.tips')).getByText(join(server.home, 'cut/notes.txt'), {
      exact: true,
    });
    await press('Control+v');
    await question.waitFor();
    // The cancel button has the focus, so an Enter pressed in haste moves nothing.
    await dialog(label('dialog.tips'))
      .getByRole('button', { name: label('word.cancel') })
      .and(page.locator(':focus'))
      .waitFor();
    await press('Enter');
    await question.waitFor({ state: 'hidden' });
    // The refused question hasn't used up the cut files, so the same keys ask once more.
    await press('Control+v');
    await dialog(label('dialog.tips'))
      .getByRole('button', { name: label('word.ok') })
      .click();
    await dialog(label('word.result')).getByText('notes.txt 已存在').waitFor();
    // Even after the yes the taken name holds. 'theirs!' has no second '!', so the text from the
    // other server wasn't saved either.
    expect([readText('shared/notes.txt'), readText('cut/notes.txt')]).toEqual(['theirs!', 'cut']);
  });

  test('what a kill has left behind is sent with one click, and a large file from where it stood', async () => {
    // In vsftpd this limits a local user to 4,000,000 bytes per second. The file of 20,000,000
    // bytes needs about five seconds, which leaves time to kill the program half way.
    const slow = await startFtpServer(['local_max_rate=4000000']);
    const restart = async () => {
      // SIGKILL leaves the program no moment to tidy up or save, so what is found afterwards was
      // stored while the transfer ran.
      program.process.kill('SIGKILL');
      // The old process has to be gone before another starts, since both use the same home.
      await program.ended;
      await program.stop();
      program = await startAgain();
      page = program.page;
    };
    await restart();
    const names = ['1', '2', '3', 'large', 'last'];
    const files = names.map((name) => join(folder, `sent ${name}`));
    // Each file is filled with its own path over and over, so files that were mixed up would
    // differ even where their sizes are the same.
    for (const file of files)
      writeFileSync(file, Buffer.alloc(file.endsWith('large') ? 20_000_000 : 1000, file));
    await page.evaluate((fields) => window.ftp.add(fields), { ...accessToFtp(slow), name: 'slow' });
    const openSlow = async () => {
      await page.getByRole('button', { name: 'FTP', exact: true }).first().click();
      // The connection was added past the screen, so the list is read again before its entry is
      // looked for.
      await page
        .locator('.saved-list:visible')
        .getByRole('button', { name: label('word.refresh') })
        .click();
      await page.getByRole('treeitem', { name: 'slow' }).dblclick();
      await pane()
        .getByRole('button', { name: label('word.upload'), exact: true })
        .waitFor();
      await page
        .getByRole('treeitem', { name: 'slow' })
        .getByRole('img', { name: label('word.connected') })
        .waitFor();
    };
    await openSlow();
    await upload(files.join('\n'), '文件');
    const beside = () => readdirSync(slow.home).filter((name) => name.startsWith('.kv-'));
    const sizes = () => beside().map((name) => statSync(join(slow.home, name)).size);
    // Files on their way have names that begin with '.kv-'; while there are none, the 0 keeps the
    // largest size a number. The kill comes when more than half of the large file is there.
    await until(() => expect(Math.max(0, ...sizes())).toBeGreaterThan(10_000_000));
    await restart();

    await openSlow();
    await page.getByRole('button', { name: '传输任务（未完成' }).click();
    // Marks the end of the log so far, so that the checks below see just what the retry has
    // caused.
    const before = slow.log().length;
    await page.getByRole('button', { name: label('sftpTransfer.retryAll') }).click();
    // They go side by side.
    const arrived = () => names.filter((name) => existsSync(join(slow.home, `sent ${name}`)));
    // The filter goes by the order of names, so the lists are equal whichever file comes in first.
    await until(() => expect(arrived()).toEqual(names));
    const log = slow.log().slice(before);
    // REST names the byte from which an upload goes on. More than 10,000,000 had arrived, so a
    // start above 8,000,000 allows for a part sent twice. Without any REST the number is NaN, and
    // the check fails.
    expect(Number(/"REST (\d+)"/.exec(log)?.[1])).toBeGreaterThan(8_000_000);
    // The three small files had arrived before the kill, so the retry must not send them a second
    // time.
    expect(log).not.toMatch(/STOR .*sent [123]/);
    // The content is compared byte for byte, since a large file joined at the wrong place could
    // still have the right name.
    for (const [at, file] of files.entries())
      expect(readFileSync(join(slow.home, `sent ${names[at]}`)).equals(readFileSync(file))).toBe(true);
    // The names that begin with '.kv-' have to be gone at the end, so no half of a file is left
    // beside the whole one.
    await until(() => expect(beside()).toEqual([]));
    await row('sent last').waitFor();
    // This server belongs to the one test, and the cleanup after all tests knows nothing of it.
    await slow.stop();
  });
});
