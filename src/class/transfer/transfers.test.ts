/*
 * Sends real files between a local folder and an SSH server whose disk the tests also reach
 * through `node:fs`. Most tests follow one path: a check hands out a token, an upload or download
 * brings it back with the person's answer, and the resulting tasks are followed through the events
 * sent to the page. Server, main session and stored rows are shared, while each test gets its own
 * pair of folders. The last test makes the database refuse writes, so it has to stay last.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { asInPage } from '../../../test/peers/as_in_page';
import { canMount, smallDisk } from '../../../test/peers/bad_disks';
import type { Handles } from '../../../test/peers/handles';
import { hurryTime } from '../../../test/peers/hurried_time';
import { shareServer } from '../../../test/peers/shared_server';
import { startSlowLine } from '../../../test/peers/slow_line';
import { accessByKey, type SshServer, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { requireHandle } from '../../common/common';
import { transferErrorCode } from '../../common/transfer_error';
import { SavedProxy } from '../../entity/proxy';
import { Terminal } from '../../entity/terminal';
import { insertRow, updateRow } from '../database/rows';
import { transferDatabase } from '../database/transfers';
import type { SftpSession } from '../sftp/session';
import { sftpSessions } from '../sftp/sessions';
import { knownHosts } from '../trust/known_hosts';
import { transfers } from './transfers';
import type { TransferAction, TransferSourceQuery, TransferTaskDto, TransferTaskList } from './types';

const HOST_ID = '77';

/**
 * `local` and `remote` are replaced before each test; the other three are set when the shared
 * server starts.
 */
let handles: Handles;
let server: SshServer;
let session: SftpSession;
let local: string;
let remote: string;

shareServer(startSshServer, async (started, opened) => {
  server = started;
  handles = opened;
  const host = { ...accessByKey(server), id: HOST_ID, name: `Long\tname ${'x'.repeat(300)}` };
  // The host is stored before the session opens, because the connection key `terminal:77` refers
  // to this row.
  insertRow(requireHandle('dataSource'), Terminal, host);
  session = await open(`terminal:${HOST_ID}`);
});
afterAll(() => sftpSessions().quit());
// Both folders have the same random name, so tests on the shared server don't meet each other's
// files. The returned function removes the local folder after the test.
beforeEach(async () => {
  local = mkdtempSync(join(tmpdir(), 'kv-transfer-'));
  remote = join(server.home, basename(local));
  await session.files?.makeDirectory(remote);
  return () => rmSync(local, { recursive: true });
});

/**
 * The host key is entered as known before connecting. A session is handed on only once its `files`
 * are there, since tests and transfers use them right away. The default for `to` is read at each
 * call, when the shared server has already started.
 */
async function open(connectionKey?: string, to = server): Promise<SftpSession> {
  knownHosts().add(to, to.hostKey);
  const opened = await sftpSessions().open(accessByKey(to), connectionKey);
  await until(() => expect(opened.files).toBeDefined());
  return opened;
}

/** The code of a failure, or "ok". */
const outcome = (work: Promise<unknown>) => work.then(() => 'ok', transferErrorCode);

/** The tasks as the page last heard of them. */
function tasks(): TransferTaskDto[] {
  // Replays the events from the start. A map keeps a key at its first place when the value is
  // replaced, so a retried task doesn't move and `tasks()[0]` or `.at(-1)` goes on meaning the
  // same task. An id that was removed and comes again would go to the end.
  const heard = new Map<string, TransferTaskDto>();
  for (const event of handles.events('sftp_transfer')) {
    if (event.type === 'upsert') heard.set(event.task.taskId, event.task);
    if (event.type === 'removed') heard.delete(event.taskId);
  }
  // One end of a transfer lies in this test's local folder, so looking for that path in source and
  // target together works for both directions and leaves out what other tests have sent.
  return [...heard.values()].filter((task) => `${task.sourcePath}${task.targetPath}`.includes(local));
}

/**
 * `every` holds for an empty list too, so this waits only for tasks the page has already heard of.
 * Call it after the upload or download call has returned, or it may come back with nothing.
 */
async function ended(): Promise<TransferTaskDto[]> {
  await until(() => expect(tasks().every(({ endedAt }) => endedAt !== null)).toBe(true));
  return tasks();
}

/**
 * Works for either folder, since the server's files are on this machine. The paths come in the
 * order of the object's keys, and keys that look like whole numbers come in rising order: `0` to
 * `11` stay 0, 1, 2 up to 11, not 0, 1, 10.
 */
function write(folder: string, files: Record<string, string>): string[] {
  return Object.entries(files).map(([name, text]) => {
    writeFileSync(join(folder, name), text);
    return join(folder, name);
  });
}

