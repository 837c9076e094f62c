/*
 * Runs real uploads and downloads against an SSH server on this same machine, and judges them by
 * what then lies on both sides. An attempt goes through order(), which inspects the target first,
 * takes the outcome as agreed and builds an execution that has yet to start; transfer() also
 * starts it and gives its end. The server and its session are shared by the tests, while both
 * folders are new for each. As both sides are plain folders here, a test can prepare, change and
 * compare the server's files directly, but often has to hand them to the server's login with
 * chown. Slow lines, cuts, full disks and replaced tools bring about the failures.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import {
  appendFileSync,
  chmodSync,
  chownSync,
  closeSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { canHaveMemoryStick, canMount, memoryStick, smallDisk } from '../../../test/peers/bad_disks';
import { openFileSession } from '../../../test/peers/file_session';
import { shareServer } from '../../../test/peers/shared_server';
import { startSlowLine } from '../../../test/peers/slow_line';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { systemPath, textOfPath } from '../../common/byte_names';
import type { RemoteFiles } from '../server/remote_files';
import { listDirectory } from '../sftp/listing';
import type { SftpSession } from '../sftp/session';
import { findChanged } from './batches';
import type { TransferExecution, TransferOrder, TransferReport } from './execution';
import { inspectSftpTransferTarget } from './preflight';
import { filesInTime } from './sftp/bounded_wait';
import { sftpConnection } from './sftp/sftp_connection';
import type { LeftOutRecord, TransferDirection, TransferTask } from './types';

/**
 * The server and its session are set once and used by many tests, so a test that changes the
 * server's tools or spies on the client has to undo that itself. The two folders below are
 * replaced before each test.
 */
let server: SshServer;
let session: SftpSession;
let local: string;
let remote: string;
shareServer(startSshServer, async (started) => {
  server = started;
  session = await openFileSession(server);
});
afterAll(() => session?.disconnect());
// The folder on the server is made through the session, so that it belongs to the login and not to
// whoever runs the tests. It borrows the random local name, which keeps it apart from what earlier
// tests left in the same home. The function that is returned is run by vitest after the test.
beforeEach(async () => {
  local = mkdtempSync(join(tmpdir(), 'kv-transfer-'));
  remote = join(server.home, basename(local));
  await session.files?.makeDirectory(remote);
  return () => rmSync(local, { recursive: true });
});

/**
 * Apart from the session and the files left out, whatever is given here replaces the same field of
 * the order. Passing leftOut makes the attempt a retry that takes nothing but those files.
 */
type TransferChanges = Partial<TransferOrder> & {
  session?: SftpSession;
  leftOut?: LeftOutRecord | undefined;
};

/** A transfer as the queue starts it, with the target's state confirmed by the person. */
async function order(
  direction: TransferDirection,
  sourcePath: string,
  targetPath: string,
  { session: through = session, leftOut, ...changes }: TransferChanges = {},
) {
  const reports: TransferReport[] = [];
  const connection = sftpConnection(through);
  const item = { sourcePath, targetPath, leftOut };
  // This look is the moment of agreement. What a test puts at the target before calling order()
  // counts as agreed to be replaced, and what it changes there afterwards counts as somebody
  // else's change, which the default checkTarget finds by comparing with this result.
  const agreed = await inspectSftpTransferTarget(direction, item, connection);
  const given: TransferOrder = {
    task: {
      ...{ direction, sourcePath, targetPath, filename: basename(sourcePath) },
      taskId: `${direction} ${targetPath}`,
      leftOut,
    } as TransferTask,
    connection,
    allowOverwrite: agreed.conflict,
    standing: agreed.standing,
    mayRiskOld: false,
    agreedAt: Date.now(),
    // The changes are spread last, so a test that brings its own report takes the place of this
    // one, and the list of reports then stays empty.
    report: (change) => void reports.push(change),
    rest() {},
    checkTarget: (signal) => findChanged(direction, { ...item, ...agreed }, connection, signal),
    settled() {},
    ...changes,
  };
  // The execution is handed back before it starts, so a test can cancel it first, or act while
  // start() is still pending.
  const run = direction === 'upload' ? connection.send(given) : connection.fetch(given);
  return { run, reports };
}

/**
 * A transfer that fails still resolves, with its error code in the result. The promise rejects
 * where the target is refused outright, as with a folder that would go into a link, so such tests
 * expect a rejection and no end state.
 */
async function transfer(...request: Parameters<typeof order>) {
  const { run } = await order(...request);
  await run.start();
  return endOf(run);
}

/**
 * Reads the end from the execution's own task, not from the reports, so it also holds where a test
 * has replaced report.
 */
const endOf = ({ task: { state, errorCode } }: TransferExecution) => ({ state, errorCode });

/**
 * Other ends are written as this one with fields replaced, or are matched in part where a transfer
 * also names files that it left out.
 */
const DONE = { state: 'completed', errorCode: null };

/** The names, kinds, rights, link texts and contents of all that is in a folder. */
const contentOf = (folder: string) =>
  execFileSync('sh', [
    '-c',
    'cd "$0" && find . -printf "%P %y %m %l\\n" | sort && find . -type f -print0 | sort -z | xargs -0 sha256sum',
    folder,
  ]).toString();

/**
 * Builds a folder whose names would do harm if a command took them for options or let a shell read
 * them: "-rf" looks like an option, and "$(touch x)" would create a file. An empty file, a line
 * break, a backslash and quotes are there as well. The rights are set explicitly, as contentOf
 * compares them.
 */
function makeDifficultFolder(name: string): string {
  const folder = join(local, name);
  mkdirSync(join(folder, '-rf', "it's $(touch x) `a`"), { recursive: true });
  chmodSync(folder, 0o700);
  const write = (path: string, text: string) => writeFileSync(join(folder, path), text, { mode: 0o640 });
  write('@at', 'at');
  write('空 文件', '');
  write('two\nlines', 'text');
  write('back\\slash "quoted"', 'text');
  // Names as an older system writes them; the two differ in bytes that are no UTF-8.
  for (const byte of ['\udcd0', '\udcd1']) {
    mkdirSync(systemPath(join(folder, byte)));
    writeFileSync(
      systemPath(join(folder, byte, `${byte}${'-'.repeat(110)}`)),
      byte === '\udcd0' ? 'one' : 'other',
      { mode: 0o640 },
    );
    // The text of the link has the odd byte too, so both the name of a link and what it points to
    // must keep bytes that are no UTF-8.
    symlinkSync(systemPath(byte), systemPath(join(folder, `link to ${byte}`)));
  }
  write('-rf/first', 'shared');
  // A hard link: two names for one file. Its content alone would look right even if two separate
  // copies came back, which is why a test also looks at the link count of "second".
  linkSync(join(folder, '-rf/first'), join(folder, 'second'));
  symlinkSync('@at', join(folder, 'link'));
  // join() takes "-rf/.." out of the path, so this link lies in the top folder, and its text
  // "link" leads to the link beside it.
  symlinkSync('link', join(folder, '-rf/../link to a link'));
  symlinkSync("-rf/it's $(touch x) `a`", join(folder, 'folder link'));
  return folder;
}

test.each(["-it's 中文 $(reboot) ", '@folder'])(
  'a folder with difficult names comes back as it was: %s',
  async (name) => {
    const folder = makeDifficultFolder(name);
    const back = join(local, 'back');
    mkdirSync(back);
    expect(await transfer('upload', folder, join(remote, name))).toEqual(DONE);
    expect(contentOf(join(remote, name))).toBe(contentOf(folder));
    expect(await transfer('download', join(remote, name), join(back, name))).toEqual(DONE);
    // contentOf lists the top folder's own rights too. Giving the copy those of the source leaves
    // the comparison to speak about what is inside.
    chmodSync(join(back, name), statSync(folder).mode);
    expect(contentOf(join(back, name))).toBe(contentOf(folder));
    // The names "second" and "-rf/first" still share one file after both ways. Two separate copies
    // would each have a count of 1.
    expect(statSync(join(back, name, 'second')).nlink).toBe(2);
    expect([readdirSync(remote), readdirSync(back)]).toEqual([[name], [name]]);
  },
);

