/*
 * Drives the running program's server list by keys, clicks and drags, and checks the rows, tabs,
 * dialogs and saved data that result. One program, page, SSH server and folder serve all the
 * tests; before each test the saved servers and groups are deleted, but the page is not reloaded,
 * so tabs and a search text would carry over. Tests put in their data through window.terminal and
 * window.termGroup inside the page, and use the same calls midway to act as another device. Where
 * a failure is needed, they change the program's database file directly. Changes on screen come
 * late, so most checks wait or poll.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { findBarriers } from './accessibility';
import { answerFileDialogs } from './desktop_dialog';
import { label } from './label';
import { beginAnew, letTimePass, type Program, startProgram, stopTime } from './program';

let program: Program;
let page: Page;
let server: SshServer;
/** Holds what the file dialog gives and takes. */
const folder = mkdtempSync(join(tmpdir(), 'kv-host-list-'));

beforeAll(async () => {
  // The command prints one fixed path, folder/config. The import test writes that file beforehand,
  // and the export test reads it back afterwards.
  const env = answerFileDialogs(folder, `echo '${folder}/config'`);
  // Neither start needs the other, so they run side by side. The environment has to be ready
  // before, because the program receives it at its start.
  [server, program] = await Promise.all([startSshServer(), startProgram({ env })]);
  page = program.page;
});
afterAll(async () => {
  // The folder is removed last, once the program that reads and writes in it has stopped.
  await program.stop();
  await server.stop();
  rmSync(folder, { recursive: true });
});

/** What a saved server needs beside its name and address. */
const LOGIN = { auType: 0, user: 'root', pass: 'x', proxyType: 0, osType: 0 };

/** Each test begins with an empty list. */
beforeEach(() =>
  page.evaluate(async () => {
    const [hosts, groups] = [await window.terminal.flatList(), await window.termGroup.list()];
    // A list that can't be read counts as empty here. Servers are deleted before groups, one at a
    // time, so a group is normally empty when its turn comes.
    for (const { id } of hosts.ok ? hosts.data : []) await window.terminal.delete(id);
    for (const { id } of groups.ok ? groups.data : []) await window.termGroup.delete(id);
  }),
);

/**
 * The name matches as a part, so 'web-1' also fits 'web-10'; the first match in the page's order
 * wins. A test that needs one certain row must choose names with this in mind.
 */
const row = (name: string) => page.getByRole('treeitem', { name, exact: false }).first();
/**
 * Gives the names in the order of the page, as they are at this moment and without waiting. After
 * an action whose effect comes late, the call has to be polled.
 */
const rows = () => page.getByRole('treeitem').locator('.name').allTextContents();
/**
 * Takes the newest message with this text, since an older one may not have faded yet.
 */
const toast = (text: string) => page.locator('.el-message', { hasText: text }).last().waitFor();

/**
 * The keys go one by one to whatever has the focus. Before calling this, a test must focus the
 * target or wait until it has the focus, or the keys land elsewhere.
 */
async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