test('an answer holds for the files, the folder and the direction that were asked about, and once', async () => {
  const [old = '', fresh = ''] = write(remote, { old: 'theirs', new: 'theirs' });
  write(local, { old: 'mine' });
  const check = await transfers().batches.checkDownload(session.id, local, [old, fresh]);
  expect(check).toMatchObject({ localDir: local, inConflict: true });
  expect(check.conflicts).toEqual([
    { remotePath: old, localPath: join(local, 'old'), conflict: true, isDirectory: false },
    { remotePath: fresh, localPath: join(local, 'new'), conflict: false, isDirectory: false },
  ]);
  expect(tasks()).toEqual([]);

  // One answer serves all the calls below. The refused ones don't use it up: a missing token,
  // another folder, a file that wasn't asked about (`newer`) and a file in conflict all leave it
  // valid for `new`.
  const answer = { token: check.token, allowOverwrite: false };
  const download = (paths: string[], given: unknown = answer, to = local) =>
    outcome(transfers().batches.download(session.id, to, paths, given as typeof answer));
  mkdirSync(join(local, 'other'));
  expect(await download([fresh], null)).toBe('SFTP_TRANSFER_INVALID');
  expect(await download([fresh], answer, join(local, 'other'))).toBe('SFTP_TRANSFER_TARGET_CHANGED');
  expect(await download([`${fresh}er`])).toBe('SFTP_TRANSFER_TARGET_CHANGED');
  expect(await download([old])).toBe('SFTP_TRANSFER_CONFLICT');
  // Of two equal calls at the same time one gets through and the other finds the target busy. The
  // same call made later is answered with `ok` but adds no task, as the single entry in the list
  // below shows. For another file the token no longer counts.
  expect(await Promise.all([download([fresh]), download([fresh])])).toEqual(['ok', 'SFTP_TRANSFER_BUSY']);
  expect(await download([fresh])).toBe('ok');
  expect(await download([old])).toBe('SFTP_TRANSFER_TARGET_CHANGED');
  expect(await ended()).toMatchObject([{ state: 'completed', targetPath: join(local, 'new') }]);
  expect(readFileSync(join(local, 'old'), 'utf8')).toBe('mine');
});

test('what has changed since the question is left alone, and an answer to a new one counts', async () => {
  const [theirs = ''] = write(remote, { file: 'theirs' });
  const mine = join(local, 'file');
  const ask = () => transfers().batches.checkDownload(session.id, local, [theirs]);
  const download = (token?: string, allowOverwrite = true) =>
    outcome(
      transfers().batches.download(
        session.id,
        local,
        [theirs],
        token ? { token, allowOverwrite } : undefined,
      ),
    );
  // This token is from a time when there was no local file, so it says nothing about the one
  // written next. Without a token the same file is an ordinary conflict, for which the person can
  // still be asked.
  const { token: early } = await ask();
  write(local, { file: 'mine' });
  expect(await download(early)).toBe('SFTP_TRANSFER_TARGET_CHANGED');
  expect(await download()).toBe('SFTP_TRANSFER_CONFLICT');
  const { token: asked } = await ask();
  expect(await download(asked, false)).toBe('SFTP_TRANSFER_CONFLICT');
  write(local, { file: 'mine again' });
  expect(await download(asked)).toBe('SFTP_TRANSFER_TARGET_CHANGED');
  // None of the refused calls has touched the file or put a task in the list.
  expect([readFileSync(mine, 'utf8'), tasks()]).toEqual(['mine again', []]);
  const { token: beforeRewrite } = await ask();
  // `theirs` becomes `new`, six bytes become three, and the source counts as changed. The append
  // further down takes it from 3 to 12 bytes with its beginning intact; that is let through, and
  // the longer text arrives whole.
  write(remote, { file: 'new' });
  expect(await download(beforeRewrite)).toBe('SFTP_TRANSFER_SOURCE_CHANGED');
  // The file gets longer, as a log does.
  const { token: beforeMore } = await ask();
  appendFileSync(theirs, ' and more');
  expect(await download(beforeMore)).toBe('ok');
  await ended();
  expect(readFileSync(mine, 'utf8')).toBe('new and more');
});

test('of several files, one that has changed since the question keeps none of the others from arriving', async () => {
  const paths = write(remote, { log: 'new', page: 'new' });
  write(local, { log: 'mine', page: 'old' });
  const { token } = await transfers().batches.checkDownload(session.id, local, paths);
  write(local, { log: 'mine again' });
  // With a single file, a changed target refuses the whole call. With several the call goes
  // through, and the refusal stands in the task of the file concerned, so `page` still arrives.
  await transfers().batches.download(session.id, local, paths, { token, allowOverwrite: true });
  const ends = (await ended()).map(({ filename, state, errorCode }) => [filename, state, errorCode]);
  expect(ends).toEqual([
    ['log', 'failed', 'SFTP_TRANSFER_TARGET_CHANGED'],
    ['page', 'completed', null],
  ]);
  expect(readFileSync(join(local, 'log'), 'utf8')).toBe('mine again');
});