// With this setting the server starts its SFTP part whatever a client asks to run, so no archiver
// can help. Each file, folder and link has to go through single SFTP requests, with the same
// result as the quicker way.
test('a login that may run no commands sends and fetches folders, too, file by file', async () => {
  const closed = await startSshServer({ config: ['ForceCommand internal-sftp'] });
  const through = { session: await openFileSession(closed) };
  const folder = makeDifficultFolder('folder');
  const there = join(closed.home, 'folder');
  expect(await transfer('upload', folder, there, through)).toEqual(DONE);
  expect(contentOf(there)).toBe(contentOf(folder));
  writeFileSync(join(folder, '@at'), 'changed');
  mkdirSync(join(folder, 'new'));
  writeFileSync(join(folder, 'new/file'), '');
  // The new folder is read-only and yet has a file in it, so its final rights can be set only
  // after it has been filled.
  chmodSync(join(folder, 'new'), 0o555);
  chmodSync(join(there, '-rf'), 0o711);
  expect(await transfer('upload', folder, there, through)).toEqual(DONE);
  // A folder that the target had already keeps its own rights, here 0o711, while what is new takes
  // those of the source. The next line evens out that one difference before everything is
  // compared.
  expect(statSync(join(there, '-rf')).mode & 0o777).toBe(0o711);
  chmodSync(join(there, '-rf'), statSync(join(folder, '-rf')).mode);
  expect(contentOf(there)).toBe(contentOf(folder));
  // Both sides get the same rights, so the comparison after the download still holds. An ordinary
  // person couldn't empty a folder with 0o555 when the test's files are removed.
  for (const top of [folder, there]) chmodSync(join(top, 'new'), 0o755);
  mkdirSync(join(local, 'back'));
  expect(await transfer('download', there, join(local, 'back/folder'), through)).toEqual(DONE);
  chmodSync(join(local, 'back/folder'), 0o700);
  expect(contentOf(join(local, 'back/folder'))).toBe(contentOf(folder));
  // Names that begin with .kv belong to work in progress. The target lies directly in this home,
  // so one that was forgotten would show here.
  expect(readdirSync(closed.home).filter((name) => name.startsWith('.kv'))).toEqual([]);
  through.session.disconnect();
  await closed.stop();
});

// The sizes are an empty file, for which there is nothing to send, and 9,437,185 bytes, one more
// than 9 MiB, so that the last piece can't be a full one.
test.each([0, 9 * 1024 * 1024 + 1])(
  'a file of %i bytes goes up and comes back, and its end is final',
  async (size) => {
    const file = join(local, 'file');
    writeFileSync(file, randomBytes(size));
    const up = await order('upload', file, join(remote, 'file'));
    await up.run.start();
    expect(endOf(up.run)).toEqual(DONE);
    expect(up.run.task).toMatchObject({
      phase: 'finished',
      totalBytes: size,
      completedBytes: size,
      termId: null,
    });
    // Canceling after the end must change nothing: the number of reports is taken before and has
    // to be the same afterwards, or a completed transfer could turn into a canceled one.
    const reports = up.reports.length;
    await up.run.cancel();
    expect(up.reports).toHaveLength(reports);
    expect(await transfer('download', join(remote, 'file'), join(local, 'back'))).toEqual(DONE);
    expect(readFileSync(join(local, 'back')).equals(readFileSync(file))).toBe(true);
  },
);

// The name is the four bytes 63 61 66 e9, and a lone e9 at the end is no UTF-8. textOfPath gives
// it a form that fits into a string and systemPath leads back to the bytes. The names are compared
// as buffers at the end, because decoding them would turn different bytes into the same
// replacement character.
test.each(['file', 'folder'])('a %s whose name is no UTF-8 has the same on both sides', async (kind) => {
  const name = Buffer.from('caf\xe9', 'latin1');
  const [here, there] = [local, remote].map((folder) => join(folder, textOfPath(name))) as [string, string];
  if (kind === 'folder') mkdirSync(systemPath(here));
  writeFileSync(systemPath(kind === 'folder' ? join(here, basename(here)) : here), 'text');
  expect(await transfer('upload', here, there)).toEqual(DONE);
  // The folder is sent once more, over what is there now.
  expect(await transfer('upload', here, there)).toEqual(DONE);
  rmSync(systemPath(here), { recursive: true });
  expect(await transfer('download', there, here)).toEqual(DONE);
  for (const folder of [local, remote]) expect(readdirSync(folder, { encoding: 'buffer' })).toEqual([name]);
});

test.runIf(canHaveMemoryStick())(
  'what a memory stick can’t hold is left out of a folder, and the rest arrives',
  async () => {
    const stick = memoryStick();
    try {
      const folder = join(remote, 'site');
      mkdirSync(join(folder, 'inner'), { recursive: true });
      for (const name of ['12:30', 'Icon\r', 'Same', 'same', 'plain', 'inner/file'])
        writeFileSync(join(folder, name), name);
      symlinkSync('plain', join(folder, 'link'));
      // These files were made by whoever runs the tests. They get the owner of the server's home,
      // as if the login had made them itself.
      execFileSync('chown', ['-R', '--reference', server.home, folder]);
      const { run } = await order('download', folder, join(stick.path, 'site'));
      await run.start();
      expect(endOf(run)).toEqual(DONE);
      // "Same" and "same" are one name on the stick, so one of the two is left out. Either may be
      // the one that arrives, and so the names are put in lower case before they are compared. The
      // colon, the carriage return and the link account for the other three.
      expect(run.task.leftOut?.files.map(({ file }) => file.toLowerCase()).toSorted()).toEqual([
        '12:30',
        'icon\r',
        'link',
        'same',
      ]);
      expect(readFileSync(join(stick.path, 'site/inner/file'), 'utf8')).toBe('inner/file');
      expect(readdirSync(stick.path)).toEqual(['site']);
    } finally {
      stick.end();
    }
  },
);

// Each file holds the path of its own side as text, so its content later tells where it came from.
// The flag set by chattr stops even root from changing the file, which plain rights wouldn't do.
test('what is protected here keeps a folder’s other files from nothing', async ({ skip }) => {
  for (const top of [local, remote]) {
    mkdirSync(join(top, 'site'), { recursive: true });
    for (const name of ['fixed', 'page']) writeFileSync(join(top, 'site', name), top);
  }
  const fixed = join(local, 'site/fixed');
  try {
    execFileSync('chattr', ['+i', fixed], { stdio: 'ignore' });
  } catch {
    skip('this disk protects nothing from root');
  }
  const { run } = await order('download', join(remote, 'site'), join(local, 'site'));
  await run.start();
  // The flag goes away before anything is expected. If an expectation failed first, the protected
  // file would stay, and removing the local folder would fail as well.
  execFileSync('chattr', ['-i', fixed]);
  expect(endOf(run)).toEqual(DONE);
  expect(run.task.leftOut?.files).toEqual([{ file: 'fixed', errorCode: 'SFTP_TRANSFER_PERMISSION' }]);
  expect(['fixed', 'page'].map((name) => readFileSync(join(local, 'site', name), 'utf8'))).toEqual([
    local,
    remote,
  ]);
});

// Files under /proc give their size as 0 although reading them yields text. A transfer that
// trusted the size would end with an empty file here.
test('a file that says it is empty comes with what it holds', async () => {
  expect(await transfer('download', '/proc/version', join(local, 'version'))).toEqual(DONE);
  expect(readFileSync(join(local, 'version'), 'utf8')).toBe(readFileSync('/proc/version', 'utf8'));
});

