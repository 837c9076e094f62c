/** What becomes of transfers and of typed texts when the page, the program or the line goes away under them. */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import {
  chmodSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TransferTaskDto } from '../../src/class/transfer/types';
import { startSlowLine } from '../peers/slow_line';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { removeFolder } from '../remove_folder';
import { dropFromDesktop } from './desktop_drop';
import { label } from './label';
import { type Program, startProgram } from './program';
import { sftpCalls } from './sftp_calls';

const HOST_ID = '1';
/**
 * Each start of the program gets this same folder, which is how a restarted one finds what the one
 * before had stored.
 */
const home = mkdtempSync(join(tmpdir(), 'kv-transfers-'));
const local = join(home, 'large');
let remote: string;

let program: Program;
let server: SshServer;
beforeAll(async () => {
  [program, server] = await Promise.all([startProgram({ home }), startSshServer()]);
  server.trustIn(program.dataDir);
  remote = join(server.home, 'large');
  // These 16 bytes are real, and the rest up to 64 GiB is a hole that reads as zeros.
  writeFileSync(local, 'begins with this');
  // It ends only when the test wants it to.
  truncateSync(local, 2 ** 36);
  const access = { ...accessByKey(server), name: 'my server', osType: 0, homeDir: server.home };
  await program.page.evaluate(([fields, id]) => window.terminal.add(fields, id), [access, HOST_ID] as const);
});
// `program` is replaced at each restart, so this stops the one that runs last. The folder goes
// only after that, when nothing writes to it any more.
afterAll(async () => {
  await Promise.all([program.stop(), server.stop()]);
  removeFolder(home);
});

/**
 * Takes a function instead of the page, because a restart brings a new program with a new page.
 */
const { told, given } = sftpCalls(() => program.page);

/**
 * The id comes back before the session can be used, so the folder is read until the answer is a
 * list. A refused call answers with its error code instead, as the conflict below shows.
 */
async function open(): Promise<string> {
  const termId = await given('connectionById', HOST_ID);
  await until(async () => expect(await told('readdir', termId, server.home)).toBeInstanceOf(Array));
  return termId;
}

/** Without a session, as a page does that has just been opened. */
async function task(): Promise<TransferTaskDto> {
  // The tasks are found by the server's id alone. The first in the list is taken, so the checks
  // rely on the latest transfer standing there, ahead of those left over from earlier rounds.
  const source = await given('resolveTransferSource', { serverId: HOST_ID });
  const { tasks } = await given('listTransferTasks', { sourceId: source?.sourceId ?? '' });
  return tasks[0] as TransferTaskDto;
}

/**
 * Some bytes must have gone over first, or a reload or kill would hit a transfer that had not
 * begun.
 */
const isUnderWay = () => until(async () => expect((await task()).completedBytes).toBeGreaterThan(0));

async function upload(termId: string): Promise<void> {
  // The check gives a token, and the upload hands it back together with the leave to overwrite.
  // Without them, a name that is taken ends in a conflict.
  const { token } = await given('checkUploadConflictForPaths', termId, server.home, [local]);
  await given('upload', termId, server.home, [local], 0, { token, allowOverwrite: true });
}

test('a transfer goes on while its page is loaded anew, and the new page can stop it', async () => {
  await upload(await open());
  await isUnderWay();
  await program.page.evaluate(() => location.reload());
  // The reload is only set off by the line before. The bridge has to be there again before the
  // next call.
  await program.page.waitForFunction(() => 'sftp' in window);
  // The count from just after the reload is the mark to pass: only a transfer that still runs gets
  // beyond it.
  const { completedBytes } = await task();
  await until(async () => expect((await task()).completedBytes).toBeGreaterThan(completedBytes));

  // Whoever closes the window hears of it first.
  await program.display.run('wmctrl', '-c', 'Kelvo');
  // This answers a first dialog. The one that counts the unfinished transfers comes after it, and
  // cancelling that one keeps the program running for the next step.
  await program.page
    .getByRole('dialog')
    .getByRole('button', { name: label('word.ok') })
    .click();
  const question = program.page.getByRole('dialog', { name: label('extra.ending.title') });
  await question.getByText('1 个未完成的传输').waitFor();
  await question.getByRole('button', { name: label('word.cancel') }).click();

  // The new page has opened no session of its own, and yet it can cancel the transfer by the task
  // it has read.
  expect(await given('controlTransfer', { ...(await task()), action: 'cancel' })).toMatchObject({
    state: 'canceled',
    termId: null,
  });
});