test('a folder that is opened through a link takes uploads, and they stay there when the link turns', async () => {
  const [file = ''] = write(local, { file: 'mine' });
  for (const name of ['one', 'other']) await session.files?.makeDirectory(join(remote, name));
  symlinkSync('one', join(remote, 'link'));
  const check = await transfers().batches.checkUpload(session.id, join(remote, 'link'), [file]);
  // The check answers with the folder behind the link, and the upload names that folder. The link
  // is turned to `other` between question and answer, which must not lead the file there.
  expect(check.remoteDir).toBe(join(remote, 'one'));
  rmSync(join(remote, 'link'));
  symlinkSync('other', join(remote, 'link'));
  const answer = { token: check.token, allowOverwrite: false };
  await transfers().batches.upload(session.id, check.remoteDir, [file], 0, answer);
  await ended();
  expect(readFileSync(join(remote, 'one/file'), 'utf8')).toBe('mine');
});

test('a paused download keeps its target to itself; canceled, it can be tried again', async () => {
  const [theirs = ''] = write(remote, { file: '' });
  // Sets the length to 4 GiB without writing the content, so the file costs no time to make yet
  // takes long enough to send that it can be paused on the way.
  truncateSync(theirs, 2 ** 32);
  await transfers().batches.download(session.id, local, [theirs]);
  // The task is taken only once it can be paused. This copy is kept for the rest of the test and
  // still says attempt 1 after the retry, which the stale cancel further down relies on.
  const task = await until(() => {
    const [running] = tasks();
    if (!running?.capabilities.pause) throw new Error('It does not run yet.');
    return running;
  });
  const control = (action: TransferAction, changes = {}) =>
    transfers().control.control({ ...task, action, ...changes });
  expect(await control('pause')).toMatchObject({ state: 'paused', capabilities: { resume: true } });
  // When the file is sent once more together with others, only the others go.
  const [other = ''] = write(remote, { other: '' });
  expect(await transfers().batches.checkDownload(session.id, local, [theirs, other])).toMatchObject({
    conflicts: [{ remotePath: other }],
    refused: [{ path: theirs, errorCode: 'SFTP_TRANSFER_BUSY' }],
  });
  const again = transfers().batches.download(session.id, local, [theirs]);
  expect(await outcome(again)).toBe('SFTP_TRANSFER_BUSY');
  // A paused task still holds its target and can't be taken off the list. It has to be canceled
  // first.
  expect(await outcome(transfers().control.remove(task))).toBe('SFTP_TRANSFER_UNSUPPORTED');
  expect(await control('cancel')).toMatchObject({ state: 'canceled', capabilities: { retry: true } });

  // After the cancel not even a partly written file is left in the local folder.
  expect(readdirSync(local)).toEqual([]);
  truncateSync(theirs, 0);
  write(remote, { file: 'theirs' });
  write(local, { file: 'mine' });
  const { token, conflict } = await transfers().retries.prepareOne(task);
  const retry = (allowOverwrite: boolean) => transfers().retries.retryOne({ ...task, token, allowOverwrite });
  expect(conflict).toBe(true);
  expect(await outcome(retry(false))).toBe('SFTP_TRANSFER_CONFLICT');
  // The second call with the same token gives back attempt 2 again and doesn't start a third. The
  // cancel after it speaks of attempt 1 and is refused, so a late click can't stop the new
  // attempt. The 6 completed bytes are the word `theirs`.
  expect(await retry(true)).toMatchObject({ attempt: 2, previousAttempts: [{ state: 'canceled' }] });
  expect(await retry(true)).toMatchObject({ attempt: 2 });
  expect(await outcome(control('cancel'))).toBe('SFTP_TRANSFER_STALE_ATTEMPT');
  expect(await ended()).toMatchObject([{ state: 'completed', attempt: 2, completedBytes: 6 }]);
  expect(readFileSync(join(local, 'file'), 'utf8')).toBe('theirs');
});

test('while the server stands still a transfer can rest, and how a canceled one ended is told once it is known', async () => {
  const [theirs = ''] = write(remote, { file: '' });
  truncateSync(theirs, 2 ** 32);
  await transfers().batches.download(session.id, local, [theirs]);
  await until(() => expect(tasks()).toMatchObject([{ capabilities: { pause: true } }]));
  const [task] = tasks();
  // A frozen server gives no answer. Pausing works all the same, but whether a cancel has taken
  // hold can't be known yet, so the task is `unknown` until the server thaws and only then
  // `canceled`.
  server.freeze();
  try {
    expect(await transfers().control.control({ ...task, action: 'pause' })).toMatchObject({
      state: 'paused',
      bytesPerSecond: 0,
    });
    transfers().queue.cancel(session.id, 'download');
    await until(() => expect(tasks()).toMatchObject([{ state: 'unknown' }]));
  } finally {
    // Thawed even when an expectation fails, since the tests that follow use the same server.
    server.thaw();
  }
  await until(() => expect(tasks()).toMatchObject([{ state: 'canceled', capabilities: { retry: true } }]));
});

