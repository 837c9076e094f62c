/** The page's calls for files on a server, against a real one. */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { SshStatusEvent } from '../../src/types/ssh_event';
import { canMount, smallDisk } from '../peers/bad_disks';
import { commandsWith } from '../peers/processes';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { type Program, startProgram } from './program';
import { sftpCalls } from './sftp_calls';

/**
 * One program, one server and one session are shared by the tests below, so a test that freezes,
 * stops or reloads something must leave these usable for the tests after it, or bring its own.
 */
let program: Program;
let server: SshServer;
let session: string;
/**
 * Undefined where nothing can be mounted. The tests that use it run only if `canMount()` is true,
 * so their `disk?.path ?? ''` merely satisfies the type checker.
 */
let disk: ReturnType<typeof smallDisk> | undefined;

beforeAll(async () => {
  // The server sees only what was mounted before it started.
  disk = canMount() ? smallDisk() : undefined;
  // The order after this matters: `trustIn` needs the data directory of a started program, and
  // `listen` has to come before `open`, which waits for events that `listen` collects.
  [program, server] = await Promise.all([startProgram(), startSshServer()]);
  server.trustIn(program.dataDir);
  await listen();
  session = await open('terminal:1');
});
afterAll(async () => {
  // The disk goes last, when the server that sees it has stopped.
  await Promise.all([program.stop(), server.stop()]);
  disk?.end();
});

/**
 * Events are gathered in an array on the page's own `window`, because the callback runs there and
 * not in this process. The array lives only as long as the document: a reload drops it, and
 * `statusesOf` works again only after another `listen`.
 */
const listen = () =>
  program.page.evaluate(() => {
    const events: unknown[] = [];
    Object.assign(window, { sftpEvents: events });
    window.sftp_callbacks.on((event) => events.push(event));
  });

/**
 * The page is passed as a function because `program` is still unassigned when this line runs. As
 * used below, `call` gives the whole answer with `ok`, `code` or `error`, `told` gives either the
 * data or the error text, and `given` gives the data.
 */
const { call, told, given } = sftpCalls(() => program.page);

const connect = (connectionKey?: string) => given('connection', accessByKey(server), connectionKey);

/**
 * Returns only when the events of the new session are exactly 0 and then 1. `connect` alone
 * returns the id earlier, which the test with the frozen server relies on.
 */
async function open(connectionKey?: string): Promise<string> {
  const id = await connect(connectionKey);
  await until(async () => expect(await statusesOf(id)).toEqual([0, 1]));
  return id;
}

/**
 * Statuses of one session in the order in which they arrived. Events of other sessions are left
 * out, so tests can have several open at once.
 */
async function statusesOf(id: string): Promise<number[]> {
  const all = await program.page.evaluate(
    () => (window as unknown as { sftpEvents: SshStatusEvent[] }).sftpEvents,
  );
  return all.filter(({ termId }) => termId === id).map(({ status }) => status);
}

/** Files and directories (`null`) in a new directory of the login's own. */
function folder(name: string, entries: Record<string, string | Buffer | null> = {}): string {
  const path = join(server.home, name);
  // Not recursive on purpose of the check it gives: a name that was used before throws, so each
  // call needs a name of its own within the home directory.
  mkdirSync(path);
  for (const [entry, content] of Object.entries(entries)) {
    const file = join(path, entry);
    // An entry may contain slashes. For 'sub/one' the directory 'sub' is made first, while an
    // entry with `null` becomes a directory itself.
    mkdirSync(content === null ? file : dirname(file), { recursive: true });
    if (content !== null) writeFileSync(file, content);
  }
  // The files were written by the user who runs the tests, so they are handed to the owner of the
  // home directory. This has to follow the writing; whatever a test adds later keeps the test user
  // as its owner.
  execFileSync('chown', ['-R', `--reference=${server.home}`, path]);
  return path;
}

/**
 * Each is a single path component, as none has a slash. They cover quotes, spaces at both ends, a
 * leading dash that could pass for an option, a line break and a backslash. If a shell ever
 * expanded the second one, a file 'hit' would appear.
 */
const HARD_NAMES = ["it's", ' $(touch hit) ', '-rf', '中文 文件', 'a"b;c`d', 'line\nbreak', 'back\\slash'];