/** Somebody else makes the target after the transfer's last look at it. */
test.each<[TransferDirection, 'file' | 'folder']>([
  ['upload', 'file'],
  ['upload', 'folder'],
  ['download', 'file'],
  ['download', 'folder'],
])('%s: what appears in the place of a new %s is left alone', async (direction, kind) => {
  // The direction only swaps the two sides. For a single file the name inside is empty, and join()
  // with an empty name gives the path of the source or target itself, so the same lines serve a
  // file and a folder.
  const [from, to] = direction === 'upload' ? [local, remote] : [remote, local];
  const [source, target] = [join(from, 'source'), join(to, 'target')];
  if (kind === 'folder') mkdirSync(source);
  const file = kind === 'folder' ? 'a' : '';
  writeFileSync(join(source, file), 'mine');
  // The first look finds nothing. The second creates the target and still answers that nothing has
  // changed, so the transfer can't learn it from the check: the last step, which puts the new file
  // or folder in its place, has to notice by itself that the name is taken.
  let looks = 0;
  const checkTarget = async () => {
    looks += 1;
    if (looks < 2) return [];
    if (kind === 'folder') mkdirSync(target);
    writeFileSync(join(target, file), 'theirs');
    return [];
  };
  expect(await transfer(direction, source, target, { checkTarget })).toEqual({
    ...DONE,
    state: 'failed',
    errorCode: 'SFTP_TRANSFER_TARGET_CHANGED',
  });
  expect(readFileSync(join(target, file), 'utf8')).toBe('theirs');
  // Nothing half done may stay beside the target that somebody else has made.
  expect(readdirSync(to)).toEqual(['target']);
});

test.each([10, 5_000_000])(
  'a file of %i bytes keeps its date both ways, also in the place of another one',
  async (size) => {
    const [here, there, back] = [join(local, 'file'), join(remote, 'file'), join(local, 'back')];
    const [lastYear, newer] = [new Date('2024-02-03T04:05:06Z'), new Date('2024-09-01T00:00:00Z')];
    writeFileSync(here, randomBytes(size));
    const dateOf = (path: string) => statSync(path).mtime;
    // The first round creates the files and the second replaces them with the same content and a
    // newer date, so a date that is set only on new files would fail in the second round. Both
    // dates are whole seconds, which is as exact as the common version of SFTP can tell.
    for (const date of [lastYear, newer]) {
      utimesSync(here, date, date);
      expect(await transfer('upload', here, there)).toEqual(DONE);
      expect(await transfer('download', there, back)).toEqual(DONE);
      expect([dateOf(there), dateOf(back)]).toEqual([date, date]);
    }
  },
);

test('a confirmed overwriting replaces files, and costs nothing when the source can not be read', async () => {
  const [here, there] = [join(local, 'file'), join(remote, 'file')];
  writeFileSync(here, 'a longer old text');
  writeFileSync(there, 'new');
  // The file on the server can't be read now, so the download fails after the person has agreed to
  // overwrite. The old local file must still be whole then, which means that it may not be opened
  // for writing or emptied beforehand.
  chmodSync(there, 0o000);
  expect(await transfer('download', there, here)).toMatchObject({ errorCode: 'SFTP_TRANSFER_PERMISSION' });
  expect(readFileSync(here, 'utf8')).toBe('a longer old text');
  chmodSync(there, 0o644);
  expect(await transfer('download', there, here)).toEqual(DONE);
  // The old text has 17 characters and the new one 3. Writing over the old file without shortening
  // it would leave its tail behind.
  expect(readFileSync(here, 'utf8')).toBe('new');
});

// "both" exists on each side, "mine" only here and "theirs" only on the server. The upload
// replaces the server's "both" with the local one, and the download then brings "theirs" here, so
// all three names end up in the local folder.
test('a folder merges into the one that the person agreed to overwrite, also while that is in use', async () => {
  for (const [folder, file, text] of [
    [local, 'both', 'new'],
    [local, 'mine', ''],
    [remote, 'both', 'a long old text'],
    [remote, 'theirs', ''],
  ] as const) {
    mkdirSync(join(folder, 'folder'), { recursive: true });
    writeFileSync(join(folder, 'folder', file), text);
  }
  execFileSync('chown', ['-R', '--reference', server.home, remote]);
  // Somebody writes to a log in the target folder all the time.
  const writing = setInterval(() => appendFileSync(join(remote, 'folder/theirs'), 'more'), 5);
  expect(await transfer('upload', join(local, 'folder'), join(remote, 'folder'))).toEqual(DONE);
  expect(await transfer('download', join(remote, 'folder'), join(local, 'folder'))).toEqual(DONE);
  clearInterval(writing);
  expect(readdirSync(join(local, 'folder'))).toEqual(['both', 'mine', 'theirs']);
  expect(readFileSync(join(local, 'folder/both'), 'utf8')).toBe('new');
});

test.each<[TransferDirection, login: string, config: string[]]>([
  ['upload', 'any', []],
  ['upload', 'one that may run no commands', ['ForceCommand internal-sftp']],
  ['download', 'any', []],
])(
  '%s, %s login: what others change in a folder that is being replaced stays and is named, and all else is new',
  async (direction, _, config) => {
    const own = await startSshServer({ config });
    const through = await openFileSession(own);
    const [from, to] = direction === 'upload' ? [local, own.home] : [own.home, local];
    // Creates the folders where they are missing and writes over what exists. It also serves as
    // the other person, who changes files at the target while the transfer runs.
    const write = (folder: string, files: Record<string, string>) => {
      mkdirSync(join(folder, 'site/logs'), { recursive: true });
      for (const [file, text] of Object.entries(files)) writeFileSync(join(folder, 'site', file), text);
    };
    write(from, { 'a page': 'new', 'logs/app.log': 'new', 'logs/come.log': 'new', notes: 'new' });
    write(to, { 'a page': 'an old one', 'logs/app.log': 'theirs', 'logs/other.log': '', notes: 'old' });
    execFileSync('chown', ['-R', '--reference', server.home, join(own.home, 'site')]);
    const writing = setInterval(() => appendFileSync(join(to, 'site/logs/app.log'), ' and more'), 5);
    const report = ({ phase }: TransferReport) => {
      // This runs within the report, and the writes are done before it returns, so the changes
      // surely come after the agreement. "notes" existed at that time and "logs/come.log" didn't:
      // both a changed file and one that has newly appeared must be kept.
      if (phase === 'transferring') write(to, { notes: 'theirs', 'logs/come.log': 'theirs' });
    };
    const { run } = await order(direction, join(from, 'site'), join(to, 'site'), {
      session: through,
      report,
    });
    await run.start();
    clearInterval(writing);
    expect(run.task).toMatchObject(DONE);
    const left = run.task.leftOut?.files.map(({ file, errorCode }) => `${file} ${errorCode}`);
    const changed = ['logs/app.log', 'logs/come.log', 'notes'];
    // Three of the four files sent are named. Only "a page" is as it was agreed on, and is
    // replaced. "logs/other.log" has no counterpart in the source, so nothing is to be said about
    // it.
    expect(left?.toSorted()).toEqual(changed.map((file) => `${file} SFTP_TRANSFER_TARGET_CHANGED`));
    const textOf = (file: string) => readFileSync(join(to, 'site', file), 'utf8');
    expect(['a page', 'logs/come.log', 'notes'].map(textOf)).toEqual(['new', 'theirs', 'theirs']);
    expect(textOf('logs/app.log')).toMatch(/^theirs and more/);
    through.disconnect();
    await own.stop();
  },
);