test('what a folder left behind stands in its task, and a retry asks and takes only that', async () => {
  const source = join(remote, 'folder');
  mkdirSync(source);
  const [secret = ''] = write(source, { secret: 'theirs', other: 'theirs' });
  // Without any permissions the server's account can't read this file, while `other` beside it
  // still goes through. The task ends as completed and names the one it left out.
  chmodSync(secret, 0);
  await transfers().batches.download(session.id, local, [source]);
  const leftOut = { count: 1, files: [{ file: 'secret', errorCode: 'SFTP_TRANSFER_PERMISSION' }] };
  const [task] = await ended();
  expect(task).toMatchObject({ state: 'completed', leftOut, capabilities: { retry: true, remove: true } });
  const prepare = () => transfers().retries.prepareOne(task);
  // `other` differs from the source by now, but it isn't part of the retry. The conflict comes
  // from `secret` alone: once the local one is removed, the answer turns to false although `other`
  // is still changed.
  write(join(local, 'folder'), { other: 'changed since', secret: 'somebody wrote one' });
  expect(await prepare()).toMatchObject({ conflict: true });
  rmSync(join(local, 'folder/secret'));
  chmodSync(secret, 0o644);
  const { token, conflict } = await prepare();
  expect(conflict).toBe(false);
  await transfers().retries.retryOne({ ...task, token, allowOverwrite: false });
  const [again] = await ended();
  expect(again).toMatchObject({ state: 'completed', attempt: 2, capabilities: { retry: false } });
  expect(again?.leftOut).toBeUndefined();
  const textOf = (name: string) => readFileSync(join(local, 'folder', name), 'utf8');
  // The local change to `other` survives, so the retry has fetched the missing file only and not
  // the folder as a whole.
  expect([textOf('other'), textOf('secret')]).toEqual(['changed since', 'theirs']);
});

test('five run at a time; whoever still waits can be canceled at once, also while the server stands still', async () => {
  const files = write(
    local,
    Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`${index}`, 'mine'])),
  );
  let now = Date.now();
  // Each reading of the clock gives a later millisecond. The twelve tasks can share one
  // `createdAt` only if the time is read once for the whole batch.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => ++now);
  await transfers().batches.upload(session.id, remote, files, 2);
  clock.mockRestore();
  // Lists are sorted by this time, and would otherwise turn the files around.
  expect(new Set(tasks().map(({ createdAt }) => createdAt)).size).toBe(1);
  server.freeze();
  try {
    await until(() => expect(tasks().filter(({ state }) => state === 'running')).toHaveLength(5));
    const [waiting] = tasks().filter(({ state }) => state === 'queued');
    // This one hasn't begun, so nothing has to be asked of the server and the cancel is final even
    // while it is frozen. `startedAt` stays null. Of the 12 files the other 11 arrive after the
    // thaw.
    const canceled = await transfers().control.controlRunning(
      session.id,
      waiting?.taskId ?? '',
      'upload',
      'cancel',
    );
    expect(canceled).toMatchObject({ state: 'canceled', startedAt: null, capabilities: { retry: true } });
  } finally {
    server.thaw();
  }
  const states = (await ended()).map(({ state }) => state);
  expect(states.filter((state) => state === 'completed')).toHaveLength(11);
});

test('one that rests gives its place to whoever waits', async () => {
  // Five files of 4 GiB take all five places, so `last`, the sixth, can arrive only after one of
  // them is paused.
  const large = write(remote, { 1: '', 2: '', 3: '', 4: '', 5: '' });
  for (const path of large) truncateSync(path, 2 ** 32);
  await transfers().batches.download(session.id, local, [...large, ...write(remote, { last: 'theirs' })]);
  await until(() => expect(tasks().filter(({ capabilities }) => capabilities.pause)).toHaveLength(5));
  const [first] = tasks() as [TransferTaskDto];
  await transfers().control.control({ ...first, action: 'pause' });
  await until(() => expect(readFileSync(join(local, 'last'), 'utf8')).toBe('theirs'));
  // The paused one runs again although its place was given away meanwhile.
  expect(await transfers().control.control({ ...first, action: 'resume' })).toMatchObject({
    state: 'running',
  });
  // Some of the transfers may have come to their end meanwhile.
  await Promise.allSettled(tasks().map((task) => transfers().control.control({ ...task, action: 'cancel' })));
});

