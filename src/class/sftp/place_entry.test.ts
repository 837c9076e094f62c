/*
 * Runs placeEntry over a real SSH session and checks both sides on disk afterwards, for copies and
 * for moves. The first callback fills a server and a session that later tests share, so each test
 * works under a folder name of its own below the server's home. A test builds a source and a
 * target with make, hands them to the login by chown, sets modes or times, and then places the
 * source. It judges the returned message or the error together with the files that are left, since
 * a partial result is a success with a text that names the missing paths. Order matters in the
 * preparation: what counts as changed or protected is made after the trees exist.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  chownSync,
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { openFileSession } from '../../../test/peers/file_session';
import { canHaveOwnUser } from '../../../test/peers/own_users';
import { shareServer } from '../../../test/peers/shared_server';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import type { RemoteFiles } from '../server/remote_files';
import type { TransactionItem } from './clipboard_transaction';
import { placeEntry } from './place_entry';
import type { SftpSession } from './session';
import { statsInTree } from './trees';

let server: SshServer;
let session: SftpSession;
shareServer(startSshServer, async (started) => {
  server = started;
  session = await openFileSession(server);
});
afterAll(() => session.disconnect());

/**
 * A key such as 'inner/file' also makes its folders, because joining '..' to it gives the parent.
 * The values are the contents, by which a test can later tell whose file it finds.
 */
function make(root: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(join(root, name, '..'), { recursive: true });
    writeFileSync(join(root, name), text, { mode: 0o640 });
  }
}

// The source has three files. One replaces an old file, one joins a folder that exists, and one
// brings a folder that is new in the target.
test.each(['copy', 'cut'] as const)(
  '%s: a folder merges into the one that has its name',
  async (operation) => {
    const [sourcePath, targetPath] = [
      join(server.home, operation, 'site'),
      join(server.home, operation, 'to/site'),
    ];
    make(sourcePath, { index: 'new', 'inner/file': 'new', 'fresh/file': 'new' });
    make(targetPath, { index: 'old', 'inner/theirs': 'kept', 'uploads/picture': 'kept', log: '' });
    // The test process may be another user than the login. Taking the owner of the home folder
    // lets the session work on these trees as on its own.
    execFileSync('chown', ['-R', '--reference', server.home, join(server.home, operation)]);
    // Makes the whole target older than the time of the question used below. Without this the
    // files just created would all count as changed since.
    execFileSync('find', [targetPath, '-exec', 'touch', '-d', '1 hour ago', '{}', '+']);
    const place = (at?: string) =>
      placeEntry(session.files as RemoteFiles, session, {
        operation,
        sourcePath,
        targetPath,
        allowOverwrite: true,
        asked: { at },
      });
    // Somebody has written to a file that would be replaced, and to another one.
    const aMinuteAgo = `${Date.now() / 1000 - 60}`;
    // Both files now have a time after that question, but the source has no log. So index alone is
    // a conflict, and the message has to end with its path.
    for (const name of ['index', 'log']) appendFileSync(join(targetPath, name), 'more');
    expect(await place(aMinuteAgo)).toMatch(/在确认后又被修改.*\/site\/index$/);
    expect(readFileSync(join(targetPath, 'index'), 'utf8')).toBe('oldmore');
    expect(readFileSync(join(sourcePath, 'index'), 'utf8')).toBe('new');
    // The source has five entries: index, inner, inner/file, fresh and fresh/file. A copy leaves
    // all five, while a cut leaves index alone, as the emptied folders go too.
    const left = readdirSync(sourcePath, { recursive: true }).length;
    expect(left).toBe(operation === 'cut' ? 1 : 5);
    // Only the changed file is left of what was cut.
    if (operation === 'cut')
      await expect(place(aMinuteAgo)).rejects.toMatchObject({ code: 'target-changed' });
    // With no time given there is nothing to compare with, so the changed index is replaced as
    // well. The empty text means that nothing is missing.
    expect(await place()).toBe('');
    const textOf = (name: string) => readFileSync(join(targetPath, name), 'utf8');
    expect(['index', 'inner/file', 'fresh/file'].map(textOf)).toEqual(['new', 'new', 'new']);
    expect(['inner/theirs', 'uploads/picture'].map(textOf)).toEqual(['kept', 'kept']);
    // The log was empty before the append, so this text shows that a file without a counterpart in
    // the source is left as it was.
    expect(textOf('log')).toMatch(/^more/);
    expect(statSync(join(targetPath, 'index')).mode & 0o777).toBe(0o640);
    expect(existsSync(sourcePath)).toBe(operation === 'copy');
    // Looks in the target and in the folder around it, because working entries could be left in
    // either of them.
    const names = [join(targetPath, '..'), targetPath].flatMap((path) => readdirSync(path));
    expect(names.filter((name) => name.startsWith('.kv-'))).toEqual([]);
  },
);