test('a server is added, tried, opened and renamed by keys alone', async () => {
  await page
    .getByRole('button', { name: label('word.server') })
    .first()
    .focus();
  await press('Enter');
  // Waits for the name field to exist and to have the focus as well; typing sooner would lose the
  // first letters.
  await page
    .getByPlaceholder(label('terminal.model.form.ploList.name'))
    .and(page.locator(':focus'))
    .waitFor();
  await page.keyboard.type('北京 web');
  // With a name but no address the form must refuse, say what is missing and move the focus to the
  // address field, where the typing goes on.
  await press('Enter');
  await page.getByText(label('word.hostNeeded')).waitFor();
  await page.getByPlaceholder(label('word.enterHost')).and(page.locator(':focus')).waitFor();
  // Fills the fields for user and port, too.
  await page.keyboard.type(`${server.user}@${server.host}:${server.port}`);
  // Past the kind of login, whose keys are the arrows.
  await press('Tab', 'Tab', 'ArrowRight', 'Tab', 'Tab', 'Tab');
  // Enters the whole key, line breaks included, as one input without key presses. Typed out, each
  // line break would be a press of Enter.
  await page.keyboard.insertText(server.privateKey);
  expect(await findBarriers(page)).toEqual([]);

  await page.getByRole('button', { name: label('word.test') }).focus();
  await press('Enter');
  // The server's key is unknown on this first connection. The trust given here must last, because
  // no such question is answered when the saved server is opened below.
  await page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  await toast('连接成功');
  await page.getByRole('button', { name: label('word.save') }).focus();
  await press('Enter');

  // The next key opens it.
  await page.getByRole('tree').and(page.locator(':focus')).waitFor();
  await press('Enter');
  await page.getByText('已连接 1 / 1 台').waitFor();
  expect(await findBarriers(page)).toEqual([]);

  await page.getByRole('tree').focus();
  // This key press comes from the display, not from the page's keyboard, so it reaches the browser
  // as a user's would and can open the context menu.
  await program.display.run('xdotool', 'key', 'shift+F10');
  // The arrows may follow only when the menu is there; before that they would move through the
  // tree.
  await page.getByRole('menuitem', { name: label('global.handel1') }).waitFor();
  await press('ArrowDown', 'ArrowDown', 'Enter');
  await page
    .getByPlaceholder(label('terminal.model.form.ploList.name'))
    .and(page.locator(':focus'))
    .waitFor();
  // Puts the caret behind the old name, so that '1' turns '北京 web' into '北京 web1' instead of
  // replacing or preceding it.
  await press('End');
  await page.keyboard.type('1');
  await press('Enter');
  await row('北京 web1').waitFor();
  // The open tabs follow.
  await page.locator('header').getByText('北京 web1').waitFor();
});