test('after a lost line, what had begun is unknown and the rest is free; all is sent again at once, over a new connection', async () => {
  const id = '78';
  insertRow(requireHandle('dataSource'), Terminal, { ...accessByKey(server), id, name: 'far' });
  const line = await open(`terminal:${id}`);
  const names = Array.from({ length: 12 }, (_, index) => `${index}`);
  const files = write(local, Object.fromEntries(names.map((name) => [name, 'mine'])));
  // The server stands still while the upload is called, and again from the moment the batch is
  // queued. The line is then cut during the standstill, so some transfers have begun without a
  // known end and others still wait in the queue.
  server.freeze();
  const queued = transfers().batches.upload(line.id, remote, files, 2);
  server.thaw();
  await queued;
  server.freeze();
  line.disconnect();
  server.thaw();
  const left = (await ended()).filter(({ state }) => state !== 'completed');
  const begun = left.filter(({ startedAt }) => startedAt !== null);
  // The comparison also fails when nothing had begun, since an empty set isn't equal to one that
  // holds `unknown`. So the test can't pass without having met the case it is about.
  expect(new Set(begun.map(({ state }) => state))).toEqual(new Set(['unknown']));
  expect(left.length).toBeGreaterThan(begun.length);
  for (const task of left) {
    if (task.startedAt === null) {
      expect(task).toMatchObject({ state: 'failed', errorCode: 'SFTP_TRANSFER_NOT_BEGUN' });
    }
    expect(task.capabilities.retry).toBe(true);
  }

  // The last file, `11`, is gone before the retry. It is refused by itself with its own code, and
  // the other tasks keep their token.
  rmSync(files.at(-1) ?? '');
  const { token, conflicts, refused } = await transfers().retries.prepareSeveral({ tasks: left });
  expect(refused).toEqual([{ taskId: left.at(-1)?.taskId, errorCode: 'SFTP_TRANSFER_PATH_MISSING' }]);
  const taskIds = conflicts.map(({ taskId }) => taskId);
  const again = { token, allowOverwrite: true, taskIds };
  // The same answer is sent twice at the same time, and neither call may fail. In the end 11 of
  // the 12 tasks are completed, and the server's folder holds those 11 names and nothing else, so
  // no partial file either.
  await Promise.all([transfers().retries.retrySeveral(again), transfers().retries.retrySeveral(again)]);
  await until(() => expect(tasks().filter(({ state }) => state === 'completed')).toHaveLength(11));
  expect(readdirSync(remote).sort()).toEqual(names.slice(0, -1).sort());
  // The connection has ended, since nobody else needs it.
  await until(() =>
    expect(
      sftpSessions()
        .all()
        .map(({ id: other }) => other),
    ).toEqual([session.id]),
  );
});

test('what a lost line leaves of a large file stays for a retry, also where one was sent before, and goes with its task', async () => {
  const slow = await startSlowLine(server.port, 20_000_000);
  const far = { ...server, port: slow.port };
  insertRow(requireHandle('dataSource'), Terminal, { ...accessByKey(far), id: '81', name: 'slow' });
  const first = await open('terminal:81', far);
  // A file of the same name goes through first and is then removed on the server. The large one
  // that follows thus has an earlier, completed transfer to the same target in the list.
  await transfers().batches.upload(first.id, remote, write(local, { file: 'earlier' }), 2);
  await ended();
  await sftpSessions().close(first.id);
  rmSync(join(remote, 'file'));
  const [file = ''] = write(local, { file: 'x'.repeat(30_000_000) });
  // Unfinished parts lie beside their target under names that begin with `.kv-`.
  const left = () => readdirSync(remote).filter((name) => name.startsWith('.kv-'));
  // Opens a new line, starts a transfer on it and cuts it after more than 5,000,000 of 30,000,000
  // bytes. That leaves a task of unknown outcome and exactly one part on the server.
  const lose = async (start: (line: SftpSession) => Promise<unknown>) => {
    const line = await open('terminal:81', far);
    await start(line);
    await until(() => expect(tasks().at(-1)?.completedBytes).toBeGreaterThan(5_000_000));
    line.disconnect();
    const task = (await ended()).at(-1);
    expect(task).toMatchObject({ state: 'unknown' });
    expect(left()).toHaveLength(1);
    return task as TransferTaskDto;
  };
  const task = await lose(({ id }) => transfers().batches.upload(id, remote, [file], 2));
  const parts = left();
  const again = await lose(async ({ id: termId }) => {
    // The task still names the session that was lost. The id of the new one is put in its place,
    // so that the retry goes over the line that is open now.
    const { token } = await transfers().retries.prepareOne({ ...task, termId });
    await transfers().retries.retryOne({ ...task, termId, token, allowOverwrite: false });
  });
  expect(again.attempt).toBe(2);
  // The second attempt uses the part of the first under the same name and doesn't lay another
  // beside it.
  expect(left()).toEqual(parts);
  // The part lies on the server, so it can only go while a connection is open. The task's outcome
  // is still unknown; tracking is stopped first, and then the task is removed together with its
  // part.
  const next = await open('terminal:81', far);
  await transfers().control.control({ ...again, action: 'stop-tracking' });
  await transfers().control.remove(again);
  await until(() => expect(left()).toEqual([]));
  await sftpSessions().close(next.id);
  slow.close();
});