test('a program that is killed, or quits, knows at the next start what it left undone', async () => {
  // SIGKILL leaves the program no time to write anything down, while SIGTERM can be handled. Both
  // must lead to the same record.
  for (const end of ['kill', 'quit']) {
    await upload(await open());
    await isUnderWay();
    if (end === 'quit') program.process.kill('SIGTERM');
    else program.process.kill('SIGKILL');
    // The old process has to be gone before the next one starts on the same folder.
    await program.ended;
    await program.stop();
    program = await startProgram({ home });
    // The program can't tell how far the server got, so the task may be let go but not deleted as
    // if it were settled.
    const left = { state: 'unknown', termId: null, capabilities: { stopTracking: true, remove: false } };
    expect(await task()).toMatchObject({ ...left, errorCode: 'SFTP_TRANSFER_UNKNOWN' });
  }

  // Each could go on, and has nothing under its own name yet.
  const termId = await open();
  const names = () => readdirSync(server.home).filter((name) => /kv|large/.test(name));
  // One hidden file for each of the two rounds. `large` itself is missing, as neither upload came
  // to its end, and the canceled one from the test before has left nothing.
  expect(names()).toEqual([expect.stringMatching(/^\.kv-/), expect.stringMatching(/^\.kv-/)]);
  writeFileSync(remote, 'old');
  chmodSync(remote, 0o666);
  // The endless file is replaced by 20 MB, so this upload can finish. Random bytes let the
  // comparison notice a piece that is missing or in the wrong place.
  writeFileSync(local, randomBytes(20_000_000));
  expect(await told('upload', termId, server.home, [local], 0)).toBe('SFTP_TRANSFER_CONFLICT');
  await upload(termId);
  await until(async () => expect(await task()).toMatchObject({ state: 'completed' }));
  // `cmp` exits with an error if the files differ, which makes this call throw.
  execFileSync('cmp', [local, remote]);
  // Nobody needs the others any more.
  await until(() => expect(names()).toEqual(['large']));
});

test('many files go on by themselves after a cut, and with one click after a kill', async () => {
  const line = await startSlowLine(server.port, 100_000);
  const names = Array.from({ length: 60 }, (_, index) => `part ${index}`);
  const files = names.map((name) => join(home, name));
  for (const file of files) writeFileSync(file, randomBytes(20_000));
  // Counts finished names only: what is still under way has a hidden name, as the test before
  // shows.
  const arrived = () => readdirSync(server.home).filter((name) => name.startsWith('part')).length;
  // An empty file under a known name, which tells later that the folder is on the screen.
  writeFileSync(remote, '');
  // The same server as before, but reached through the slow line's port, so this host can be cut
  // off by itself.
  const access = { ...accessByKey(server), port: line.port, name: 'far', osType: 0, homeDir: server.home };
  await program.page.evaluate((fields) => window.terminal.add(fields, '2'), access);

  const openFiles = async () => {
    await program.page.getByRole('treeitem', { name: 'far' }).click({ button: 'right' });
    await program.page.getByRole('menuitem', { name: label('word.files') }).click();
  };
  await openFiles();
  // The key is asked about only once. After the restart the files open without this click, so the
  // answer has been stored.
  await program.page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  await program.page.getByText('large', { exact: true }).waitFor();
  await dropFromDesktop(program.page, files, 800, 400);
  // More than 10 of 60 have arrived, so the cut falls amid the work. Passing 30 afterwards, with
  // no click in between, proves that the rest went on by itself.
  await until(() => expect(arrived()).toBeGreaterThan(10));
  line.cut();
  await until(() => expect(arrived()).toBeGreaterThan(30));

  program.process.kill('SIGKILL');
  await program.ended;
  await program.stop();
  program = await startProgram({ home });
  // Had all 60 arrived already, the retry below would prove nothing.
  expect(arrived()).toBeLessThan(60);
  await openFiles();
  // The name is matched in part, because the number that follows depends on when the kill came.
  await program.page.getByRole('button', { name: '传输任务（未完成' }).click();
  await program.page.getByRole('button', { name: label('sftpTransfer.retryAll') }).click();
  await until(() => expect(arrived()).toBe(60));
  // The right number of names isn't enough: a file cut short would have one, too.
  for (const name of names)
    expect(readFileSync(join(server.home, name))).toEqual(readFileSync(join(home, name)));
  line.close();
});