describe('sessions', () => {
  test('a session ends once, without an event, however often it is closed', async () => {
    const id = await open();
    // Two calls at the same time both succeed, and so does a third one for a session that is
    // already gone.
    expect(await Promise.all([told('disconnect', id), told('disconnect', id)])).toEqual([null, null]);
    expect(await told('disconnect', id)).toBeNull();
    expect(await call('disconnect', 'a\nb')).toMatchObject({ code: 'SFTP_TRANSFER_INVALID' });
    expect(await told('readdir', id, '/')).toBe('服务器已断开，请重新连接');
    // Closing a session oneself adds no third status, unlike the lost line two tests further down.
    expect(await statusesOf(id)).toEqual([0, 1]);
  });

  test('a server that stands still can be left, and a request to it ends with the session', async () => {
    const id = await open();
    server.freeze();
    // Only the connection is awaited. The listing stays a pending promise inside the array, since
    // the frozen server can't answer it, and it is awaited after both sessions have been closed.
    const [late, listing] = [await connect(), told('readdir', id, '/')];
    await Promise.all([id, late].map((one) => told('disconnect', one)));
    server.thaw();
    // On a busy machine the server is given up before it is left.
    expect(await listing).toMatch(/^(连接已中断|服务器没有响应)/);
    // It would come now.
    await open();
    // The session that was left while connecting stays at 0. Opening another one first gave a late
    // 1 the time to show up.
    expect(await statusesOf(late)).toEqual([0]);
  });

  test('a lost line is told once, and takes its session along', async () => {
    const id = await open();
    // A second server is stopped here, because stopping the shared one would break the tests that
    // follow.
    const other = await startSshServer();
    other.trustIn(program.dataDir);
    const lost = await given('connection', accessByKey(other));
    await until(async () => expect(await statusesOf(lost)).toEqual([0, 1]));
    await other.stop();
    // The third status is the one for the loss. Asking for exactly three means that a second
    // report present by then would fail the test.
    await until(async () => expect(await statusesOf(lost)).toHaveLength(3));
    expect(await told('readdir', lost, '/')).toBe('服务器已断开，请重新连接');
    // The session on the other server still lists its files; an error would be a string and not an
    // array.
    expect(await told('readdir', id, server.home)).toBeInstanceOf(Array);
  });

  test.each([' key', 'k'.repeat(257), 'a\tb', ''])('a server has no such name: %j', async (key) => {
    expect(await told('connection', accessByKey(server), key)).toBe('服务器连接标识无效');
  });
});

test('a listing has directories first, whatever the case, and knows where links lead', async () => {
  // `names` is a constant defined further down. That works because test bodies run only after the
  // whole module has been evaluated.
  const path = folder('listing', { b: '', A: 'four', B: null, a: null, ...names('') });
  symlinkSync(path, join(path, 'to directory'));
  symlinkSync('nowhere', join(path, 'to nowhere'));
  const listing = await given('readdir', session, path);
  // The order of the difficult names isn't checked, only that they are present: 6 plain entries
  // and 7 difficult ones make 13.
  const plain = listing.filter(({ filename }) => !HARD_NAMES.includes(filename));
  // A link to a directory is sorted among the directories, and one that leads nowhere counts as a
  // file. `link` is the target as it was written, absolute or relative.
  expect(plain.map(({ filename, type, link }) => [filename, type, link])).toEqual([
    ['a', 'directory', undefined],
    ['B', 'directory', undefined],
    ['to directory', 'directory', path],
    ['A', 'file', undefined],
    ['b', 'file', undefined],
    ['to nowhere', 'file', 'nowhere'],
  ]);
  expect(listing).toHaveLength(plain.length + HARD_NAMES.length);
  // Index 3 is 'A', the first file after three directories, and 'four' has 4 bytes. The mode 644
  // is what Node's default of 666 becomes under a umask of 022.
  expect(plain[3]).toMatchObject({
    mode: '644',
    modeStr: '-rw-r--r--',
    user: server.user,
    attrs: { size: 4 },
  });
});

const names = (content: string | null) => Object.fromEntries(HARD_NAMES.map((name) => [name, content]));

test('difficult names are made, moved, copied and removed as they are', async () => {
  const [path, target, copies] = [folder('names'), folder('moved'), folder('copied')];
  for (const name of HARD_NAMES) {
    // With `true` a directory is made and with `false` a file, so each difficult name is used as a
    // directory and then as part of a longer path.
    expect(await told('create', session, join(path, name), true)).toBeNull();
    expect(await told('create', session, join(path, name, 'file'), false)).toBeNull();
  }
  const sources = HARD_NAMES.map((name) => join(path, name));
  // Copying comes first, since moving takes the sources away.
  expect(await told('copy', session, sources, copies)).toMatchObject({ results: { length: sources.length } });
  expect(await told('move', session, sources, target)).toMatchObject({ results: { length: sources.length } });
  expect(readdirSync(path)).toEqual([]);
  expect(readdirSync(copies).sort()).toEqual([...HARD_NAMES].sort());
  // The directories still hold their 'file', so this also shows that `delete` removes what is
  // inside.
  for (const name of HARD_NAMES) expect(await told('delete', session, join(target, name))).toBeNull();
  expect(readdirSync(target)).toEqual([]);
  // The home directory is where a command started by the login would normally leave its file, so
  // 'hit' is looked for there.
  expect(readdirSync(server.home)).not.toContain('hit');
});