test.each(['falls silent', 'is cut'])(
  'a folder whose line %s goes on by itself, beside a log that has changed there meanwhile',
  async (how) => {
    const slow = await startSlowLine(server.port, 10_000_000);
    const line = await open(undefined, { ...server, port: slow.port });
    for (const [folder, text] of [
      [remote, 'old'],
      [local, 'new'],
    ] as const) {
      mkdirSync(join(folder, 'site'), { mode: 0o777 });
      write(join(folder, 'site'), { log: text, page: text });
    }
    // The test itself has made this folder. It is handed to the owner of the server's home, so
    // that the server's account may replace the files in it.
    execFileSync('chown', ['-R', '--reference', server.home, join(remote, 'site')]);
    // Only the local folder has the film. Its 30,000,000 bytes keep the transfer going long enough
    // for the line to fail in the middle.
    write(join(local, 'site'), { film: 'x'.repeat(30_000_000) });
    const site = [join(local, 'site')];
    const { token } = await transfers().batches.checkUpload(line.id, remote, site);
    await transfers().batches.upload(line.id, remote, site, 2, { token, allowOverwrite: true });
    await until(() => expect(tasks()[0]?.completedBytes).toBeGreaterThan(5_000_000));
    // The log changes after the person has agreed to overwrite, so that answer no longer covers
    // it.
    writeFileSync(join(remote, 'site/log'), 'old, and more');
    hurryTime();
    if (how === 'is cut') slow.cut();
    else slow.fallSilent();
    // Nothing here asks for a retry: attempt 2 begins by itself. It leaves the changed log alone
    // and names it as left out, while `page`, unchanged since the question, is replaced.
    await until(() => expect(tasks()).toMatchObject([{ state: 'completed', attempt: 2 }]));
    const files = [{ file: 'log', errorCode: 'SFTP_TRANSFER_TARGET_CHANGED' }];
    expect(tasks()).toMatchObject([{ leftOut: { files } }]);
    const texts = ['log', 'page'].map((name) => readFileSync(join(remote, 'site', name), 'utf8'));
    expect(texts).toEqual(['old, and more', 'new']);
    await sftpSessions().close(line.id);
    slow.close();
  },
);

test('while a server is silent, transfers with others have their turn, and no more than five wait for its answer', async () => {
  const slow = await startSlowLine(server.port, 10_000_000);
  const far = await open(undefined, { ...server, port: slow.port });
  const names = Array.from({ length: 8 }, (_, at) => `film ${at}`);
  const films = write(local, Object.fromEntries(names.map((name) => [name, 'x'.repeat(10_000_000)])));
  await transfers().batches.upload(far.id, remote, films, 2);
  // Five of the eight films have sent something before the line falls silent, so all five places
  // are taken by the server that stops answering.
  await until(() => expect(tasks().filter(({ completedBytes }) => completedBytes > 0)).toHaveLength(5));
  slow.rest(true);
  slow.fallSilent();
  await until(() => expect(tasks().filter(({ isWaiting }) => isWaiting)).toHaveLength(5));
  const [photo = ''] = write(local, { photo: 'mine' });
  // The photo goes over the other session and completes while five films wait for an answer, so
  // those don't keep it from a place.
  await transfers().batches.upload(session.id, remote, [photo], 2);
  const states = () => tasks().map(({ state }) => state);
  await until(() => expect(states().at(-1)).toBe('completed'));
  // Eight films less the five that wait. The remaining three stay queued, though the photo got its
  // turn: free places aren't filled with more transfers to the silent server.
  expect(states().filter((state) => state === 'queued')).toHaveLength(3);
  slow.rest(false);
  hurryTime();
  await until(() => expect(new Set(states())).toEqual(new Set(['completed'])));
  await sftpSessions().close(far.id);
  slow.close();
});

test('files that were being looked at once more when the line was lost are in the list, to be sent again', async () => {
  const line = await open(`terminal:${HOST_ID}`);
  const files = write(local, { one: 'mine', two: 'mine' });
  const { token } = await transfers().batches.checkUpload(line.id, remote, files);
  server.freeze();
  const queued = transfers().batches.upload(line.id, remote, files, 2, { token, allowOverwrite: false });
  // The upload looks at both files again before it queues them, and the line goes while the frozen
  // server still owes that answer. The call itself doesn't fail; the two files appear as tasks
  // that never began and can be retried.
  line.disconnect();
  server.thaw();
  await queued;
  const left = { state: 'failed', errorCode: 'SFTP_TRANSFER_NOT_BEGUN', capabilities: { retry: true } };
  await until(() => expect(tasks()).toMatchObject([left, left]));
});