/**
 * The cast promises two paths whatever the number of names, so a caller that passes one name may
 * take only the first element.
 */
const paths = (...names: string[]) => names.map((name) => join(server.home, name)) as [string, string];
/**
 * Overwriting is allowed in all tests that use this, so a refusal there comes from rights, changes
 * or the signal and not from a name that is taken.
 */
const place = (item: Omit<TransactionItem, 'allowOverwrite'>, signal?: AbortSignal) =>
  placeEntry(session.files as RemoteFiles, session, { ...item, allowOverwrite: true }, signal);

test('also where no command runs, what somebody has changed since the question stays', async () => {
  // The server answers each request for a command with its SFTP service, so the comparison has to
  // rest on stats that were read over SFTP.
  const closed = await startSshServer({ config: ['ForceCommand internal-sftp'] });
  const login = await openFileSession(closed);
  try {
    const files = login.files as RemoteFiles;
    const [sourcePath, targetPath] = [join(closed.home, 'site'), join(closed.home, 'to/site')];
    make(sourcePath, { index: 'new', 'inner/file': 'new' });
    make(targetPath, { index: 'old', 'inner/file': 'old' });
    execFileSync('chown', ['-R', '--reference', closed.home, sourcePath, join(closed.home, 'to')]);
    // The promise itself is handed on later. Waiting for it here makes sure that the stats are
    // from before the append; otherwise the change could already be part of them.
    const inside = statsInTree(files, targetPath);
    await inside;
    // The file grows from 3 to 7 bytes. That difference shows even when both writes fall in the
    // same second, which is as fine as SFTP times may be.
    appendFileSync(join(targetPath, 'inner/file'), 'more');
    const item = {
      operation: 'cut',
      sourcePath,
      targetPath,
      allowOverwrite: true,
      asked: { inside },
    } as const;
    expect(await placeEntry(files, login, item)).toMatch(/在确认后又被修改.*\/inner\/file$/);
    const texts = ['index', 'inner/file'].map((name) => readFileSync(join(targetPath, name), 'utf8'));
    expect(texts).toEqual(['new', 'oldmore']);
    // The index has moved and is gone here. The folder inner has to stay for the file that was
    // held back in it.
    expect(readdirSync(sourcePath, { recursive: true })).toEqual(['inner', 'inner/file']);
  } finally {
    login.disconnect();
    await closed.stop();
  }
});

test('a move into a folder that ends in the middle leaves each file in one of the two, and can go on', async () => {
  const [sourcePath, targetPath] = paths('half/site', 'half/to/site');
  // More files than are on their way at once.
  const names = Array.from({ length: 300 }, (_, at) => `file ${at}`);
  make(sourcePath, Object.fromEntries(names.map((name) => [name, 'new'])));
  // One name is taken and one file has no counterpart, so the move has to merge file by file and
  // cannot rename the whole folder.
  make(targetPath, { 'file 0': 'old', theirs: 'kept' });
  execFileSync('chown', ['-R', '--reference', server.home, join(server.home, 'half')]);
  const stopping = new AbortController();
  // The name 'file 1' is new in the target, so its appearance proves that the move has begun. The
  // check runs at each turn of the event loop, to stop well before the last of the 300 files.
  const watching = setInterval(() => existsSync(join(targetPath, 'file 1')) && stopping.abort(), 0);
  const item = { operation: 'cut' as const, sourcePath, targetPath };
  // The target does not count as complete, yet the message tells how many entries have arrived.
  const told = { targetCommitted: false, message: expect.stringMatching(/其中 \d+ 项已到达目标$/) };
  await expect(place(item, stopping.signal)).rejects.toMatchObject(told);
  clearInterval(watching);
  const arrived = names.filter((name) => existsSync(join(targetPath, name)));
  expect(arrived.length).toBeLessThan(names.length);
  // Each name must still have the new content somewhere. For 'file 0' the target may hold 'old' at
  // this point, which is fine as long as the source still holds 'new'.
  for (const name of names) {
    const there = [sourcePath, targetPath].map((path) => join(path, name)).filter(existsSync);
    expect(there.map((path) => readFileSync(path, 'utf8'))).toContain('new');
  }
  // The same move without a signal takes up what is left. Files that have arrived are missing in
  // the source by now, and that must not be an error.
  await place(item);
  expect(existsSync(sourcePath)).toBe(false);
  // The 300 names and 'theirs' are the whole list, so a leftover working entry would fail here
  // too.
  expect(readdirSync(targetPath).toSorted()).toEqual([...names, 'theirs'].toSorted());
});