test.runIf(process.getuid?.() === 0)(
  'what an uploaded folder meets keeps its owner and its rights, whoever uploads it',
  async () => {
    const [folder, there] = [join(local, 'folder'), join(remote, 'folder')];
    // The mask 0o7777 keeps the bits above the plain rights as well, here the one in 0o2777 that
    // hands a folder's group on to what is created in it.
    const facts = (path: string) => {
      const { mode, uid, gid } = statSync(join(there, path));
      return [mode & 0o7777, uid, gid];
    };
    for (const at of [folder, there]) {
      mkdirSync(join(at, 'inner'), { recursive: true });
      writeFileSync(join(at, 'inner/file'), at);
    }
    writeFileSync(join(folder, 'inner/new'), '');
    execFileSync('chown', ['-R', '54321:54322', there]);
    for (const path of ['', 'inner']) chmodSync(join(there, path), 0o2777);
    chmodSync(join(there, 'inner/file'), 0o666);
    const before = ['', 'inner', 'inner/file'].map(facts);
    // The content is the name of the login, so each round shows that its own upload got through.
    // Root could set any owner, while the ordinary login may only write because of the open
    // rights. Owner and rights must come out the same for both.
    for (const username of ['root', server.user]) {
      const through = { session: await openFileSession(server, server.port, { username }) };
      writeFileSync(join(folder, 'inner/file'), username);
      expect(await transfer('upload', folder, there, through)).toEqual(DONE);
      expect(['', 'inner', 'inner/file'].map(facts)).toEqual(before);
      expect(readFileSync(join(there, 'inner/file'), 'utf8')).toBe(username);
      // Whoever uploads creates this file anew. Removing it lets the second login do so too,
      // instead of meeting a file that root has made.
      rmSync(join(there, 'inner/new'));
      through.session.disconnect();
    }
    // A login that may not write to the file doesn't replace it, although the folder would allow that.
    for (const [uid, mode] of [
      [54_321, 0o640],
      [61_234, 0o444],
    ] as const) {
      // The two cases refuse the login in different ways: with 0o640 and a foreign owner it may
      // not even read the file, with 0o444 it may read but not write. The folder is open to
      // everybody, so a rename would succeed and must not be used to get around the file's rights.
      chownSync(join(there, 'inner/file'), uid, uid);
      chmodSync(join(there, 'inner/file'), mode);
      const { run } = await order('upload', folder, there);
      await run.start();
      const files = [{ file: 'inner/file', errorCode: 'SFTP_TRANSFER_PERMISSION' }];
      expect(run.task).toMatchObject({ ...DONE, leftOut: { files } });
      // The text is still that of the last round above, in which the ordinary login wrote its own
      // name.
      expect(readFileSync(join(there, 'inner/file'), 'utf8')).toBe(server.user);
    }
  },
);

test('what comes here takes the place of a link, or is refused; the server follows its own', async () => {
  // Both sides get the same files and links, and "led to" holds the path of its side. So the
  // content shows whether a transfer replaced the link or wrote to the file behind it.
  for (const side of [local, remote]) {
    writeFileSync(join(side, 'led to'), side);
    mkdirSync(join(side, 'outside'));
    symlinkSync('led to', join(side, 'notes'));
    symlinkSync('outside', join(side, 'folder'));
  }
  // With -h the links themselves change owner, not what they lead to.
  execFileSync('chown', ['-hR', '--reference', server.home, remote]);
  const textOf = (...path: [string, string]) => readFileSync(join(...path), 'utf8');
  // A server may have sent such a link a moment before.
  expect(await transfer('download', join(remote, 'led to'), join(local, 'notes'))).toEqual(DONE);
  expect([textOf(local, 'notes'), textOf(local, 'led to')]).toEqual([remote, local]);
  const merging = transfer('download', join(remote, 'outside'), join(local, 'folder'));
  await expect(merging).rejects.toThrow('SFTP_TRANSFER_TYPE_MISMATCH');

  expect(await transfer('upload', join(local, 'led to'), join(remote, 'notes'))).toEqual(DONE);
  // On the server the link stays a link, and the file that it leads to has the new content. For a
  // download it is the other way round: the link gives way, and the local file behind it keeps its
  // text.
  expect([readlinkSync(join(remote, 'notes')), textOf(remote, 'led to')]).toEqual(['led to', local]);
});

test.each<[TransferDirection, login: string, config: string[]]>([
  ['upload', 'any', []],
  ['upload', 'one that may run no commands', ['ForceCommand internal-sftp']],
  ['download', 'any', []],
])('%s, %s login: nothing is written through a link, wherever links lead', async (direction, _, config) => {
  // Only a row with its own setting needs a server of its own. For the others, the empty object
  // lets order() use the shared session.
  const own = config.length > 0 ? await startSshServer({ config }) : null;
  const through = own ? { session: await openFileSession(own) } : {};
  const there = own ? own.home : remote;
  const [from, to] = direction === 'upload' ? [local, there] : [there, local];
  for (const at of [from, to]) mkdirSync(join(at, 'folder'));
  mkdirSync(join(to, 'outside'));
  writeFileSync(join(to, 'outside/file'), 'kept', { mode: 0o640 });
  // This link leads nowhere, so it can arrive only if its text is copied. The link of the same
  // name at the target leads to a folder that exists, and following it would put something into
  // "outside".
  symlinkSync('/nothing/there', join(from, 'folder/link'));
  symlinkSync('../outside', join(to, 'folder/link'));
  // A file takes the place of a link, and a link that of a file.
  writeFileSync(join(from, 'folder/file'), 'new', { mode: 0o600 });
  symlinkSync('../outside/file', join(to, 'folder/file'));
  symlinkSync('../outside/file', join(from, 'folder/was file'));
  writeFileSync(join(to, 'folder/was file'), 'old', { mode: 0o755 });
  execFileSync('chown', ['-hR', '--reference', server.home, there]);
  expect(await transfer(direction, join(from, 'folder'), join(to, 'folder'), through)).toEqual(DONE);
  expect(readlinkSync(join(to, 'folder/link'))).toBe('/nothing/there');
  expect(readlinkSync(join(to, 'folder/was file'))).toBe('../outside/file');
  const rightsOf = (path: string) => lstatSync(join(to, path)).mode & 0o777;
  // The file that has replaced a link has the source's 0o600, not the 0o640 of the file which that
  // link led to, and the latter keeps its own rights and text.
  expect([rightsOf('folder/file'), rightsOf('outside/file')]).toEqual([0o600, 0o640]);
  expect(readFileSync(join(to, 'outside/file'), 'utf8')).toBe('kept');

  // Second round: the source now has a real folder where the target has a link to "outside".
  // Merging into it would create "new" out there. The whole folder is left out as one entry
  // instead, and "zz" shows that the transfer still goes on with what comes after.
  rmSync(join(from, 'folder/link'));
  mkdirSync(join(from, 'folder/link'));
  writeFileSync(join(from, 'folder/link/new'), '');
  rmSync(join(to, 'folder/link'));
  symlinkSync('../outside', join(to, 'folder/link'));
  writeFileSync(join(from, 'folder/zz'), '');
  const { run } = await order(direction, join(from, 'folder'), join(to, 'folder'), through);
  await run.start();
  const files = [{ file: 'link', errorCode: 'SFTP_TRANSFER_TYPE_MISMATCH' }];
  expect(run.task).toMatchObject({ ...DONE, leftOut: { count: 1, files } });
  expect(readdirSync(join(to, 'outside'))).toEqual(['file']);
  expect(readdirSync(join(to, 'folder'))).toEqual(['file', 'link', 'was file', 'zz']);
  through.session?.disconnect();
  await own?.stop();
});

test.runIf(canMount())('a folder is merged into one with other disks and groups in it', async () => {
  const [disk, full] = [smallDisk('9m'), smallDisk('1m')];
  chmodSync(disk.path, 0o777);
  const folder = join(local, 'folder');
  for (const path of ['disk/new', 'team/new']) mkdirSync(join(folder, path), { recursive: true });
  for (const path of ['disk/old', 'disk/new/file', 'team/old', 'team/file', 'team/new/file'])
    writeFileSync(join(folder, path), 'new');
  const other = 54_321;
  // Root may give a folder any group, and the login none. A login that may not write to the top folder may
  // still write to those below.
  const tops: [username: string | undefined, uid: number][] = [
    ['root', 0],
    [undefined, 61_234],
    [undefined, 0],
  ];
  const roots = tops.map((_, index) => join(disk.path, `${index}`, 'folder'));
  for (const [index, root] of roots.entries()) {
    for (const path of ['disk', 'team']) mkdirSync(join(root, path), { recursive: true });
    // The same small disk appears inside each of the three targets. A file can't be renamed from
    // one disk to another, so what belongs in "disk" can't be prepared elsewhere in the target and
    // then moved in.
    execFileSync('mount', ['--bind', full.path, join(root, 'disk')]);
    for (const path of ['disk/old', 'team/old']) writeFileSync(join(root, path), 'old');
    // This gives everything below one owner and group, so it has to come before the lines that set
    // the top folder and "team" apart.
    execFileSync('chown', ['-R', '61234:61234', root]);
    chownSync(root, tops[index]?.[1] ?? 0, 0);
    chownSync(join(root, 'team'), 61_234, other);
    chmodSync(join(root, 'team'), 0o2775);
  }
  // A server sees the disks that were there when it started.
  const own = await startSshServer();
  for (const [index, root] of roots.entries()) {
    const username = tops[index]?.[0] ?? own.user;
    const through = { session: await openFileSession(own, own.port, { username }) };
    expect(await transfer('upload', folder, root, through)).toEqual(DONE);
    const names = (at: string) => readdirSync(at, { recursive: true }).sort();
    expect(names(root)).toEqual(names(folder));
    expect(readFileSync(join(root, 'disk/old'), 'utf8')).toBe('new');
    const groups = ['old', 'file', 'new', 'new/file'].map((path) => statSync(join(root, 'team', path)).gid);
    // "team/old" was there already and keeps its group 61234. The file, the folder and the file
    // within are new, and take the group 54321 from "team", whose rights of 0o2775 hand the group
    // on.
    expect(groups).toEqual([61_234, other, other, other]);
    // The three targets share this disk, so without the removal the next round would find the
    // folder there already.
    rmSync(join(root, 'disk/new'), { recursive: true });
    through.session.disconnect();
  }
  await own.stop();
  // A disk that has another one mounted within it is busy, so the inner mounts end before the
  // disks themselves.
  for (const root of roots) execFileSync('umount', [join(root, 'disk')]);
  for (const each of [disk, full]) each.end();
});