test('what was being typed into a server’s file when the program was killed is offered again after days, whatever the file’s name, and where it is gone', async () => {
  const folder = server.home;
  const texts = { 'a.conf': 'port=80\n', 'b.conf': 'theirs\n', 'gone.conf': 'old\n' };
  const openFiles = async () => {
    await program.page.getByRole('treeitem', { name: 'my server' }).click({ button: 'right' });
    await program.page.getByRole('menuitem', { name: label('word.files') }).click();
  };
  const row = (name: string) => program.page.getByRole('row').filter({ hasText: name });
  // Several files are open at once, so only lines of the visible editor count.
  const typed = (text: string) => program.page.locator('.ace_line:visible', { hasText: text }).waitFor();
  for (const [name, text] of Object.entries(texts)) {
    writeFileSync(join(folder, name), text);
    chmodSync(join(folder, name), 0o666);
  }
  await openFiles();
  for (const [name, text] of Object.entries(texts)) {
    await row(name).dblclick();
    await typed(text.trim());
    // The cursor goes behind the final line break, so the typed text makes a line of its own:
    // `port=80`, then `mine a.conf`.
    await program.page.keyboard.press('Control+End');
    await program.page.keyboard.insertText(`mine ${name}`);
  }
  const drafts = join(program.dataDir, 'server-file-drafts');
  // One that is still being written has another ending, and is lost with the program.
  const whole = () => readdirSync(drafts).filter((name) => name.endsWith('.json'));
  // All three drafts must be whole on the disk before the kill, or there would be nothing to
  // offer.
  await until(() => expect(whole()).toHaveLength(3));
  program.process.kill('SIGKILL');
  await program.ended;
  await program.stop();
  // `utimesSync` takes seconds, while `Date.now()` gives milliseconds.
  const nineDaysAgo = Date.now() / 1000 - 9 * 24 * 3600;
  for (const name of whole()) utimesSync(join(drafts, name), nineDaysAgo, nineDaysAgo);
  program = await startProgram({ home });
  // Each draft now meets another case: `a.conf` is as it was and gets a new name below, `b.conf`
  // has other content, and `gone.conf` no longer exists.
  writeFileSync(join(folder, 'b.conf'), 'newer');
  rmSync(join(folder, 'gone.conf'));

  // What was left is known only after a file has got another name.
  await program.page.evaluate(() => {
    // The answer is fetched at once but held back until a file has moved. It therefore still says
    // `a.conf` when the page already shows `c.conf`, and the draft has to find its way to the new
    // name.
    const { listDrafts } = window.serverText;
    const moved = new Promise((done) => window.moved_files_callbacks.on(done));
    window.serverText.listDrafts = async () => {
      const answer = await listDrafts();
      await moved;
      return answer;
    };
  });
  await openFiles();
  await row('a.conf').click();
  await program.page.keyboard.press('F2');
  await program.page.keyboard.press('Control+A');
  await program.page.keyboard.type('c.conf');
  await program.page.keyboard.press('Enter');
  await row('c.conf').dblclick();
  const notice = () => program.page.locator('.notice-bar').filter({ visible: true });
  await notice()
    .getByRole('button', { name: label('localWorkspace.files.editor.restore') })
    .click();
  await typed('mine a.conf');
  await program.page.keyboard.press('Control+s');
  await until(() => expect(readFileSync(join(folder, 'c.conf'), 'utf8')).toBe('port=80\nmine a.conf'));

  // Somebody else has changed this one since.
  await row('b.conf').dblclick();
  await notice()
    .getByRole('button', { name: label('localWorkspace.files.editor.restore') })
    .click();
  await typed('mine b.conf');
  // This save must be refused, and the file keeps `newer` until overwriting is asked for.
  await program.page.keyboard.press('Control+s');
  await notice().getByText('已被他人修改').waitFor();
  expect(readFileSync(join(folder, 'b.conf'), 'utf8')).toBe('newer');
  await notice()
    .getByRole('button', { name: label('editor.overwrite') })
    .click();

  // There is no row left to open this file from, so the notice gives its full path and a button
  // that opens the draft.
  await notice().getByText(join(folder, 'gone.conf'), { exact: true }).waitFor();
  await notice()
    .getByRole('button', { name: label('editor.openLeft') })
    .click();
  await notice()
    .getByRole('button', { name: label('localWorkspace.files.editor.restore') })
    .click();
  await typed('mine gone.conf');
  // The file can't be saved where it no longer is, so the notice offers to make it again.
  await program.page.keyboard.press('Control+s');
  await notice()
    .getByRole('button', { name: label('editor.makeAgain') })
    .click();
  // The whole folder is read here, not just the finished drafts, so a half-written one would be
  // noticed as well. It empties only once all three texts are saved.
  await until(() => expect(readdirSync(drafts)).toEqual([]));
  // The `old` line can only come from the draft, as the file itself was deleted.
  expect(readFileSync(join(folder, 'gone.conf'), 'utf8')).toBe('old\nmine gone.conf');
});