test('names that are no UTF-8 are taken for what they are', async () => {
  const path = folder('old names');
  // The same word in two old encodings, a name that was spoilt long ago, and a folder.
  const bytes = ['caf\xe9', '\xd6\xd0', '\xef\xbf\xbd', 'd\xe9'].map((name) => Buffer.from(name, 'latin1'));
  // Paths are put together as bytes. Joining strings would write '\xe9' as two UTF-8 bytes and
  // make a different name.
  const at = (name: Buffer) => Buffer.concat([Buffer.from(`${path}/`), name]);
  const [word, other, spoilt, inner] = bytes as [Buffer, Buffer, Buffer, Buffer];
  for (const name of [word, other, spoilt]) writeFileSync(at(name), name);
  mkdirSync(at(inner));
  execFileSync('chown', ['-R', `--reference=${server.home}`, path]);
  const listing = await given('readdir', session, path);
  const names = listing.map(({ filename }) => filename);
  // Four distinct names must come out: if every unreadable byte simply became the same replacement
  // character, a name could no longer lead back to its file. The directory comes first, so
  // `names[0]` is the folder and the rest are files.
  expect([new Set(names).size, listing[0]?.type]).toEqual([4, 'directory']);
  for (const name of names.slice(1)) {
    // The names go back to the server just as the listing gave them, and must find the same files.
    expect(await told('attr', session, join(path, name))).toMatchObject({ name, type: 'file' });
    expect(await told('rename', session, join(path, name), join(path, `${name} old`))).toBeNull();
  }
  const old = names.slice(1).map((name) => join(path, `${name} old`));
  expect(await told('move', session, old, join(path, names[0] ?? ''))).toMatchObject({
    results: { length: 3 },
  });
  // Read as bytes again, to show that the original ones survived renaming and moving, with only '
  // old' added.
  const moved = readdirSync(at(inner), { encoding: 'buffer' }).map((name) => name.toString('latin1'));
  expect(moved.sort()).toEqual([word, spoilt, other].map((name) => `${name.toString('latin1')} old`).sort());
  expect(await told('delete', session, join(path, names[0] ?? ''))).toBeNull();
  expect(readdirSync(path)).toEqual([]);
});

test('nothing that exists is replaced, and links are taken for themselves', async () => {
  const path = folder('taken', { one: '1', two: '2', 'sub/one': 'old', kept: null, 'kept/file': '' });
  const at = (name: string) => join(path, name);
  symlinkSync('nowhere', at('dangling'));
  symlinkSync('kept', at('link'));
  expect(await told('create', session, at('one'), false)).toBe('文件或目录已存在');
  // The link leads nowhere, so a check that follows links would find the name free. It is taken
  // all the same.
  expect(await told('rename', session, at('one'), at('dangling'))).toBe('新文件或目录已存在');
  expect(await told('rename', session, at('one'), at('nowhere/one'))).toBe('目标目录不存在');
  // 200 letters, but 400 bytes in UTF-8, while common Linux file systems allow 255 bytes for a
  // name.
  expect(await told('rename', session, at('one'), at('é'.repeat(200)))).toMatch('服务器不接受此名称');
  expect(await told('rename', session, at('dangling'), at('still dangling'))).toBeNull();
  expect(await told('delete', session, at('still dangling'))).toBeNull();
  expect(await told('delete', session, at('link'))).toBeNull();
  // More steps up than the path is deep end at the root, so the path has to be resolved before it
  // is compared with '/'.
  expect(await told('delete', session, path + '/..'.repeat(20))).toBe('不支持操作远程根目录');
  // 'sub/one' exists, so 'one' stays, while 'two' is moved: 1 of 2 failed. One failure doesn't
  // hold back the others.
  expect(await told('move', session, [at('one'), at('two')], at('sub'))).toBe(
    `1/2 个路径操作失败：${at('one')}：新文件或目录已存在`,
  );
  // Each would take the place of the one before.
  expect(await told('move', session, [at('one'), at('sub/two')], at('new'))).toBe('目标目录不存在');
  // 'two' is now in 'sub', and both links are gone. 'kept/file' shows that deleting a link leaves
  // alone the directory it led to.
  expect(readdirSync(path).sort()).toEqual(['kept', 'one', 'sub']);
  expect([readFileSync(at('sub/one'), 'utf8'), existsSync(at('kept/file'))]).toEqual(['old', true]);
});

test('texts come and go byte for byte, in the same file', async () => {
  // Each pair is 4 bytes in UTF-8, 1,200,000 in all. That is well below the 4 MiB that 'large'
  // exceeds by a single byte.
  const long = '行\n'.repeat(300_000);
  const path = folder('texts', {
    text: '\ufeffold and long',
    long,
    bytes: Buffer.from([0x61, 0xff]),
    large: Buffer.alloc(4 * 1024 * 1024 + 1),
    'picture.PNG': Buffer.from([1, 2, 3]),
  });
  const at = (name: string) => join(path, name);
  // A hard link to the same file. Its content follows only if a write goes into the existing file;
  // putting a new file in its place would leave 'same' with the old text.
  linkSync(at('text'), at('same'));
  chmodSync(at('text'), 0o4750);
  expect(await call('readFile', session, at('text'))).toEqual({ ok: true, data: '\ufeffold and long' });
  // Short, long and empty in turn: the text has to shrink as well as grow, with no rest of the
  // longer one behind it.
  for (const text of ['new', long, '']) {
    expect(await told('writeFile', session, at('text'), text)).toBeNull();
    expect(readFileSync(at('same'), 'utf8')).toBe(text);
  }
  expect(await told('readFile', session, at('long'))).toBe(long);
  // 0xff doesn't decode, and U+FFFD no longer tells which byte stood there. Saving such a text
  // would change the file, so it comes as read-only.
  expect(await call('readFile', session, at('bytes'))).toEqual({
    ok: true,
    data: 'a\ufffd',
    encoding: 'gb18030',
    readOnly: true,
  });
  expect(await told('readFile', session, at('large'))).toBe('文件过大，请使用下载功能');
  // Files in /proc report a size of 0 although they have content, so the size alone can't decide
  // how much is read.
  expect(await told('readFile', session, '/proc/self/status')).toMatch(/^Name:/);
  // The three bytes are no picture, so the type comes from the ending, whatever its case. 'AQID'
  // is base64 for 1, 2, 3.
  expect(await told('previewImage', session, at('picture.PNG'))).toBe('data:image/png;base64,AQID');
  expect(await told('writeFile', session, at('none'), '')).toBe('写入的文件不存在');
  expect(existsSync(at('none'))).toBe(false);
});