test.runIf(canMount())(
  'a full disk leaves nothing beside, also where files are sent one by one',
  async () => {
    const disk = smallDisk('1m');
    chmodSync(disk.path, 0o777);
    const closed = await startSshServer({ config: ['ForceCommand internal-sftp'] });
    const through = { session: await openFileSession(closed) };
    const folder = join(local, 'folder');
    // The target already holds 20 files of 40,000 bytes, or 800,000 on a disk of 1 MB. The new
    // ones need 90,000 each, 1,800,000 in all, so the room runs out during the work, not before
    // it.
    for (const at of [folder, join(disk.path, 'folder')]) {
      mkdirSync(at);
      for (let count = 0; count < 20; count++)
        writeFileSync(join(at, `${count}`), at.padEnd(at === folder ? 90_000 : 40_000));
    }
    execFileSync('chown', ['-R', '--reference', closed.home, disk.path]);
    const end = transfer('upload', folder, join(disk.path, 'folder'), through);
    expect(await end).toMatchObject({ errorCode: 'SFTP_TRANSFER_NO_SPACE' });
    // There are still 20 names, so neither the file that found no room nor any before it has left
    // a half-done copy beside the old ones.
    expect(readdirSync(join(disk.path, 'folder'))).toHaveLength(20);
    through.session.disconnect();
    await closed.stop();
    disk.end();
  },
);

test.each<[what: string, direction: TransferDirection, tar: string]>([
  ['loses a file while it unpacks an archive', 'upload', '/bin/tar "$@" && rm "$4"/Read*'],
  ['has no room for an archive', 'upload', 'echo "No space left on device" >&2; exit 2'],
  ['has no room for an archive', 'download', 'echo "No space left on device" >&2; exit 2'],
  ['packs something else', 'download', 'echo text >"$2"'],
])('where a server %s, files go by themselves: %s', async (_, direction, tar) => {
  const [from, to] = direction === 'upload' ? [local, remote] : [remote, local];
  mkdirSync(join(from, 'folder'));
  // Two of the names differ only in case. In the first row the replaced tar unpacks everything and
  // then removes what matches Read*, so "Readme" is lost although the command reports success,
  // while "readme" stays.
  for (const name of ['Readme', 'readme', 'other']) writeFileSync(join(from, 'folder', name), name);
  const tools = join(server.home, 'tools');
  mkdirSync(tools);
  writeFileSync(join(tools, 'tar'), `#!/bin/sh\n${tar}\n`, { mode: 0o755 });
  // The shell that the server starts for a command reads this file, so the tar made here is found
  // before the real one. Other tests use the same server, and so this file and the tools are
  // removed again right after the transfer.
  writeFileSync(join(server.home, '.bashrc'), `PATH=${tools}:$PATH`);
  expect(await transfer(direction, join(from, 'folder'), join(to, 'folder'))).toEqual(DONE);
  rmSync(join(server.home, '.bashrc'));
  rmSync(tools, { recursive: true });
  expect(contentOf(join(to, 'folder'))).toBe(contentOf(join(from, 'folder')));
  expect(readdirSync(to)).toEqual(['folder']);
});

test.each<[TransferDirection, login: string, config: string[]]>([
  ['upload', 'any', []],
  ['download', 'any', []],
  ['download', 'one that may run no commands', ['ForceCommand internal-sftp']],
])(
  '%s, %s login: what can not be moved is named, the rest arrives, and a retry takes only that',
  async (direction, _, config) => {
    const own = await startSshServer({ config });
    const through = { session: await openFileSession(own) };
    const [from, to] = direction === 'upload' ? [local, own.home] : [own.home, local];
    const [source, target] = [join(from, 'folder'), join(to, 'folder')];
    mkdirSync(join(source, 'data/closed'), { recursive: true });
    for (const name of ['data/file', 'data/secret', 'data/closed/file', 'zz'])
      writeFileSync(join(source, name), name);
    // A pipe and a socket have no content that could be copied, and reading from a pipe could wait
    // for ever. They are to be named and not opened.
    execFileSync('mkfifo', [join(source, 'data/pipe')]);
    const socket = createServer().listen(join(source, 'mysql.sock'));
    // Files on this machine can't be closed to the person who runs this test.
    const secrets = direction === 'upload' ? [] : ['data/closed', 'data/secret'];
    for (const name of secrets) chmodSync(join(source, name), 0);
    const { run } = await order(direction, source, target, through);
    await run.start();
    const { leftOut } = run.task;
    expect(run.task).toMatchObject(DONE);
    // The closed folder is named once, without the file in it, because nobody could look inside.
    // The lists are sorted here, so the order in which the files were met doesn't matter.
    expect(leftOut?.files.toSorted((a, b) => (a.file < b.file ? -1 : 1))).toEqual([
      ...(secrets.length > 0 ? [{ file: 'data/closed', errorCode: 'SFTP_TRANSFER_PERMISSION' }] : []),
      { file: 'data/pipe', errorCode: 'SFTP_TRANSFER_NO_FILE' },
      ...(secrets.length > 0 ? [{ file: 'data/secret', errorCode: 'SFTP_TRANSFER_PERMISSION' }] : []),
      { file: 'mysql.sock', errorCode: 'SFTP_TRANSFER_NO_FILE' },
    ]);
    const names = () => readdirSync(target, { recursive: true }).sort();
    expect(names()).toEqual(
      [
        'data',
        ...(secrets.length ? [] : ['data/closed', 'data/closed/file', 'data/secret']),
        'data/file',
        'zz',
      ].sort(),
    );

    // Now the reasons are gone: the rights are open, and an ordinary file has the pipe's name.
    // Only the socket is as before. "zz", which arrived the first time, is changed at the target,
    // to show whether the retry touches more than what was left out.
    for (const name of secrets) chmodSync(join(source, name), 0o755);
    rmSync(join(source, 'data/pipe'));
    writeFileSync(join(source, 'data/pipe'), 'a file now');
    writeFileSync(join(target, 'zz'), 'changed since');
    const again = await order(direction, source, target, { ...through, leftOut });
    await again.run.start();
    // Of all that was left out before, only the socket remains. "zz" keeps its changed text
    // further down, as a retry with leftOut doesn't send it again.
    expect(again.run.task).toMatchObject({ ...DONE, leftOut: { count: 1, files: [{ file: 'mysql.sock' }] } });
    expect(names()).toEqual([
      'data',
      'data/closed',
      'data/closed/file',
      'data/file',
      'data/pipe',
      'data/secret',
      'zz',
    ]);
    expect(readFileSync(join(target, 'zz'), 'utf8')).toBe('changed since');
    socket.close();
    through.session.disconnect();
    await own.stop();
  },
);