test('an old file that looks like the new one at both ends is not taken for it after a lost line', async () => {
  const id = '79';
  insertRow(requireHandle('dataSource'), Terminal, { ...accessByKey(server), id, name: 'far' });
  const line = await open(`terminal:${id}`);
  // Each edge has 80,000 characters, so old and new are both 160,003 long and differ only in three
  // characters in the middle. Neither the length nor a look at the beginning and the end can tell
  // which of them is there.
  const edge = 'same'.repeat(20_000);
  const [there = ''] = write(remote, { image: `${edge}old${edge}` });
  chmodSync(there, 0o666);
  const files = write(local, { image: `${edge}new${edge}` });
  const { token } = await transfers().batches.checkUpload(line.id, remote, files);
  await transfers().batches.upload(line.id, remote, files, 2, { token, allowOverwrite: true });
  server.freeze();
  line.disconnect();
  server.thaw();
  const left = await ended();
  expect(left).toMatchObject([{ state: 'unknown' }]);
  const check = await transfers().retries.prepareSeveral({ tasks: left });
  // No question: the person has agreed to replace the file already.
  expect(check.conflicts).toMatchObject([{ conflict: false }]);
  const taskIds = left.map(({ taskId }) => taskId);
  // This works without leave to overwrite because the check reported no conflict. The new middle
  // shows that the file was really sent and the old one not taken for a finished upload.
  await transfers().retries.retrySeveral({ token: check.token, allowOverwrite: false, taskIds });
  await until(() => expect(tasks()).toMatchObject([{ state: 'completed' }]));
  expect(readFileSync(there, 'utf8')).toBe(`${edge}new${edge}`);
});

test.runIf(canMount())(
  'where a server has no room for both, only a retry writes over the old file',
  async () => {
    // Each file has 6,000,000 bytes: 1,500,000 times four characters. The small disk holds one of
    // them but not both, so the new file can't be written in full beside the old one.
    const disk = smallDisk('8m');
    // A server sees the disks that were there when it started.
    const full = await startSshServer();
    const { id } = await open(undefined, full);
    const [mine, theirs] = [join(local, 'file'), join(disk.path, 'file')];
    writeFileSync(mine, 'new '.repeat(1_500_000));
    writeFileSync(theirs, 'old '.repeat(1_500_000));
    chmodSync(theirs, 0o666);
    const { token } = await transfers().batches.checkUpload(id, disk.path, [mine]);
    await transfers().batches.upload(id, disk.path, [mine], 0, { token, allowOverwrite: true });
    const [task] = (await ended()) as [TransferTaskDto];
    expect(task).toMatchObject({ state: 'failed', errorCode: 'SFTP_TRANSFER_NO_ROOM_BESIDE' });
    expect(readFileSync(theirs, 'utf8')).toMatch(/^old/);
    // Leave to overwrite was given for the first attempt, yet the retry asks again. Writing
    // straight over the old file can lose it if the transfer fails, and `risksOld` tells the
    // person so.
    const question = await transfers().retries.prepareOne(task);
    expect(question).toMatchObject({ conflict: true, risksOld: true });
    await transfers().retries.retryOne({ ...task, token: question.token, allowOverwrite: true });
    expect(await ended()).toMatchObject([{ state: 'completed' }]);
    expect(readFileSync(theirs).equals(readFileSync(mine))).toBe(true);
    await sftpSessions().close(id);
    await full.stop();
    disk.end();
  },
);

test('a saved host that is pointed elsewhere keeps its history and loses its connection', async () => {
  const key = { connectionKey: session.connectionKey };
  write(remote, { file: '' });
  await transfers().batches.download(session.id, local, [join(remote, 'file')]);
  const [task] = (await ended()) as [TransferTaskDto];
  const source = await transfers().sources.resolve(key);
  expect(source).toMatchObject({ serverId: HOST_ID, connectedTermIds: [session.id] });
  // The stored name has a tab and 300 times `x`. The label has a space for the tab and ends after
  // 256 characters: 10 for `Long name ` and 246 of the `x`.
  expect(source?.label).toMatch(/^Long name x{246}$/);
  expect(source).not.toHaveProperty('fingerprint');

  // Changes only the stored row. The open session stays connected to the old address, and that is
  // the mismatch the expectations below are about.
  const move = (host: string) => updateRow(requireHandle('dataSource'), Terminal, HOST_ID, { host });
  const lead = (proxyType: number) =>
    updateRow(requireHandle('dataSource'), Terminal, HOST_ID, { proxyType });
  // The same address behind a proxy is another machine.
  insertRow(requireHandle('dataSource'), SavedProxy, { id: 'socks', host: 'proxy', port: 1080, protocol: 2 });
  updateRow(requireHandle('dataSource'), Terminal, HOST_ID, { proxyId: 'socks' });
  lead(1);
  expect(await outcome(transfers().sources.openFor(task.sourceId))).toBe('SFTP_TRANSFER_SOURCE_MISMATCH');
  // `proxyId` keeps its value; the type alone decides whether the proxy counts. With type 0 and
  // the old address the source at the end equals the first one again.
  lead(0);
  move('elsewhere.example');
  const { tasks: listed } = asInPage(await transfers().sources.listTasks(task)) as TransferTaskList;
  expect(listed.find(({ taskId }) => taskId === task.taskId)?.capabilities.openRemote).toBe(false);
  expect(tasks()).toMatchObject([{ capabilities: { openRemote: false } }]);
  // Without a session the task finds none that fits the new address. Named outright, the session
  // still open to the old address is refused as belonging to another source.
  expect(await outcome(transfers().control.remoteLocation(task))).toBe('SFTP_TRANSFER_DISCONNECTED');
  expect(await outcome(transfers().control.remoteLocation({ ...task, termId: session.id }))).toBe(
    'SFTP_TRANSFER_SOURCE_MISMATCH',
  );
  move(server.host);
  expect(await transfers().sources.resolve(key)).toEqual(source);
});