test.runIf(canMount())('a text that finds no room leaves the old one as it was', async () => {
  const file = join(disk?.path ?? '', 'file');
  writeFileSync(file, 'old');
  // The file belongs to the user who runs the tests, so the login needs the write bit for others.
  chmodSync(file, 0o666);
  // 300,000 bytes, which must be more than the small disk has left. The old text is still whole
  // afterwards, so it may not be cut off before there is room for the new one.
  expect(await told('writeFile', session, file, 'new'.repeat(100_000))).toBe('服务器磁盘空间不足');
  expect(readFileSync(file, 'utf8')).toBe('old');
});

// Only root may give files to other users.
test.runIf(process.getuid?.() === 0)('rights and owners are shown whole and changed as asked', async () => {
  const path = folder('rights', { file: '', 'tree/below': '' });
  const file = join(path, 'file');
  const own = statSync(path);
  chownSync(file, 54_321, 54_322);
  // After `chownSync`, because a change of owner can clear the special bits.
  chmodSync(file, 0o2640);
  // Ids without an account are shown as numbers, and the mode keeps its fourth digit when special
  // bits are set.
  const owner = { user: '54321', group: '54322', mode: '2640', type: 'file', name: 'file' };
  expect(await told('attr', session, file)).toMatchObject(owner);
  expect(await told('attr', session, '/')).toMatchObject({ user: 'root', group: 'root' });
  expect(await given('getUsers', session)).toContainEqual(
    expect.objectContaining({ user: 'tester', uid: own.uid, home: server.home }),
  );
  // The last argument makes the change go down the tree, as the modes of 'tree/below' show. The
  // owner defaults to the present one, so most calls change only the mode.
  const change = (target: string, mode: string, uid = own.uid) =>
    told('updateFilePermissions', session, target, mode, uid, own.gid, true);
  // One file in the tree belongs to somebody else, and the login may not chown it. Once it is
  // given back, the same call succeeds.
  expect(await change(path, '0750')).toMatch(/^没有权限（chown: /);
  chownSync(file, own.uid, own.gid);
  expect(await change(path, '0750')).toBeNull();
  const modeOf = (...below: string[]) => lstatSync(join(path, ...below)).mode & 0o7777;
  // The file was 644, so it gets 640 and not 750: execution is meant for directories and isn't put
  // on a plain file.
  expect(modeOf('tree/below')).toBe(0o640);
  // Special bits are the directory's own, and go when the mode says so.
  expect(await change(path, '2770')).toBeNull();
  expect([modeOf(), modeOf('tree'), modeOf('tree/below')]).toEqual([0o2770, 0o770, 0o660]);
  expect(await change(path, '0750')).toBeNull();
  expect(modeOf()).toBe(0o750);
  // A link to the root is refused like the root itself, so the path is followed before it is
  // judged.
  symlinkSync('/', join(path, 'root'));
  for (const root of ['/', join(path, 'root')])
    expect(await change(root, '755')).toBe('不支持修改远程根目录权限');
  // 8 is no octal digit.
  expect(await change(path, '888')).toBe('权限无效：888');
  expect(await change(path, '755', -1)).toBe('无效的用户或用户组');
});

test('what a login may not do is said as such', async () => {
  const inside = join(folder('closed', { 'in/file': 'x' }), 'in');
  const file = join(inside, 'file');
  // Without rights even the owner can neither list the directory nor reach the file in it.
  chmodSync(inside, 0);
  const answers = await Promise.all([
    told('readdir', session, inside),
    told('readFile', session, file),
    told('create', session, file, false),
    told('delete', session, file),
    told('delete', session, inside),
  ]);
  // Opened again before the last check, since `existsSync` also says false for a file that can't
  // be reached.
  chmodSync(inside, 0o700);
  expect(answers.slice(0, 4)).toEqual(Array(4).fill(expect.stringMatching(/^没有权限/)));
  // Here the refusal comes from `rm` itself, whose message is passed on in brackets.
  expect(answers[4]).toMatch(/^没有权限（rm: /);
  expect(existsSync(file)).toBe(true);
});