test('servers and groups are dragged into order, found, and deleted together', async () => {
  await page.evaluate(async () => {
    await window.termGroup.add('', '机房', 'room');
    await window.termGroup.add('', '办公室', 'office');
    for (let index = 1; index <= 4; index++) {
      const login = { auType: 0, user: 'root', pass: 'x', proxyType: 0 };
      const address = { name: `db-${index}`, host: `10.0.0.${index}`, port: 22, osType: 0 };
      // Servers 1 and 2 stay outside any group, 3 and 4 go into 'room'. The id 'db1' differs from
      // the name 'db-1': calls use the id, rows show the name.
      await window.terminal.add({ ...login, ...address, groupId: index > 2 ? 'room' : '' }, `db${index}`);
    }
  });
  const tools = page.getByRole('toolbar', { name: label('word.actions'), exact: true });
  const refresh = () => tools.getByRole('button', { name: label('word.refresh') }).click();
  // Compares the complete list, order included, as one string, and polls until it fits. A folded
  // group shows up as its name without its servers.
  const shows = (names: string) => expect.poll(async () => (await rows()).join(' ')).toBe(names);
  await refresh();
  // Unfolds the group, without which db-3 and db-4 would be missing from the list.
  await row('机房').click();
  await shows('db-1 db-2 机房 db-3 db-4 办公室');
  // What is open stays so.
  await refresh();
  await shows('db-1 db-2 机房 db-3 db-4 办公室');

  // Where in the row the drop lands decides its meaning: near the upper edge is before the row,
  // near the lower edge behind it. Without a position, dragTo drops in the middle.
  const upper = { targetPosition: { x: 60, y: 4 } };
  const lower = { targetPosition: { x: 60, y: 24 } };
  await row('db-2').dragTo(row('db-1'), upper);
  await shows('db-2 db-1 机房 db-3 db-4 办公室');
  // A drop beside a server also takes over its group: db-2 leaves the top level and lands between
  // db-3 and db-4 in 机房.
  await row('db-2').dragTo(row('db-3'), lower);
  await shows('db-1 机房 db-3 db-2 db-4 办公室');
  // The lower edge of an unfolded group means its first place inside, so db-1 comes before db-3
  // and not behind the whole group.
  await row('db-1').dragTo(row('机房'), lower);
  await shows('机房 db-1 db-3 db-2 db-4 办公室');
  // A group can't go into itself, so this drop on one of its own servers must change nothing. The
  // next expected list differs from the last one by the move of 办公室 alone.
  await row('机房').dragTo(row('db-3'));
  await row('办公室').dragTo(row('机房'), upper);
  await shows('办公室 机房 db-1 db-3 db-2 db-4');

  await row('办公室').click();
  await press('Control+Shift+ArrowDown');
  await shows('机房 db-1 db-3 db-2 db-4 办公室');

  const search = page.getByPlaceholder(label('word.findServer'));
  await search.fill('机房');
  await shows('机房 db-1 db-3 db-2 db-4');
  await search.fill('库房');
  await page.getByText(label('terminal.side.noMatches')).waitFor();
  await search.fill('10.0.0.3');
  await shows('机房 db-3');
  // What it has found is one key away.
  await search.press('ArrowDown');
  // The focus stays on the tree itself, which names its active row by id; that row has to be
  // looked up to learn where the keys are.
  const active = await page.locator('[role=tree]:focus').getAttribute('aria-activedescendant');
  expect(await page.locator(`[id="${active}"]`).textContent()).toContain('db-3');

  // What a search hides of a group survives the deletion of what it shows, and so does the group.
  await row('机房').click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('rightClick.multiple') }).click();
  // The search still stands, so this takes in db-3 and its group but not the hidden db-1, db-2 and
  // db-4, which must be back once the search is cleared.
  await page.getByRole('button', { name: label('word.selectAll') }).click();
  expect(await findBarriers(page)).toEqual([]);
  await page.getByRole('button', { name: label('word.delete') }).click();
  const question = page.getByRole('dialog');
  await question.getByText('db-3', { exact: true }).waitFor();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.delete') })
    .click();
  await toast('操作完成');
  await search.press('Escape');
  await shows('机房 db-1 db-2 db-4 办公室');

  // A group takes its servers along, also those that a search hides, and Escape means no.
  await search.fill('db-1');
  await shows('机房 db-1');
  await row('机房').click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('word.delete') }).click();
  await question.getByText('3 台服务器会一并删除：\ndb-1\ndb-2\ndb-4').waitFor();
  // Another device puts one more into it while the question stands.
  await page.evaluate(async () => {
    // Copies db1 under the new id 'late' into the same group, which raises its count from 3 to 4.
    const host = await window.terminal.get('db1');
    if (host.ok)
      await window.terminal.add({ ...host.data, host: 'late', name: 'late', groupId: 'room' }, 'late');
  });
  // The page must have learned of the fourth server before the answer is given; otherwise the old
  // question would still be right and nothing would be tested.
  await page.locator('.summary [role=status]', { hasText: '/ 4' }).waitFor();
  // This agrees to three servers while there are four by now. The program must delete nothing yet
  // and ask again with the new count, in one dialog rather than two.
  await question.getByRole('button', { name: label('word.deleteGroup') }).click();
  await question.getByText('4 台服务器会一并删除').waitFor();
  await expect.poll(() => question.count()).toBe(1);
  // Takes the extra server away again, so that after Escape the list must equal the one from
  // before the question.
  await page.evaluate(() => window.terminal.delete('late'));
  await press('Escape');
  await question.waitFor({ state: 'hidden' });
  await search.fill('');
  await shows('机房 db-1 db-2 db-4 办公室');

  // One of them can't be deleted.
  const database = new Sqlite(join(program.dataDir, 'db/app.db'));
  // The trigger makes the database refuse to delete db4 and no other row, so one deletion of two
  // fails and the result must count one success and one failure.
  database.exec(`CREATE TRIGGER keep BEFORE DELETE ON terminals WHEN OLD.id = 'db4'
    BEGIN SELECT RAISE(ABORT, 'kept'); END`);
  // The keys begin where the menu was opened.
  await row('db-2').click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('rightClick.multiple') }).click();
  // Space marks db-2, the row of the menu, and the click below adds db-4. Were the keys to begin
  // elsewhere, another server would be deleted.
  await press('Space');
  await row('db-4').click();
  await page.getByRole('button', { name: label('word.delete') }).click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.delete') })
    .click();
  const results = page.getByRole('dialog', { name: label('word.result') });
  expect(await results.getByRole('status').innerText()).toMatch(/成功\s*1\s*个\s*失败\s*1\s*个/);
  await results.getByText('db-4').waitFor();
  await press('Escape');
  await shows('机房 db-1 db-4 办公室');
  // The trigger must go before db4 is deleted below, and also because the clearing before the next
  // test would fail on it.
  database.exec('DROP TRIGGER keep');
  database.close();

  // As another device would, by a sync.
  await page.evaluate(() => window.terminal.delete('db4'));
  await shows('机房 db-1 办公室');

  // The keys go on where a row has gone.
  await row('db-1').click();
  await program.display.run('xdotool', 'key', 'shift+F10');
  await page.getByRole('menuitem', { name: label('word.delete') }).press('Enter');
  await page.getByRole('button', { name: label('word.deleteServer') }).press('Enter');
  await shows('机房 办公室');
  await page.getByRole('tree').and(page.locator(':focus')).waitFor();
  // Shows which row became active after db-1 had gone: it is 办公室, the next one, since it moves up
  // past 机房. Had 机房 been active, at the top already, the order would have stayed.
  await press('Control+Shift+ArrowUp');
  await shows('办公室 机房');
});