test('canceled before its turn, a transfer ends without opening anything', async () => {
  writeFileSync(join(local, 'file'), 'text');
  const { run, reports } = await order('upload', join(local, 'file'), join(remote, 'file'));
  // The start after the cancel must do nothing. The single report is that of the cancel, and no
  // file for unfinished work has been created on the server.
  await run.cancel();
  await run.start();
  expect(endOf(run)).toEqual({ ...DONE, state: 'canceled', errorCode: 'SFTP_TRANSFER_CANCELED' });
  expect(reports).toHaveLength(1);
  expect(readdirSync(remote)).toEqual([]);
});

/** Makes the server's archiver stand still in the middle of its work until `goOn` is called. */
function slowArchiver() {
  const at = (name: string) => join(server.home, name);
  // Leaves a sign that it has begun, waits for another one, and then becomes the real gzip. Until
  // then nothing reads what tar writes, so tar can get no further than the pipe between them has
  // room for.
  const gzip = '#!/bin/sh\ntouch ~/begun; until [ -e ~/go ]; do sleep 0.01; done; exec /bin/gzip "$@"\n';
  mkdirSync(at('tools'));
  writeFileSync(at('tools/gzip'), gzip, { mode: 0o755 });
  writeFileSync(at('.bashrc'), `PATH=${at('tools')}:$PATH`);
  // begun() waits for the first sign and goOn() gives the second. again() removes both, so that
  // the next round stands still as well. end() also takes away the replaced tool, which would
  // otherwise hold up later tests on the shared server.
  return {
    begun: () => until(() => expect(existsSync(at('begun'))).toBe(true)),
    goOn: () => writeFileSync(at('go'), ''),
    again: () => ['begun', 'go'].map((name) => rmSync(at(name), { force: true })),
    end: () =>
      ['.bashrc', 'tools', 'begun', 'go'].map((name) => rmSync(at(name), { recursive: true, force: true })),
  };
}

test('canceled while the server packs a folder, a transfer ends the packing', async () => {
  const archiver = slowArchiver();
  mkdirSync(join(remote, 'folder'));
  for (const name of ['one', 'two']) writeFileSync(join(remote, 'folder', name), name);
  const { run } = await order('download', join(remote, 'folder'), join(local, 'folder'));
  const ended = run.start();
  await archiver.begun();
  // The path has the random name of this test's folder, so no other archiver is mistaken for it.
  // It is looked for before the cancel too: if the pattern never matched, its absence afterwards
  // would prove nothing.
  const packing = () => execFileSync('ps', ['-eo', 'args']).toString().includes(`-C ${remote}/folder -T`);
  expect(packing()).toBe(true);
  await run.cancel();
  await ended;
  expect(endOf(run)).toEqual({ ...DONE, state: 'canceled', errorCode: 'SFTP_TRANSFER_CANCELED' });
  expect(packing()).toBe(false);
  expect(readdirSync(local)).toEqual([]);
  archiver.end();
});

const NO_COMMANDS = ['ForceCommand internal-sftp'];

// Nothing can be created in a folder with 0o555 by an ordinary login, so such a folder has to be
// filled before it gets these rights.
test('folders that are read-only arrive, and merge', async () => {
  const folder = join(local, 'folder');
  mkdirSync(join(folder, 'inner'), { recursive: true });
  writeFileSync(join(folder, 'inner/file'), 'text');
  const setRights = (mode: number, ...names: string[]) => {
    for (const name of names) chmodSync(join(folder, name), mode);
  };
  setRights(0o555, 'inner', '');
  expect(await transfer('upload', folder, join(remote, 'folder'))).toEqual(DONE);
  expect(contentOf(join(remote, 'folder'))).toBe(contentOf(folder));
  // Both top folders become writable, so that "new" can be added. "inner" stays read-only on both
  // sides, and the merge has to cope with that.
  chmodSync(join(remote, 'folder'), 0o755);
  setRights(0o755, '');
  mkdirSync(join(folder, 'new'));
  writeFileSync(join(folder, 'new/file'), 'text');
  setRights(0o555, 'new');
  expect(await transfer('upload', folder, join(remote, 'folder'))).toEqual(DONE);
  expect(contentOf(join(remote, 'folder'))).toBe(contentOf(folder));
  // The download begins with a top folder that is read-only. Both sides are set alike, since the
  // comparison includes the rights of the top folder.
  chmodSync(join(remote, 'folder'), 0o555);
  setRights(0o555, '');
  mkdirSync(join(local, 'back'));
  expect(await transfer('download', join(remote, 'folder'), join(local, 'back/folder'))).toEqual(DONE);
  expect(contentOf(join(local, 'back/folder'))).toBe(contentOf(folder));
});

test.each<[TransferDirection, login: string, config: string[]]>([
  ['upload', 'any', []],
  ['download', 'any', []],
  ['upload', 'one that may run no commands', NO_COMMANDS],
  ['download', 'one that may run no commands', NO_COMMANDS],
])(
  '%s, %s login: after a cut a folder goes on with the files that are missing',
  async (direction, _, config) => {
    const own = await startSshServer({ config });
    const line = await startSlowLine(own.port, 8_000_000);
    const [from, to] = direction === 'upload' ? [local, own.home] : [own.home, local];
    const [source, target] = [join(from, 'folder'), join(to, 'folder')];
    const write = (name: string, size: number) => writeFileSync(join(source, name), randomBytes(size));
    mkdirSync(join(source, 'inner/empty'), { recursive: true });
    for (let at = 0; at < 20; at++) write(`${at}`, 200_000);
    write('inner/large', 8_000_000);
    symlinkSync('large', join(source, 'inner/link'));
    /** Makes one attempt, and gives how many bytes counted as there from the beginning on. */
    const attempt = async (cutAfter?: number) => {
      const far = await openFileSession(own, line.port);
      const { run, reports } = await order(direction, source, target, { session: far });
      const ended = run.start();
      // What the first report of this phase counts has arrived in earlier attempts. It is
      // undefined until that report comes, and Infinity then keeps the condition below from being
      // met, so the line isn't cut before new bytes have really moved.
      const begun = () => reports.find(({ phase }) => phase === 'transferring')?.completedBytes;
      if (cutAfter) {
        await until(() => expect(run.task.completedBytes).toBeGreaterThan((begun() ?? Infinity) + cutAfter));
        line.cut();
      }
      await ended;
      expect(endOf(run).state).toBe(cutAfter ? 'unknown' : 'completed');
      far.disconnect();
      return begun() ?? 0;
    };
    expect(await attempt(1_600_000)).toBe(0);
    // One file has grown, one is gone and one is new. Of what the first attempt moved, at most the
    // two files of 200,000 bytes are lost by that, so the second attempt has to begin with more
    // than 400,000 of over 1,600,000 bytes.
    write('0', 300_000);
    rmSync(join(source, '1'));
    write('new', 1000);
    const before = await attempt(1_600_000);
    expect(before).toBeGreaterThan(400_000);
    // The second attempt was cut as well, and what it added must count for the third. Otherwise a
    // folder on a bad line might never be complete.
    expect(await attempt()).toBeGreaterThan(before);
    // The comparison fails if a file is missing, differs or is too many at the target. So the file
    // that was removed from the source between the attempts may not have stayed there.
    execFileSync('diff', ['-r', '--no-dereference', source, target]);
    expect(execFileSync('find', [to, '-name', '.kv-*']).toString()).toBe('');
    line.close();
    await own.stop();
  },
);

test('a file that the server opens too late is closed again', async () => {
  const { client } = session;
  if (!client) throw new Error('The session has ended.');
  writeFileSync(join(remote, 'file'), '');
  const call = vi.spyOn(client, 'call');
  // The server stands still, so the request to open goes unanswered and times out after 3 seconds.
  // Once it goes on, it does open the file, and nobody waits for that any more. The handle that
  // arrives late has to be closed, or it would stay open for as long as the session does.
  server.freeze();
  const opening = filesInTime(client, { silenceMs: 3000 }).open(join(remote, 'file'), 'read');
  await expect(opening).rejects.toMatchObject({ code: 'SFTP_TRANSFER_TIMEOUT' });
  server.thaw();
  await until(() => expect(call.mock.lastCall).toEqual(['ask', ['close', expect.any(Buffer)]]));
  // The session is shared, so the spy may not stay on its client.
  call.mockRestore();
});