describe('the clipboard', () => {
  // Pastes what the clipboard holds at this moment, as the page would: it reads the paths and the
  // nonce and sends both back. `allowOverwrite` is the same for every item, and the whole answer
  // is returned so that tests can look at its code.
  const paste = async (termId: string, directory: string, allowOverwrite = false) => {
    const copy = await given('readClipboard');
    const items = (copy?.paths ?? []).map((sourcePath) => ({ sourcePath, allowOverwrite }));
    return call('pasteClipboard', termId, directory, copy?.nonce ?? '', items);
  };

  test('files are copied and moved between two sessions of a server, replacing only what they may', async () => {
    const from = folder('from', { ...names('new'), 'tree/deep/file': 'new' });
    // The clipboard takes no such name.
    rmSync(join(from, 'line\nbreak'));
    const to = folder('to', { 'tree/old': '' });
    // The same connection key as the shared session, so both count as one server.
    const other = await open('terminal:1');
    const paths = readdirSync(from).map((name) => join(from, name));
    const copy = await given('writeClipboard', session, 'copy', paths);
    // The '/.' at the end must not show up in the target paths that come back.
    const check = await given('checkClipboardPasteConflict', other, `${to}/.`, copy.nonce);
    expect(check.conflicts.filter(({ conflict }) => conflict)).toEqual([
      { sourcePath: join(from, 'tree'), targetPath: join(to, 'tree'), conflict: true },
    ]);
    // One conflict without permission stops the whole paste: not even the files without a conflict
    // are copied.
    expect(await paste(other, to)).toMatchObject({ code: 'SFTP_CLIPBOARD_TARGET_CHANGED' });
    expect(readdirSync(to)).toEqual(['tree']);
    expect(await paste(other, to, true)).toMatchObject({ ok: true });
    expect(readdirSync(to).sort()).toEqual(readdirSync(from).sort());
    // Folders merge.
    expect(existsSync(join(to, 'tree/old'))).toBe(true);

    const target = folder('cut');
    const cut = await given('writeClipboard', session, 'cut', paths);
    // Both pastes start within one call into the page, so the second is sent before the first is
    // answered. `paste` would read the clipboard in between, and the first could be over by then.
    const twice = await program.page.evaluate(
      ([termId, directory, nonce, sources]) => {
        const items = sources.map((sourcePath) => ({ sourcePath, allowOverwrite: false }));
        const pasteOnce = () => window.sftp.pasteClipboard(termId, directory, nonce, items);
        return Promise.all([pasteOnce(), pasteOnce()]);
      },
      [other, target, cut.nonce, paths] as [string, string, string, string[]],
    );
    expect(twice).toMatchObject([{ ok: true }, { code: 'SFTP_CLIPBOARD_BUSY' }]);
    expect([readdirSync(from), readdirSync(target).length]).toEqual([[], paths.length]);
    // A cut that has moved everything empties the clipboard.
    expect(await given('readClipboard')).toBeNull();
  });

  test.each(['copy', 'cut'] as const)(
    '%s: a file that somebody has changed since the question stays, and the others arrive',
    async (operation) => {
      const [from, to] = [
        folder(`${operation} over`, { page: 'new', text: 'new' }),
        folder(`${operation} under`, { page: 'old', text: 'old' }),
      ];
      const paths = ['page', 'text'].map((name) => join(from, name));
      const { nonce } = await given('writeClipboard', session, operation, paths);
      // The question is asked while 'page' still says 'old'. The permission to overwrite holds for
      // that state, not for what is written on the next line.
      await given('checkClipboardPasteConflict', session, to, nonce);
      writeFileSync(join(to, 'page'), 'theirs');
      const answer = await paste(session, to, true);
      expect(answer).toMatchObject({ error: expect.stringMatching(/^1\/2 .*\/page$/) });
      expect(['page', 'text'].map((name) => readFileSync(join(to, name), 'utf8'))).toEqual(['theirs', 'new']);
      // After a cut the source that wasn't moved is still there, so nothing is lost on either
      // side.
      expect(readdirSync(from)).toEqual(operation === 'cut' ? ['page'] : ['page', 'text']);
    },
  );

  test('whoever pastes once more while the first copies are on their way hears that', async () => {
    const [from, to] = [folder('pasted twice', { page: '' }), folder('twice')];
    // A `cp` that waits before it copies. The '.bashrc' puts it at the front of the PATH and also
    // holds it: once that file is removed, the copy goes on and later commands find the usual `cp`
    // again.
    const slowCopy = '#!/bin/sh\nwhile [ -e ~/.bashrc ]; do sleep 0.1; done; /bin/cp "$@"';
    writeFileSync(join(folder('slow tools'), 'cp'), slowCopy, { mode: 0o755 });
    writeFileSync(join(server.home, '.bashrc'), `PATH="${server.home}/slow tools:$PATH"`);
    const { nonce } = await given('writeClipboard', session, 'copy', [join(from, 'page')]);
    const pasted = paste(session, to);
    // The question makes sense only when the copy has really begun, so wait until its process is
    // there.
    await until(() => expect(commandsWith(`${server.home}/slow tools/cp`)).toHaveLength(1));
    expect(await told('checkClipboardPasteConflict', session, to, nonce)).toBe('这些文件正在粘贴到此目录');
    rmSync(join(server.home, '.bashrc'));
    expect(await pasted).toMatchObject({ ok: true });
    // The same nonce is good again after the paste, and now finds the copied file in the way.
    const { conflicts } = await given('checkClipboardPasteConflict', session, to, nonce);
    expect(conflicts).toMatchObject([{ conflict: true }]);
  });

  test('what has gone since it was copied is named, and keeps none of the others', async () => {
    const [from, to] = [folder('some', { gone: '', stays: '' }), folder('some copies')];
    await given('writeClipboard', session, 'copy', [join(from, 'gone'), join(from, 'stays')]);
    // Removed after it was put on the clipboard, so only the paste can notice.
    rmSync(join(from, 'gone'));
    expect(await paste(session, to)).toMatchObject({ error: expect.stringContaining(join(from, 'gone')) });
    expect(readdirSync(to)).toEqual(['stays']);
  });

  test('links are pasted as links, and a copy beside its source gets another name', async () => {
    const path = folder('beside', { 'a.txt': 'text', '.env': '', 'site.old/file': '', other: null });
    const at = (...names: string[]) => join(path, ...names);
    symlinkSync('site.old', at('link'));
    // 'other' is left out because it is one of the targets below.
    const paths = readdirSync(path)
      .filter((name) => name !== 'other')
      .map((name) => at(name));
    await given('writeClipboard', session, 'copy', paths);
    // The second one doesn't wait for the first.
    const pasted = await Promise.all([path, path, at('other')].map((target) => paste(session, target)));
    expect(pasted).toMatchObject([{ ok: true }, { ok: true }, { ok: true }]);
    const names = ['.env', 'a.txt', 'link', 'site.old'];
    // The number goes before the ending: 'a.txt' becomes 'a (1).txt'. A leading dot starts no
    // ending, so '.env' becomes '.env (1)', and a directory such as 'site.old' has none either.
    const copies = ['.env (1)', '.env (2)', 'a (1).txt', 'a (2).txt'];
    const folders = ['link (1)', 'link (2)', 'other', 'site.old (1)', 'site.old (2)'];
    expect(readdirSync(path).sort()).toEqual([...names, ...copies, ...folders].sort());
    expect(readdirSync(at('other')).sort()).toEqual(names);
    // The target's text is kept as it is, so the link in 'other' says 'site.old' too.
    for (const link of ['link (2)', 'other/link']) expect(readlinkSync(at(link))).toBe('site.old');
    expect(readdirSync(at('site.old (2)'))).toEqual(['file']);

    await given('writeClipboard', session, 'cut', [at('link')]);
    // A cut into the same directory would do nothing, so it is refused, where a copy gets a new
    // name.
    expect(await paste(session, path)).toMatchObject({ error: '源文件已位于当前目录' });
    expect(await paste(session, at('other'), true)).toMatchObject({ ok: true });
    expect([readlinkSync(at('other/link')), existsSync(at('link'))]).toEqual(['site.old', false]);
  });

  test.runIf(canMount())('what moves to another disk keeps its rights and its times', async () => {
    const tree = join(folder('moving', { 'tree/file': 'text' }), 'tree');
    // An unusual mode on purpose: a file newly made with 606 under a umask of 022 would end up as
    // 604. Between disks a move is a copy and a deletion, so rights and times have to be carried
    // over.
    chmodSync(join(tree, 'file'), 0o606);
    utimesSync(join(tree, 'file'), 1000, 1000);
    const target = disk?.path ?? '';
    chmodSync(target, 0o777);
    await given('writeClipboard', session, 'cut', [tree]);
    expect(await paste(session, target)).toMatchObject({ ok: true });
    const { mode, mtimeMs } = statSync(join(target, 'tree/file'));
    // `utimesSync` takes seconds and `mtimeMs` is in milliseconds, so 1000 becomes 1,000,000.
    expect([existsSync(tree), mode & 0o777, mtimeMs]).toEqual([false, 0o606, 1_000_000]);
  });

  test.runIf(canMount())(
    'an old target stands until what moves has come from the other disk, and when its session is closed',
    async () => {
      const tree = join(folder('leaving', { 'tree/new': '' }), 'tree');
      const other = folder('other disk');
      const target = join(disk?.path ?? '', 'target');
      mkdirSync(join(target, 'tree'), { recursive: true });
      writeFileSync(join(target, 'tree/old'), '');
      for (const path of [target, join(target, 'tree')]) chmodSync(path, 0o777);
      // The copy to another disk doesn't end before this file is gone.
      const slowCopy = '#!/bin/sh\n/bin/cp "$@"; while [ -e ~/.bashrc ]; do sleep 0.1; done';
      writeFileSync(join(folder('tools'), 'cp'), slowCopy, { mode: 0o755 });
      writeFileSync(join(server.home, '.bashrc'), `PATH=${server.home}/tools:$PATH`);
      // A session of its own, because it is closed in the middle of the paste.
      const id = await open('terminal:1');
      await given('writeClipboard', id, 'cut', [tree, other]);
      const pasted = paste(id, target, true);
      // New files arrive first under a name with 'incoming' beside the old target, which stays
      // untouched meanwhile.
      await until(() => expect(readdirSync(target).join()).toContain('incoming'));
      expect(readdirSync(join(target, 'tree'))).toEqual(['old']);
      const copies = () => commandsWith(`${server.home}/tools/cp`);
      // One `cp` for two sources: the second source isn't begun before the first is done.
      expect(copies()).toHaveLength(1);
      await told('disconnect', id);
      // Closing the session also ends the command on the server, so by the time `disconnect`
      // answers nothing goes on copying.
      expect(copies()).toEqual([]);
      rmSync(join(server.home, '.bashrc'));
      expect(await pasted).toMatchObject({ error: expect.stringMatching(/^2\/2 /) });
      // Neither a half-finished copy nor a changed target is left, and both sources are still in
      // place.
      expect([readdirSync(target), readdirSync(join(target, 'tree'))]).toEqual([['tree'], ['old']]);
      expect([tree, other].every(existsSync)).toBe(true);
    },
  );

  test.runIf(canMount())(
    'what can’t be deleted is named before it moves to another disk; what has arrived there is not moved again',
    async () => {
      const site = join(folder('half', { 'site/a': '', 'site/b': '', 'site/logs/access': '' }), 'site');
      const target = join(disk?.path ?? '', 'half');
      mkdirSync(target);
      chmodSync(target, 0o777);
      // The login can't delete what lies in a directory of root's. That has to be found out before
      // copying, or the files would end up on both disks.
      chownSync(join(site, 'logs'), 0, 0);
      await given('writeClipboard', session, 'cut', [site]);
      const refusal = expect.stringContaining(`没有权限删除以下来源，因此未移动：${join(site, 'logs')}`);
      expect(await paste(session, target)).toMatchObject({ ok: false, error: refusal });
      expect([readdirSync(target), readdirSync(site)]).toEqual([[], ['a', 'b', 'logs']]);

      chownSync(join(site, 'logs'), statSync(site).uid, statSync(site).gid);
      // An `rm` that fails halfway. The empty loop leaves the last argument in `path`; then only
      // 'a' is removed, and 'b' is reported as refused.
      const refusing = `#!/bin/sh
for path; do :; done
/bin/rm "$path/a" && echo "rm: cannot remove '$path/b': Operation not permitted" >&2
exit 1`;
      writeFileSync(join(folder('half tools'), 'rm'), refusing, { mode: 0o755 });
      writeFileSync(join(server.home, '.bashrc'), `PATH="${server.home}/half tools:$PATH"`);
      const error = expect.stringContaining(`'${join(site, 'b')}'`);
      expect(await paste(session, target)).toMatchObject({ ok: false, error });
      rmSync(join(server.home, '.bashrc'));
      // Everything has arrived, and only the deletion is incomplete. The clipboard is emptied
      // nevertheless, because another paste would move the rest over files that are already there.
      expect([readdirSync(join(target, 'site')), readdirSync(site)]).toEqual([
        ['a', 'b', 'logs'],
        ['b', 'logs'],
      ]);
      expect(await given('readClipboard')).toBeNull();
    },
  );

  test('what can’t be moved stays on the clipboard', async () => {
    const from = folder('part', { 'open/a': '', 'closed/b': '' });
    // The directory can be read but not changed, so 'b' can be seen but not taken out.
    chmodSync(join(from, 'closed'), 0o500);
    const paths = [join(from, 'open/a'), join(from, 'closed/b')];
    await given('writeClipboard', session, 'cut', paths);
    const result = await paste(session, folder('part target'));
    // Given back before the checks, so that a failed one doesn't leave the directory closed.
    chmodSync(join(from, 'closed'), 0o700);
    expect(result).toMatchObject({
      code: 'SFTP_CLIPBOARD_PARTIAL_FAILURE',
      error: expect.stringMatching(/^1\/2 /),
    });
    // Only the path that failed remains, so a further paste doesn't look for 'a', which has moved.
    expect(await given('readClipboard')).toMatchObject({ paths: [paths[1]] });
  });

  test('a paste that would destroy its source, or make no sense, is refused', async () => {
    const path = folder('nested', { 'x/x/file': 'precious', 'y/x/f': '', link: '' });
    const at = (name: string) => join(path, name);
    symlinkSync('x', at('to x'));
    symlinkSync('.', at('to here'));
    execFileSync('mkfifo', [at('pipe')]);
    // Sources and target are relative to `path`, and an empty target is `path` itself. In the
    // first case 'x/x' would replace the 'x' it lies in and so be deleted with it. The second is
    // the same through a link to '.', where comparing the paths as text would miss it.
    const refusals: [paths: string[], target: string, error: string][] = [
      [['x/x'], '', `不能覆盖包含来源文件的目录：${at('x')}`],
      [['x/x'], 'to here', `不能覆盖包含来源文件的目录：${at('x')}`],
      [['x'], 'x/x', '不能将目录粘贴到自身或其子目录'],
      [['x/x', 'y/x'], 'x/x', '不能将目录粘贴到自身或其子目录'],
      [['pipe'], 'y', `${at('pipe')}：不支持特殊文件`],
      [['x'], 'link', '粘贴位置必须为目录'],
    ];
    for (const [paths, target, error] of refusals) {
      await given('writeClipboard', session, 'copy', paths.map(at));
      // Overwriting is allowed throughout, so none of these refusals is due to a missing
      // permission.
      expect(await paste(session, join(path, target), true)).toMatchObject({ error });
    }
    // These two are refused as soon as they are copied, before there is a target.
    expect(await told('writeClipboard', session, 'copy', [at('x/x'), at('x')])).toBe(
      '不能同时复制目录及其子项',
    );
    expect(await told('writeClipboard', session, 'copy', [at('gone')])).toBe(
      `${at('gone')}：文件或目录不存在`,
    );
    // By another path it is the folder that the files are in.
    await given('writeClipboard', session, 'cut', [at('x')]);
    expect(await paste(session, at('to here'), true)).toMatchObject({ error: '源文件已位于当前目录' });
    await given('writeClipboard', session, 'copy', [at('x')]);
    expect(await paste(session, at('to here'), true)).toMatchObject({ ok: true });
    for (const name of ['x', 'x (1)']) expect(readFileSync(at(`${name}/x/file`), 'utf8')).toBe('precious');
  });

  test('it holds what this program has copied last, for its server alone', async () => {
    // More than fits into one message between programs.
    const files = Array.from({ length: 1000 }, (_, at) => `${at}`.padStart(250, '0'));
    const path = folder('shared', Object.fromEntries(files.map((name) => [name, ''])));
    // It is the same machine, but another connection key makes it another server for the
    // clipboard.
    const stranger = await open('terminal:2');
    const paths = files.map((name) => join(path, name));
    const copy = await given('writeClipboard', session, 'copy', paths);
    expect(await paste(stranger, path)).toMatchObject({ code: 'SFTP_CROSS_SERVER_UNSUPPORTED' });
    const format = 'application/x-kv-sftp-files';
    const clipboard = (...args: string[]) => program.display.run('xclip', '-selection', 'clipboard', ...args);
    expect(await clipboard('-o', '-t', 'TARGETS')).toBe(`TARGETS\n${format}`);
    const content = await clipboard('-o', '-t', format);
    expect(JSON.parse(content)).toEqual(copy);

    // Puts content on the clipboard as another program would. `xclip` stays in the background to
    // serve the selection, so its output is sent away, or the command might not return while it is
    // held open.
    const put = async (text: string, ...args: string[]) => {
      const file = join(path, 'content');
      writeFileSync(file, text);
      const command = `xclip -selection clipboard ${args.join(' ')} "${file}" >/dev/null 2>&1`;
      await program.display.run('sh', '-c', command);
      // It goes on in the background, and may have taken the clipboard only there.
      await expect.poll(() => clipboard('-o', ...args)).toBe(text);
    };
    await put(content, '-t', format);
    expect(await given('readClipboard')).toEqual(copy);
    // `replace` with a string changes only the first occurrence, so a single altered path among
    // 1000 is enough for the content to be turned down.
    await put(content.replace(path, server.home), '-t', format);
    expect(await given('readClipboard')).toBeNull();
    await put('some text');
    expect(await given('readClipboard')).toBeNull();
    // The nonce was good before, but the clipboard now holds something else.
    expect(await call('checkClipboardPasteConflict', session, path, copy.nonce)).toMatchObject({
      code: 'SFTP_CLIPBOARD_UNAVAILABLE',
    });
  });
});