test('a file that was set aside stays where its name is taken, and is shown until somebody has read of it', async () => {
  const [aside, name] = [join(home, '.kv-aside'), join(home, 'config')];
  // Each file holds its own path, so the last check would notice if one had been moved over the
  // other.
  for (const path of [aside, name]) writeFileSync(path, path);
  // `between` runs while no program is there, so it can change the database without another user
  // of it.
  const restart = async (between = () => {}) => {
    await program.stop();
    between();
    program = await startProgram({ home });
  };
  // The database is made by whoever needs it first.
  await given('resolveTransferSource', { serverId: HOST_ID });
  // As a run leaves it that was killed between two renames.
  await restart(() => {
    const database = new Sqlite(join(program.dataDir, 'db/transfers.db'));
    // Says that the original of `config` lies at the path set aside. Its name is taken, so it
    // can't simply be moved back.
    const record = JSON.stringify({ kind: 'original', path: aside, name });
    database.prepare('INSERT INTO files_beside VALUES (?, ?, ?)').run('1', 'local', record);
    // Closed before the next start, which opens the same file.
    database.close();
  });
  const notice = () => program.page.getByRole('region', { name: label('keptFiles.title') });
  await notice().getByText(aside).waitFor();
  await notice()
    .getByRole('button', { name: label('word.gotIt') })
    .click();
  await notice().waitFor({ state: 'detached' });
  // Another start shows that having read the notice was stored, and not just hidden on the page.
  await restart();
  const kept = await program.page.evaluate(() => window.keptFiles.list());
  expect(kept).toEqual({ ok: true, data: [] });
  // Only the notice is gone: both files are still in their places with their own content.
  expect([aside, name].map((path) => readFileSync(path, 'utf8'))).toEqual([aside, name]);
});