test('what is asked while a slow disk stores a file has its time afterwards', async () => {
  if (!session.client) throw new Error('The session has ended.');
  const files = filesInTime(session.client, { silenceMs: 3000 });
  const file = await files.open(join(remote, 'file'), 'create');
  server.freeze();
  // The server rests for 4 seconds, longer than the 3 seconds of silence allowed. The two later
  // requests wait behind the sync, so their time may not run out while the disk is still at work.
  const asked = Promise.all([files.sync(file), files.lstat(remote), files.close(file)]);
  // Should one of the requests fail during the wait, nobody is listening yet, and the rejection
  // would count as unhandled. The await at the end still gets the error.
  asked.catch(() => {});
  await wait(4000);
  server.thaw();
  expect(await asked).toHaveLength(3);
});

test('on a line of 100 KB/s everything arrives, a pause takes effect, and a cut is told', async () => {
  const line = await startSlowLine(server.port, 100_000);
  const far = await openFileSession(server, line.port);
  const file = join(local, 'file');
  writeFileSync(file, randomBytes(400_000));
  const { run } = await order('upload', file, join(remote, 'file'), { session: far });
  const ended = run.start();
  await until(() => expect(run.task.completedBytes).toBeGreaterThan(0));
  await run.pause();
  // The count is read after the pause has taken effect. If bytes still moved half a second later,
  // it would differ. 400,000 bytes take about 4 seconds on this line, so there is still enough
  // left to send.
  const { completedBytes } = run.task;
  await wait(500);
  expect(run.task).toMatchObject({ state: 'paused', completedBytes });
  // While a transfer rests or runs, its folder still opens, and shows nothing half done.
  const { pieces } = await listDirectory((read) => read(far.files as RemoteFiles, far), remote);
  // First shows that a half-done file really lies in the folder. Without that, its absence from
  // the listing on the next line would mean nothing.
  expect(readdirSync(remote).join()).toContain('.kv-');
  expect(Buffer.concat(pieces).toString()).not.toContain('.kv-');
  run.resume();
  await until(() => expect(run.task.bytesPerSecond).toBeGreaterThan(0));
  // The line carries nothing for a while but isn't lost. The speed has to fall to 0 while the
  // transfer still counts as running.
  line.rest(true);
  await until(() => expect(run.task).toMatchObject({ state: 'running', bytesPerSecond: 0 }));
  line.rest(false);
  // Another request on the same session is answered while the file is still being sent over it.
  await far.files?.list(remote);
  await ended;
  expect(endOf(run)).toEqual(DONE);
  expect(readFileSync(join(remote, 'file')).equals(readFileSync(file))).toBe(true);

  const back = await order('download', join(remote, 'file'), join(local, 'back'), { session: far });
  const cut = back.run.start();
  await until(() => expect(back.run.task.completedBytes).toBeGreaterThan(0));
  line.cut();
  await cut;
  expect(endOf(back.run)).toEqual({
    state: 'unknown',
    errorCode: 'SFTP_TRANSFER_DISCONNECTED',
  });
  line.close();
});

test.each<TransferDirection>(['upload', 'download'])(
  '%s: a new file has the rights of its source, as far as the other side allows them',
  async (direction) => {
    const [from, to] = direction === 'upload' ? [local, remote] : [remote, local];
    const rights = [0o600, 0o755, 0o400, 0o666];
    const arrived: number[] = [];
    for (const mode of rights) {
      const [source, target] = [join(from, `${mode}`), join(to, `new ${mode}`)];
      writeFileSync(source, 'text');
      // The server's login has to be able to read the source, so all others may read it as well.
      // The last lines add the same bit to what is expected, such as 0o604 in place of 0o600.
      if (direction === 'download') chmodSync(source, mode | 0o004);
      else chmodSync(source, mode);
      expect(await transfer(direction, source, target)).toEqual(DONE);
      arrived.push(statSync(target).mode & 0o777);
    }
    const readable = direction === 'download' ? 0o004 : 0;
    // 0o666 arrives as 0o644, because the usual mask 0o022 takes the right to write from the group
    // and from others. The other three ask for nothing that this mask would take away.
    expect(arrived).toEqual([0o600, 0o755, 0o400, 0o644].map((mode) => mode | readable));
  },
);

test.each<TransferDirection>(['upload', 'download'])(
  '%s: after a cut a large file goes on where it was, unless it or what has arrived is another one',
  async (direction) => {
    const line = await startSlowLine(server.port, 8_000_000);
    const [from, to] = direction === 'upload' ? [local, remote] : [remote, local];
    const [source, target] = [join(from, 'source'), join(to, 'target')];
    // The server's login must read what this test has written there.
    const mode = direction === 'upload' ? 0o600 : 0o604;
    writeFileSync(source, randomBytes(12_000_000), { mode });
    // The part that has arrived lies beside the target under such a name. It has to outlast a cut,
    // as the next attempt goes on from there, and to be gone once the file is complete.
    const left = () => readdirSync(to).filter((name) => name.startsWith('.kv-'));
    /** Makes one attempt, and gives how many bytes counted as there from the beginning on. */
    const attempt = async (cutAt?: number) => {
      const far = await openFileSession(server, line.port);
      const { run, reports } = await order(direction, source, target, { session: far });
      const ended = run.start();
      if (cutAt) await until(() => expect(run.task.completedBytes).toBeGreaterThan(cutAt));
      if (cutAt) line.cut();
      await ended;
      expect(endOf(run).state).toBe(cutAt ? 'unknown' : 'completed');
      far.disconnect();
      return reports.find(({ phase }) => phase === 'transferring')?.completedBytes ?? 0;
    };
    expect(await attempt(1_600_000)).toBe(0);
    // Already the unfinished part has the rights of the source, so a private file is never open to
    // others while it arrives. There is exactly one part, too.
    expect(left().map((name) => statSync(join(to, name)).mode & 0o777)).toEqual([mode]);
    expect(await attempt(3_200_000)).toBeGreaterThan(800_000);
    // Somebody has changed the part that has arrived.
    truncateSync(join(to, left()[0] ?? ''), 400_000);
    expect(await attempt(1_600_000)).toBe(0);
    // The new content has the same length as the old. Going on from the part that is there would
    // join two different files, so the count has to begin at 0 again.
    writeFileSync(source, randomBytes(12_000_000));
    expect(await attempt(1_600_000)).toBe(0);
    // After the restart the usual rule holds again: the last attempt goes on from what the one
    // before it has left.
    expect(await attempt()).toBeGreaterThan(800_000);
    expect(readFileSync(target).equals(readFileSync(source))).toBe(true);
    expect(left()).toEqual([]);
    line.close();
  },
);

/**
 * Random bytes make it practically impossible for a rewritten file to equal the old one, so the
 * content shows which of them has arrived.
 */
const OLD = randomBytes(5_000_000);
/** Writes as a database does: new pages come to the file's end, and old ones change where they are. */
function writeToDatabase(path: string): void {
  appendFileSync(path, 'more');
  // Opened with "r+", the file keeps its content and can be written at a given position. Appending
  // would put the text at the end, and "w" would empty the file first.
  const file = openSync(path, 'r+');
  writeSync(file, 'changed', 400_000);
  closeSync(file);
}

/**
 * No error is expected where the bytes that were there at the start are unchanged: a log only adds
 * to them, and a touched file has just another date. The rewritten file keeps its length, and the
 * database grows like the log, so neither size nor growth alone can tell the cases apart.
 */
const CHANGES: [what: string, change: (file: string) => void, errorCode: string | null][] = [
  ['gets longer', (file) => appendFileSync(file, 'more'), null],
  ['is only touched', (file) => utimesSync(file, 1, 1), null],
  ['is rewritten', (file) => writeFileSync(file, randomBytes(OLD.length)), 'SFTP_TRANSFER_SOURCE_CHANGED'],
  ['is a database', writeToDatabase, 'SFTP_TRANSFER_SOURCE_CHANGED'],
  ['gets shorter', (file) => truncateSync(file, 1000), 'SFTP_TRANSFER_SOURCE_CHANGED'],
];