test('a found server opens by Enter, an open one shows by a click, and one that falls into a folded group is shown there', async () => {
  await page.evaluate(async (login) => {
    // Nothing listens there.
    const away = { ...login, host: '127.0.0.1' };
    await window.termGroup.add('', '机房', 'room');
    await window.terminal.add({ ...away, port: 1, name: 'one', groupId: 'room' }, 'one');
    await window.terminal.add({ ...away, port: 2, name: 'two' }, 'two');
  }, LOGIN);
  // Gathers everything marked as selected or current, in the list and elsewhere, so the check
  // below demands exactly one mark, and that on 'one'.
  const selected = () => page.locator('[aria-selected=true], [aria-current=true]').allTextContents();
  const search = page.getByPlaceholder(label('word.findServer'));
  await search.fill('one');
  await row('one').waitFor();
  await search.press('Enter');
  await page.locator('header').getByText('one').waitFor();
  await search.fill('');
  await row('two').dblclick();
  await page.locator('header').getByText('two').waitFor();
  await row('one').click();
  await until(async () => expect(await selected()).toEqual([expect.stringContaining('one')]));

  await row('机房').click();
  await row('one').waitFor({ state: 'hidden' });
  // Dropped on the middle of the folded group, 'two' goes into it. The group must unfold, which
  // the return of 'one' shows, and the moved row must be the active one.
  await row('two').dragTo(row('机房'));
  await row('one').waitFor();
  const active = await page.locator('[role=tree]:focus').getAttribute('aria-activedescendant');
  expect(await page.locator(`[id="${active}"]`).textContent()).toContain('two');
});

test('a key for a server that another device has just deleted opens no other one', async () => {
  await page.evaluate(async (login) => {
    for (const name of ['gone', 'next', 'last'])
      await window.terminal.add({ ...login, name, host: name, port: 22 }, name);
  }, LOGIN);
  await row('gone').click();
  await stopTime(page);
  await page.evaluate(() => window.terminal.delete('gone'));
  await row('gone').waitFor({ state: 'detached' });
  // The active row is gone and 'next' has moved up into its place, so this Enter must open
  // nothing. ArrowDown then leads to 'last', which the second Enter opens.
  await press('Enter');
  // Whoever goes on by an arrow has looked.
  await press('ArrowDown', 'Enter');
  const tabs = page.locator('#kv-header');
  // The tab of 'last' comes from the later Enter. Once it is there, the earlier one has been dealt
  // with, and the absence of 'next' means something.
  await tabs.getByText('last').waitFor();
  expect(await tabs.getByText('next').count()).toBe(0);
  await letTimePass(page);
  await tabs
    .getByRole('button', { name: label('word.closeTab') })
    .last()
    .click();
});