test('a move into a folder changes nothing because of a folder that is protected in the source', async () => {
  const root = join(server.home, 'locked');
  const [sourcePath, targetPath] = paths('locked/site', 'locked/to/site');
  make(sourcePath, { index: 'new', 'objects/1': 'new', 'objects/2': 'new' });
  make(targetPath, { index: 'old', 'objects/1': 'old' });
  execFileSync('chown', ['-R', '--reference', server.home, root]);
  // Mode 0500 lets the login read the folder but take nothing out of it, so its files could be
  // copied but not moved.
  chmodSync(join(sourcePath, 'objects'), 0o500);
  await expect(place({ operation: 'cut', sourcePath, targetPath })).rejects.toThrow('/site/objects');
  // The index could have moved without trouble. That it is still old shows that the obstacle was
  // found before the first change.
  expect(readFileSync(join(targetPath, 'index'), 'utf8')).toBe('old');
  expect(readdirSync(join(targetPath, 'objects'))).toEqual(['1']);
  expect(readdirSync(join(sourcePath, 'objects')).toSorted()).toEqual(['1', '2']);
  execFileSync('rm', ['-rf', root]);
});

test('what is written to all the time stays, too, where it was when its folder moves to another disk', async () => {
  const [sourcePath] = paths('busy');
  make(sourcePath, { log: '', page: '' });
  execFileSync('chown', ['-R', '--reference', server.home, sourcePath]);
  // /dev/shm is a file system in memory. A rename cannot cross from the home folder to it, so the
  // content must be copied and the source deleted afterwards.
  const disk = mkdtempSync('/dev/shm/kv-move-');
  // The new folder is open to its creator alone, and the login may be somebody else.
  chmodSync(disk, 0o777);
  const log = openSync(join(sourcePath, 'log'), 'a');
  // A line each millisecond makes the log grow during and after its copy, so the copy cannot be
  // shown to equal the source.
  const writing = setInterval(() => writeSync(log, 'line\n'), 1);
  try {
    const moved = place({ operation: 'cut', sourcePath, targetPath: join(disk, 'busy') });
    // The target is in place, but deleting the source would lose lines written since, so the move
    // ends with an error that tells both facts.
    await expect(moved).rejects.toMatchObject({ targetCommitted: true, sourceRemoved: false });
  } finally {
    // The timer must end before the file is closed, or its next write would fail on a closed
    // descriptor.
    clearInterval(writing);
    closeSync(log);
    rmSync(disk, { recursive: true });
  }
  // The page did not change and stays all the same: the source is kept as a whole.
  expect(readdirSync(sourcePath).toSorted()).toEqual(['log', 'page']);
});

test.each([
  ['copy', 'on its disk'],
  ['cut', 'on its disk'],
  ['cut', 'to another disk'],
] as const)(
  '%s %s: what is protected in a folder holds nothing else back, and is named',
  async (operation, where) => {
    const root = join(server.home, 'kept');
    const disk = where === 'on its disk' ? join(root, 'to') : mkdtempSync('/dev/shm/kv-move-');
    const [sourcePath, targetPath] = [join(root, 'site'), join(disk, 'site')];
    make(sourcePath, {
      index: 'new',
      'objects/1': 'new',
      'objects/2': 'new',
      'closed/3': 'new',
      'inner/4': 'new',
    });
    make(targetPath, { index: 'old', 'objects/1': 'old', 'closed/other': 'old' });
    execFileSync('chown', ['-R', '--reference', server.home, root, disk]);
    // A rename over this file would need rights on its folder alone, which the login has. The
    // file's own mode is respected nevertheless, so 'old' is expected below.
    chmodSync(join(targetPath, 'objects/1'), 0o444);
    // Here the folder is closed, so 'closed/3' cannot be added although nothing has its name.
    chmodSync(join(targetPath, 'closed'), 0o500);
    const told = await place({ operation, sourcePath, targetPath });
    expect(told).toMatch(
      operation === 'copy' ? '其余已复制，以下没有写入权限' : '其余已移动，以下没有写入权限',
    );
    for (const path of ['objects/1', 'closed/3']) expect(told).toContain(join(targetPath, path));
    const textOf = (name: string) => readFileSync(join(targetPath, name), 'utf8');
    expect(['index', 'objects/1', 'objects/2', 'inner/4'].map(textOf)).toEqual(['new', 'old', 'new', 'new']);
    // On either disk the merged folder must be the sole entry, with no working copy beside it.
    expect(readdirSync(disk)).toEqual(['site']);
    // A copy leaves all eight entries, four files and three folders beside objects/1. A cut leaves
    // the two files that were refused, each with the folder that holds it.
    const left = readdirSync(sourcePath, { recursive: true }).toSorted();
    if (operation === 'cut') expect(left).toEqual(['closed', 'closed/3', 'objects', 'objects/1']);
    else expect(left).toHaveLength(8);
    // The three cases use the same folder, so each must clear it for the next.
    execFileSync('rm', ['-rf', root, disk]);
  },
);