test('the last directory of a host is remembered on this device', async () => {
  const at = async () => (await given('getLastDirectory', '7')).path;
  expect(await at()).toBeNull();
  // The answer says whether anything was changed, so the same directory again gives false.
  expect(await told('rememberLastDirectory', '7', '/srv')).toEqual({ changed: true });
  expect(await told('rememberLastDirectory', '7', '/srv')).toEqual({ changed: false });
  expect(await at()).toBe('/srv');
  expect(await told('forgetLastDirectory', '7')).toEqual({ changed: true });
  expect(await at()).toBeNull();
  expect(await told('getLastDirectory', ' ')).toBe('缺少服务器 ID');
  expect(await told('getLastDirectory', 'x'.repeat(257))).toBe('服务器 ID 过长');
  expect(await told('rememberLastDirectory', '7', '/'.repeat(8193))).toBe('目录长度超出限制');
});

test('a page that goes away takes its sessions along, but not before their work is done', async () => {
  const path = folder('reload', {
    ...Object.fromEntries(sources.map((name) => [`from/${name}`, ''])),
    to: null,
  });
  const id = await open('terminal:1');
  const paths = sources.map((name) => join(path, 'from', name));
  await program.page.evaluate(
    ([termId, from, to]) => {
      // Not awaited: the page goes away while the move of 30 files is still under way.
      void window.sftp.move(termId, from, to);
      location.reload();
    },
    [id, paths, join(path, 'to')] as [string, string[], string],
  );
  // `sftpEvents` was set by `listen` on the old document, so its absence together with `sftp`
  // means that the new page is ready. Nothing calls `listen` again, and the shared session
  // belonged to the old page, so a test placed after this one would need both anew.
  await program.page.waitForFunction(() => !('sftpEvents' in window) && 'sftp' in window);
  // The files must all arrive first; only then is the session expected to be gone.
  await until(() => expect(readdirSync(join(path, 'to'))).toHaveLength(paths.length));
  await until(async () => expect(await told('readdir', id, '/')).toBe('服务器已断开，请重新连接'));
});

const sources = Array.from({ length: 30 }, (_, at) => `${at}`);