test('what a search finds among many servers is in sight, wherever the list was', async () => {
  await page.evaluate(async (login) => {
    // The port follows the index, so the 60 servers differ in more than their names although they
    // share an address.
    const add = (_: unknown, index: number) =>
      window.terminal.add({ ...login, name: `web-${index + 1}`, host: '10.0.0.1', port: index + 1 });
    await Promise.all(Array.from({ length: 60 }, add));
  }, LOGIN);
  await row('web-1').click();
  // Goes to the far end of the list first, so that the single match for 'web-33' has to come into
  // sight from a scrolled position.
  await press('End');
  await row('web-60').waitFor();
  await page.getByPlaceholder(label('word.findServer')).fill('web-33');
  await expect.poll(async () => (await rows()).join(' ')).toBe('web-33');
  // The page lives on into the next test, and a search left here would hide that test's rows.
  await page.getByPlaceholder(label('word.findServer')).fill('');
});

test('groups are made and named, and notes written, in their dialogs', async () => {
  await page.evaluate(async (login) => {
    await window.termGroup.add('', '机房', 'room');
    await window.terminal.add({ ...login, name: 'db', host: '10.0.0.1', port: 22, remark: 'old' }, 'db');
  }, LOGIN);
  const dialog = page.getByRole('dialog');
  const choose = async (name: string, action: string) => {
    await row(name).click({ button: 'right' });
    await page.getByRole('menuitem', { name: action }).click();
  };
  const isLeft = () => dialog.waitFor({ state: 'hidden' });
  // Finds the field only while it has the focus, so each use also checks that the dialog has put
  // the focus there.
  const field = (hint: string) => page.getByPlaceholder(hint).and(page.locator(':focus'));

  await page.getByRole('button', { name: label('word.addGroup') }).click();
  await field(label('word.enterGroupName')).waitFor();
  // A name of nothing but a blank must be refused, and the dialog must stay open for another try.
  await press('Space', 'Enter');
  await dialog.getByText(label('word.nameNeeded')).waitFor();
  // The blank is not removed here, yet the edit dialog further down expects '办公室' without it.
  await page.keyboard.type('办公室');
  expect(await findBarriers(page)).toEqual([]);
  await press('Enter');
  await isLeft();
  await choose('机房', '添加分组');
  await field(label('word.enterGroupName')).fill('二层');
  await press('Enter');
  await isLeft();
  // A new one is shown where it is.
  await row('二层').waitFor();
  await choose('办公室', '编辑');
  await expect.poll(() => field(label('word.enterGroupName')).inputValue()).toBe('办公室');
  await press('End');
  await page.keyboard.type('楼');
  await press('Enter');
  await isLeft();
  await row('办公室楼').waitFor();
  await expect.poll(async () => (await rows()).join(' ')).toBe('db 机房 二层 办公室楼');

  await choose('db', '备注');
  // Waits until the old notes have arrived, so that the change by the other device surely comes
  // after the dialog has read the server.
  await expect.poll(() => field(label('word.enterNotes')).inputValue()).toBe('old');
  // Another device gives the server a new name and password meanwhile.
  await page.evaluate(async (login) => {
    await window.terminal.update('db', { ...login, name: 'db-2', host: '10.0.0.1', port: 22, pass: 'new' });
  }, LOGIN);
  await press('Control+a');
  await page.keyboard.type('first');
  // In the notes Enter begins a new line, where in the group dialog it saves. Hence the button
  // below.
  await press('Enter');
  await page.keyboard.type('second');
  await dialog.getByRole('button', { name: label('word.ok') }).click();
  await isLeft();
  const saved = await page.evaluate(() => window.terminal.get('db'));
  // The dialog may write the notes alone: had it saved the whole server as it was when opened, the
  // new name and password would be lost.
  expect(saved).toMatchObject({ data: { name: 'db-2', pass: 'new', remark: 'first\nsecond' } });
});