test('what may not be read keeps nothing else from a copy, and is named', async () => {
  const [sourcePath, targetPath] = paths('unread/site', 'unread/copy');
  make(sourcePath, { index: 'new', 'objects/1': 'new', key: '', 'closed/file': '' });
  execFileSync('chown', ['-R', '--reference', server.home, join(server.home, 'unread')]);
  // Mode 0 closes a file and a folder, to cover both a content that cannot be read and a list that
  // cannot be had.
  for (const name of ['key', 'closed']) chmodSync(join(sourcePath, name), 0);
  const told = await place({ operation: 'copy', sourcePath, targetPath });
  // Unread paths are named in the source, while protected ones are named in the target, where each
  // obstacle lies.
  for (const name of ['key', 'closed']) expect(told).toContain(join(sourcePath, name));
  expect(['index', 'objects/1'].map((name) => readFileSync(join(targetPath, name), 'utf8'))).toEqual([
    'new',
    'new',
  ]);
  expect(existsSync(join(targetPath, 'key'))).toBe(false);
  const alone = {
    operation: 'copy',
    sourcePath: join(sourcePath, 'key'),
    targetPath: `${targetPath} 2`,
  } as const;
  // A single unreadable file leaves nothing that could be copied, so this is an error and not a
  // message about a part.
  await expect(place(alone)).rejects.toThrow('没有权限');
});

test('a copy that fails leaves nothing behind, also of folders that are protected from their owner', async () => {
  const [sourcePath, targetPath] = [join(server.home, 'shut/site'), join(server.home, 'shut/to/site')];
  // Each file contains the path of its own tree, so the last check can tell the old file from a
  // copied one.
  for (const path of [sourcePath, targetPath]) make(path, { 'closed/file': path });
  execFileSync('chown', ['-R', '--reference', server.home, join(server.home, 'shut')]);
  // A working copy that has such a folder in it cannot be deleted before the folder is made
  // writable. The listing below would show one that was left.
  for (const path of [sourcePath, targetPath]) chmodSync(join(path, 'closed'), 0o500);
  const item = { operation: 'copy' as const, sourcePath, targetPath, allowOverwrite: true };
  await expect(placeEntry(session.files as RemoteFiles, session, item)).rejects.toThrow('没有权限');
  expect(readdirSync(join(targetPath, '..'))).toEqual(['site']);
  expect(readFileSync(join(targetPath, 'closed/file'), 'utf8')).toBe(targetPath);
});

test.runIf(canHaveOwnUser)(
  'what root copies keeps its owners, rights and times, also merged into a folder with a group of its own',
  async () => {
    const root = await openFileSession(server, server.port, { username: 'root' });
    const [sourcePath, shared] = [join(server.home, 'whole/site'), join(server.home, 'shared/site')];
    make(sourcePath, { 'config.php': 'secret', 'inner/config.php': 'secret' });
    execFileSync('chown', ['-R', '54321:54322', sourcePath]);
    for (const path of ['config.php', 'inner/config.php']) {
      chmodSync(join(sourcePath, path), 0o600);
      // The times are seconds here and milliseconds in the check, so 1000 becomes 1,000,000.
      utimesSync(join(sourcePath, path), 1000, 1000);
    }
    // The link points to nothing, so a copy that followed it would fail. It has to arrive as a
    // link.
    symlinkSync('nowhere', join(sourcePath, 'link'));
    mkdirSync(shared, { recursive: true });
    chownSync(shared, 0, 54_323);
    // The leading 2 makes new entries take the folder's group. This is why the merged files are
    // expected with 54323 and those of the plain copy with their own 54322.
    chmodSync(shared, 0o2775);
    for (const [targetPath, group] of [
      [join(server.home, 'copy'), 54_322],
      [shared, 54_323],
    ] as const) {
      const item = { operation: 'copy' as const, sourcePath, targetPath, allowOverwrite: true };
      await placeEntry(root.files as RemoteFiles, root, item);
      for (const path of ['config.php', 'inner/config.php']) {
        const { uid, gid, mode, mtimeMs } = statSync(join(targetPath, path));
        expect([uid, gid, mode & 0o777, mtimeMs]).toEqual([54_321, group, 0o600, 1_000_000]);
      }
      expect(readlinkSync(join(targetPath, 'link'))).toBe('nowhere');
    }
    root.disconnect();
  },
);