test('both ends of a transfer are found again: the file here without a session, the folder there over one', async () => {
  const shown: string[] = [];
  // Puts a recorder in place of the file manager, so no window opens and the path handed over can
  // be compared.
  Object.assign(requireHandle('shell'), { showInFileManager: async (path: string) => shown.push(path) });
  const [theirs = ''] = write(remote, { file: '' });
  await transfers().batches.download(session.id, local, [theirs]);
  const [task] = (await ended()) as [TransferTaskDto];
  await transfers().control.openLocal(task);
  expect(shown).toEqual([join(local, 'file')]);
  expect(await transfers().control.remoteLocation(task)).toMatchObject({ termId: session.id, path: remote });
  // Both ends go, but the server's folder stays. `remoteLocation` refuses all the same, so it
  // needs the file itself and not only the folder it would show.
  rmSync(join(local, 'file'));
  await session.files?.remove(theirs);
  expect(await outcome(transfers().control.openLocal(task))).toBe('SFTP_TRANSFER_PATH_MISSING');
  expect(await outcome(transfers().control.remoteLocation(task))).toBe('SFTP_TRANSFER_PATH_MISSING');
});

test('looking at a server makes no source for it; sessions under one key share theirs', async () => {
  const [one, two, other] = [await open('mine'), await open('mine'), await open('other')];
  const resolve = (query: TransferSourceQuery) => transfers().sources.resolve(query);
  // Asking about a session that has sent nothing gives null, and the question itself stores no
  // source. The first download makes one, which session `two` then finds too because it was opened
  // under the same key; `other` still has none.
  expect(await resolve({ termId: one.id })).toBeNull();
  write(remote, { file: '' });
  await transfers().batches.download(one.id, local, [join(remote, 'file')]);
  await ended();
  expect(await resolve({ termId: two.id })).toMatchObject({
    kind: 'adhoc',
    connectedTermIds: [one.id, two.id],
  });
  expect(await resolve({ termId: other.id })).toBeNull();
  // An empty query is invalid in itself. The others name two things that don't belong together, or
  // a session that doesn't exist, and get the mismatch code.
  for (const [query, code] of [
    [{}, 'SFTP_TRANSFER_INVALID'],
    [{ connectionKey: 'terminal:1', serverId: '2' }, 'SFTP_TRANSFER_SOURCE_MISMATCH'],
    [{ termId: one.id, connectionKey: 'other' }, 'SFTP_TRANSFER_SOURCE_MISMATCH'],
    [{ termId: 'gone' }, 'SFTP_TRANSFER_SOURCE_MISMATCH'],
  ] as const) {
    expect(await outcome(resolve(query))).toBe(code);
  }
});

// This test comes last, since nothing can be stored again before the next start.
test('once their state can’t be stored, all transfers stop and no other begins', async () => {
  // At 64 GiB each, neither file can reach its end during the test, so a transfer that stops has
  // stopped because of the database.
  const files = write(remote, { one: '', two: '' });
  for (const file of files) truncateSync(file, 2 ** 36);
  await transfers().batches.download(session.id, local, files);
  await until(() => expect(tasks()).toMatchObject([{ phase: 'transferring' }, { phase: 'transferring' }]));
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // From here on SQLite refuses every write over this connection, and nothing in the test turns
  // that back.
  transferDatabase().$client.pragma('query_only = 1');
  const errorCode = 'SFTP_TRANSFER_WRITE_FAILED';
  await until(() =>
    expect(handles.events('sftp_transfer').at(-1)).toMatchObject({ type: 'storage-error', errorCode }),
  );
  // The times at which the files in the local folder were last written, unfinished ones included.
  // When they are the same 300 ms later, nothing is being written any more; until then the
  // comparison is tried again.
  const sizes = () => readdirSync(local).map((name) => statSync(join(local, name)).mtimeMs);
  await until(async () => {
    const before = sizes();
    await wait(300);
    expect(sizes()).toEqual(before);
  });
  // Even listing the sources, which only reads, is answered with the storage error from now on.
  expect(await outcome(transfers().sources.list())).toBe(errorCode);
  log.mockRestore();
});