test.each<TransferDirection>(['upload', 'download'])(
  '%s: a log that grows meanwhile arrives as it was, and a file that is rewritten replaces nothing',
  async (direction) => {
    const line = await startSlowLine(server.port, 5_000_000);
    const far = await openFileSession(server, line.port);
    const [from, to] = direction === 'upload' ? [local, remote] : [remote, local];
    const [source, target] = [join(from, 'source'), join(to, 'source')];
    for (const [what, change, errorCode] of CHANGES) {
      writeFileSync(source, OLD);
      // The change is made once, with the first report that counts some bytes. By then part of the
      // old content has been read, while most of the file is still to come: 5,000,000 bytes take
      // about a second on this line.
      let isChanged = false;
      const report = ({ completedBytes = 0 }: TransferReport) => {
        if (isChanged || completedBytes === 0) return;
        isChanged = true;
        change(source);
      };
      rmSync(target, { force: true });
      const { run } = await order(direction, source, target, {
        session: far,
        report,
        // With this answer the state of the target plays no part, so the end depends on the change
        // to the source alone.
        checkTarget: async () => [],
      });
      await run.start();
      expect({ what, errorCode: run.task.errorCode }).toEqual({ what, errorCode });
      // The target has to hold exactly the old bytes, also where the source has grown by "more"
      // meanwhile. After an error there is no target at all, as it was removed before the attempt.
      expect(existsSync(target) && readFileSync(target).equals(OLD)).toBe(errorCode === null);
    }
    far.disconnect();
    line.close();
  },
);

test('a file that is rewritten while its folder is sent file by file is named, and replaces nothing', async () => {
  const closed = await startSshServer({ config: ['ForceCommand internal-sftp'] });
  const line = await startSlowLine(closed.port, 5_000_000);
  const far = await openFileSession(closed, line.port);
  const [folder, target] = [join(local, 'folder'), join(closed.home, 'folder')];
  mkdirSync(folder);
  for (const isNew of [true, false]) {
    writeFileSync(join(folder, 'file'), OLD);
    // Each report with some bytes rewrites the source, so every later try to send the file meets
    // another change.
    const report = ({ completedBytes = 0 }: TransferReport) => {
      if (completedBytes > 0) writeFileSync(join(folder, 'file'), randomBytes(OLD.length));
    };
    const { run } = await order('upload', folder, target, { session: far, report, allowOverwrite: !isNew });
    await run.start();
    const files = [{ file: 'file', errorCode: 'SFTP_TRANSFER_SOURCE_CHANGED' }];
    expect(run.task).toMatchObject({ ...DONE, leftOut: { files } });
    // In the first round the target is new and has to stay empty. In the second it has an old
    // file, which is kept. In both the folder as a whole completes, because the file is only left
    // out.
    expect(readdirSync(target)).toEqual(isNew ? [] : ['file']);
    if (!isNew) continue;
    writeFileSync(join(target, 'file'), 'old');
    chmodSync(join(target, 'file'), 0o666);
  }
  expect(readFileSync(join(target, 'file'), 'utf8')).toBe('old');
  far.disconnect();
  line.close();
  await closed.stop();
});

test('what changes in a folder while its server packs it arrives whole by itself', async () => {
  const archiver = slowArchiver();
  const source = join(remote, 'source');
  mkdirSync(source);
  const file = join(source, '日志 "1"');
  writeFileSync(join(source, 'other'), '');
  // Every one of these changes must end well here, also those for which the list has an error
  // code: the file is fetched once more by itself after the change, when it is no longer being
  // written.
  for (const [what, change] of CHANGES) {
    // The file is larger than what a pipe holds, so that the archiver has yet to read some of it.
    writeFileSync(file, OLD.subarray(0, 900_000));
    const { run } = await order('download', source, join(local, what));
    const ended = run.start();
    await archiver.begun();
    change(file);
    archiver.goOn();
    await ended;
    expect({ what, ...run.task }).toMatchObject({ what, ...DONE });
    // The comparison is with the file as it is now, not with what it was when packing began, so a
    // longer file arrives with what was added.
    expect(readFileSync(join(local, what, basename(file))).equals(readFileSync(file))).toBe(true);
    archiver.again();
  }
  archiver.end();
});

test.each([
  ['upload', 'a file'],
  ['upload', 'a folder'],
  ['download', 'a file'],
  ['download', 'a folder'],
] as const)(
  '%s: where the target folder gets another name meanwhile, nothing of %s is left',
  async (direction, what) => {
    const line = await startSlowLine(server.port, 8_000_000);
    const slow = await openFileSession(server, line.port);
    const [from, into] = direction === 'upload' ? [local, remote] : [remote, local];
    const source = join(from, 'large');
    const file = what === 'a file' ? source : join(source, 'file');
    // For a single file this is the source's side itself, which exists already. For a folder it
    // creates "large", which the file then goes into.
    mkdirSync(join(file, '..'), { recursive: true });
    writeFileSync(file, randomBytes(12_000_000));
    mkdirSync(join(into, 'here/there'), { recursive: true });
    execFileSync('chown', ['-R', '--reference', server.home, remote]);
    const { run } = await order(direction, source, join(into, 'here/there/large'), { session: slow });
    const running = run.start();
    await until(() => expect(run.task.completedBytes).toBeGreaterThan(4_000_000));
    // A third of the 12,000,000 bytes has arrived when the folder is renamed. What is half done
    // there moves along with it and can't be found under the old path any more.
    execFileSync('mv', [join(into, 'here'), join(into, 'elsewhere')]);
    await running;
    expect(endOf(run)).toEqual({ state: 'failed', errorCode: 'SFTP_TRANSFER_PATH_MISSING' });
    expect(
      readdirSync(into, { recursive: true })
        .filter((path) => !String(path).startsWith('large'))
        .toSorted(),
    ).toEqual(['elsewhere', 'elsewhere/there']);
    slow.disconnect();
    line.close();
  },
);

test.each(['upload', 'download'] as const)(
  '%s: a folder that gets another name while it is moved is missed',
  async (direction) => {
    const line = await startSlowLine(server.port, 8_000_000);
    const slow = await openFileSession(server, line.port);
    const [from, into] = direction === 'upload' ? [local, remote] : [remote, local];
    // Five files of 3,000,000 bytes. The folder is renamed after the first 1,000,000, while the
    // work is still on an earlier file, so "last" is known from the first look but gone when its
    // turn comes.
    for (const name of ['1', '2', '3', 'last/inner/1', 'last/inner/2']) {
      mkdirSync(join(from, 'site', name, '..'), { recursive: true });
      writeFileSync(join(from, 'site', name), randomBytes(3_000_000));
    }
    execFileSync('chown', ['-R', '--reference', server.home, remote]);
    // The end of the name also serves as the target's name, so the second call doesn't merge into
    // what the first has sent.
    const sendRenaming = async (name: string) => {
      const { run, reports } = await order(direction, join(from, 'site'), join(into, basename(name)), {
        session: slow,
      });
      const running = run.start();
      await until(() => expect(run.task.completedBytes).toBeGreaterThan(1_000_000));
      execFileSync('mv', [join(from, name), join(from, `${name} by now`)]);
      await running;
      return { ...endOf(run), left: reports.at(-1)?.leftOut?.files };
    };
    // The missing folder is named as one entry, not once for each file in it, and the rest still
    // completes. Where the top folder itself is gone there is nothing left to go on with, and the
    // whole transfer fails.
    const left = [{ file: 'last', errorCode: 'SFTP_TRANSFER_PATH_MISSING' }];
    expect(await sendRenaming('site/last')).toEqual({ ...DONE, left });
    expect(await sendRenaming('site')).toMatchObject({
      state: 'failed',
      errorCode: 'SFTP_TRANSFER_PATH_MISSING',
    });
    slow.disconnect();
    line.close();
  },
);