test('notes and a name that a sync renews meanwhile outlast a dialog in which nobody typed', async () => {
  await page.evaluate(async (login) => {
    await window.termGroup.add('', 'prod', 'prod');
    await window.terminal.add({ ...login, name: 'db', host: '10.0.0.1', port: 22, remark: 'old' }, 'db');
  }, LOGIN);
  const dialog = page.getByRole('dialog');
  const look = async (name: string, action: string, text: string) => {
    await row(name).click({ button: 'right' });
    await page.getByRole('menuitem', { name: action }).click();
    // Polling for the old text makes sure that the dialog has loaded before the test changes the
    // data behind it.
    await expect.poll(() => dialog.getByRole('textbox').inputValue()).toBe(text);
  };
  const save = async () => {
    await dialog.locator('[type=submit]').click();
    await dialog.waitFor({ state: 'hidden' });
  };
  await look('db', label('word.notes'), 'old');
  await page.evaluate(async (login) => {
    await window.terminal.update('db', { ...login, name: 'db', host: '10.0.0.1', port: 22, remark: 'new' });
  }, LOGIN);
  // The dialog is confirmed with nothing typed. Writing back what it had loaded would turn 'new'
  // into 'old' again.
  await save();
  await look('prod', label('global.handel1'), 'prod');
  await page.evaluate(() => window.termGroup.update('prod', 'prod web'));
  await save();
  const saved = await page.evaluate(() =>
    Promise.all([window.terminal.get('db'), window.termGroup.get('prod')]),
  );
  expect(saved).toMatchObject([{ data: { remark: 'new' } }, { data: { name: 'prod web' } }]);
});

test('the right button pastes into a form, where a key takes it back, and copies no password', async () => {
  await page
    .getByRole('button', { name: label('word.server') })
    .first()
    .click();
  const form = page.getByRole('dialog');
  const name = form.getByPlaceholder(label('terminal.model.form.ploList.name'));
  await name.fill('web');
  await page.evaluate(() => navigator.clipboard.writeText('-7'));
  await name.click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('word.paste') }).click();
  await expect.poll(() => name.inputValue()).toBe('web-7');
  // One undo must take back the whole paste and leave 'web'. That works if the text went in as an
  // edit; a value set by script is not part of the undo history.
  await press('Control+z');
  await expect.poll(() => name.inputValue()).toBe('web');

  const password = form.getByLabel(label('word.password'), { exact: true });
  await password.fill('secret');
  for (const [field, offered] of [
    [password, [label('word.paste')]],
    [name, [label('word.copy'), label('word.paste')]],
  ] as const) {
    // With text selected there would be something to copy, so the missing entry for the password
    // comes from the kind of field and not from an empty selection.
    await field.selectText();
    await field.click({ button: 'right' });
    await expect.poll(() => page.getByRole('menuitem').allTextContents()).toEqual(offered);
    // Closes the menu but must leave the form open, since the next round and the cancel button
    // need it.
    await press('Escape');
  }
  await form.getByRole('button', { name: label('word.cancel') }).click();
  await form.waitFor({ state: 'hidden' });
});

test('a server that comes late for its form is not overwritten by another one that is being typed there', async () => {
  await page.evaluate(async (login) => {
    await window.terminal.add({ ...login, name: 'old', host: '10.0.0.1', port: 22 }, 'old');
    const { get } = window.terminal;
    // Delays one single answer: the first request for 'old' puts the original function back, then
    // waits for the event 'server comes' before it reads. Requests for other ids pass straight
    // through.
    window.terminal.get = async (id) => {
      if (id !== 'old') return get(id);
      window.terminal.get = get;
      await new Promise((told) => addEventListener('server comes', told, { once: true }));
      return get(id);
    };
  }, LOGIN);
  await row('old').click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('global.handel1') }).click();
  await page
    .getByRole('button', { name: label('word.server') })
    .first()
    .click();
  const form = page.getByRole('dialog', { name: label('word.addServer') });
  await form.getByPlaceholder(label('terminal.model.form.ploList.name')).fill('new');
  // The late answer arrives when the new form already holds a name but no address yet. Were it
  // taken in, saving would change 'old' instead of adding 'new', and one row would be missing
  // below.
  await page.evaluate(() => dispatchEvent(new Event('server comes')));
  await form.getByPlaceholder(label('word.enterHost')).fill('10.0.0.2');
  await form.getByPlaceholder(label('word.enterUser')).fill('root');
  await form.getByPlaceholder(label('word.enterPassword')).fill('x');
  await form.getByRole('button', { name: label('word.save') }).click();
  await row('new').waitFor();
  expect((await rows()).toSorted()).toEqual(['new', 'old']);
});

test('saved servers that are late or can’t be read never look like none', async () => {
  await page.evaluate(
    (login) => window.terminal.add({ ...login, name: 'db-1', host: '10.0.0.1', port: 22 }),
    LOGIN,
  );
  const none = label('terminal.side.noServers');
  // An init script runs in each new document before the page's own scripts, so it takes effect
  // with the reload below and sees the list from its first moment.
  await page.addInitScript((text) => {
    const look = () => {
      if (document.body?.textContent?.includes(text)) document.documentElement.dataset.none = 'seen';
    };
    // Looks at each change of the document, so that even a message shown for an instant leaves its
    // mark. A reload brings a new document and thereby a clean mark.
    new MutationObserver(look).observe(document, { childList: true, subtree: true, characterData: true });
  }, none);
  const saidNone = () => page.evaluate(() => document.documentElement.dataset.none);
  await beginAnew(page);
  await row('db-1').waitFor();
  expect(await saidNone()).toBeUndefined();

  const database = new Sqlite(join(program.dataDir, 'db/app.db'));
  // With its table renamed, the list can't be read, and the program must say so instead of showing
  // an empty list. The name is restored before the retry, which then has to succeed.
  database.exec('ALTER TABLE terminals RENAME TO elsewhere');
  await beginAnew(page);
  await page.getByText(label('extra.listUnread')).waitFor();
  expect(await saidNone()).toBeUndefined();
  database.exec('ALTER TABLE elsewhere RENAME TO terminals');
  database.close();
  await page.getByRole('button', { name: label('word.retry') }).click();
  await row('db-1').waitFor();
});

test('servers are imported from an OpenSSH configuration, and exported', async () => {
  await page.evaluate(
    (login) => window.terminal.add({ ...login, name: 'db-1', host: '10.0.0.1', port: 22 }),
    LOGIN,
  );
  const known = `Host known\n  HostName 10.0.0.1\n  User root\n`;
  writeFileSync(
    join(folder, 'config'),
    `${known}Host fresh\n  HostName fresh.test\n  User me\n  Port 2200\n`,
  );
  await page
    .getByRole('button', { name: label('word.actions') })
    .first()
    .click();
  await page.getByRole('menuitem', { name: label('word.import') }).hover();
  await page.getByRole('menuitem', { name: label('terminal.side.sshConfig') }).click();
  const results = page.getByRole('dialog', { name: label('ftp.side.importTit') });
  await results.getByText('fresh.test:2200').waitFor();
  await results.getByText('已有用户名、地址和端口都相同的服务器').waitFor();
  await press('Escape');
  await row('fresh').waitFor();

  await page
    .getByRole('button', { name: label('word.actions') })
    .first()
    .click();
  // The export goes to the path that still holds the OpenSSH text. Until it is overwritten,
  // JSON.parse throws and the check is tried again; in the end there are two servers, db-1 and
  // fresh.
  await page.getByRole('menuitem', { name: label('word.export') }).click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.export') })
    .click();
  // The import's own message may still stand there, so only the file tells.
  await until(() =>
    expect(JSON.parse(readFileSync(join(folder, 'config'), 'utf8')).terminals).toHaveLength(2),
  );
});
