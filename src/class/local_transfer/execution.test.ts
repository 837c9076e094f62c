/*
 * Runs whole transfers on real files, and compares both the outcome and what then lies on the
 * disk. A test builds its source in `from`, calls `run`, which by default copies that folder into
 * `to` and asks about conflicts, and may run a second request on what the first has left. What has
 * to happen in the middle of a transfer is done from its progress reports, often by way of
 * `onceBegun`. The folders are new for each test. Tests that need a special disk are skipped where
 * it can't be mounted, and give it back in a `finally`.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  chownSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import {
  canHaveMemoryStick,
  canMount,
  diskOfNoSize,
  memoryStick,
  smallDisk,
} from '../../../test/peers/bad_disks';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { ownHelpers } from '../../../test/peers/processes';
import { until } from '../../../test/peers/until';
import type {
  LocalTransferAnswer,
  LocalTransferQuestion,
  TransferRequest,
} from '../../native/transfer/messages';
import type { LocalTransferProgress, LocalTransferTask } from '../../types/local_transfer';
import { executeLocalTransfer } from './execution';
import { leftItems } from './left_items';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

let folder = '';
/** A folder on another volume. */
let away = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-transfer-'));
  // On Linux this is a file system in memory. A rename can't lead from one file system to another,
  // so a move to here has to copy the files and then remove them.
  away = mkdtempSync('/dev/shm/kv-transfer-');
  mkdirSync(at('from'));
  mkdirSync(at('to'));
});
afterEach(() => {
  for (const path of [folder, away]) rmSync(path, { recursive: true });
});

const at = (name: string) => join(folder, name);

/**
 * The mask leaves out the file type and the set-user-ID bit. Tests that care about that bit
 * compare the whole mode instead.
 */
const modeOf = (name: string) => lstatSync(at(name)).mode & 0o777;

/** The files with their texts, and the folders with null. */
function tree(path: string): Record<string, string | null> {
  const names = readdirSync(path, { recursive: true }).map(String).sort();
  return Object.fromEntries(
    names.map((name) => {
      const file = join(path, name);
      // `lstatSync` doesn't follow links, so a link gives null like a folder. A pipe does too, and
      // is never opened, which could block for good.
      return [name, lstatSync(file).isFile() ? readFileSync(file, 'utf8') : null];
    }),
  );
}

/**
 * What a test does while its transfer runs: one answer for all questions, a look at each progress
 * report, and a signal to cancel with.
 */
interface Watch {
  answer?: LocalTransferAnswer;
  onReport?(progress: LocalTransferProgress): void;
  signal?: AbortSignal;
}

/**
 * Fills in what the request leaves out; fields that are given win, since they are spread last. The
 * questions are collected on the way and added to the outcome, so a test can check that nobody was
 * asked.
 */
function run(request: Partial<TransferRequest>, { answer, onReport, signal }: Watch = {}) {
  const questions: LocalTransferQuestion[] = [];
  const outcome = executeLocalTransfer({
    request: {
      operation: 'copy',
      sourcePaths: [at('from')],
      targetPath: at('to'),
      conflictPolicy: 'ask',
      ...request,
    },
    signal: signal ?? new AbortController().signal,
    report: (progress) => onReport?.(progress),
    onStuck: () => undefined,
    async ask(question) {
      questions.push(question);
      // The question has been recorded by now, so an unexpected one is seen in `questions` and
      // isn't decided by a default.
      if (!answer) throw new Error('Nobody answers.');
      return answer;
    },
  });
  return outcome.then((end) => ({ ...end, questions }));
}

test('files and folders are copied with their rights, and merged into what is there', async () => {
  writeFileSync(at('from/file'), 'text', { mode: 0o640 });
  const lastYear = new Date('2024-02-03T04:05:06Z');
  utimesSync(at('from/file'), lastYear, lastYear);
  // A line break is allowed in a file name on Linux, so names must not be passed on as lines of
  // text.
  writeFileSync(at('from/line\nbreak'), '');
  mkdirSync(at('from/closed'));
  writeFileSync(at('from/closed/in'), 'x');
  // Nobody but root may create files in a folder with these rights, so the copy has to be filled
  // before it gets them.
  chmodSync(at('from/closed'), 0o555);
  // The five are `from`, `file`, the name with the line break, `closed` and `closed/in`. Their
  // texts have 4 + 0 + 1 = 5 bytes.
  const whole = { totalFiles: 5, completedFiles: 5, totalBytes: 5, completedBytes: 5, partialFiles: [] };
  expect(await run({})).toMatchObject({ state: 'completed', errorCode: null, progress: whole });
  expect(tree(at('to/from'))).toEqual(tree(at('from')));
  expect(modeOf('to/from/file')).toBe(0o640);
  expect(lstatSync(at('to/from/file')).mtime).toEqual(lastYear);
  expect(modeOf('to/from/closed')).toBe(0o555);

  writeFileSync(at('to/from/file'), 'older');
  writeFileSync(at('to/from/other'), 'stays');
  // These rights differ from those of the source, which shows below that a merge leaves the rights
  // of an existing folder alone.
  chmodSync(at('to/from/closed'), 0o750);
  expect(await run({ conflictPolicy: 'overwrite' })).toMatchObject({ state: 'completed', progress: whole });
  expect(tree(at('to/from'))).toEqual({ ...tree(at('from')), other: 'stays' });
  expect(modeOf('to/from/closed')).toBe(0o750);
  // Only root could remove the folder with its present rights.
  chmodSync(at('from/closed'), 0o755);
});

test.each(['here', 'on another volume'])(
  'what is moved %s is gone from its place, and is as it was',
  async (where) => {
    mkdirSync(at('from/sub'));
    writeFileSync(at('from/sub/file'), 'text', { mode: 0o640 });
    // One file with two names. The move has to keep them as one, which the link count in `facts`
    // shows.
    linkSync(at('from/sub/file'), at('from/second'));
    symlinkSync('/nowhere', at('from/link'));
    if (process.getuid?.() === 0) chownSync(at('from/sub/file'), 54_321, 54_322);
    // A change of owner can clear the set-user-ID bit, so the mode is set after it.
    chmodSync(at('from/sub/file'), 0o4750);
    // The times come last, because creating an entry changes the time of its folder. The fraction
    // shows whether the part below a second survives.
    for (const name of ['sub/file', 'sub']) utimesSync(at(`from/${name}`), 1e9, 1.1e9 + 0.123456);
    // Big integers keep the nanoseconds of the times exact. `lstatSync` gives the facts of the
    // link itself, whose target doesn't exist.
    const facts = (path: string) =>
      ['sub', 'sub/file', 'second', 'link'].map((name) => {
        const { mode, uid, gid, nlink, mtimeNs } = lstatSync(join(path, name), { bigint: true });
        return { mode, uid, gid, nlink, mtimeNs };
      });
    const before = [tree(at('from')), facts(at('from')), readlinkSync(at('from/link'))];
    const { ino } = lstatSync(at('from/sub/file'));
    const targetPath = where === 'here' ? at('to') : away;
    const end = await run({ operation: 'move', targetPath });
    // A folder that is only renamed isn't looked into, and counts as one file.
    const counted = where === 'here' ? { completedFiles: 1 } : { completedFiles: 5, completedBytes: 8 };
    // On another volume `from`, `sub`, the file, its second name and the link make five. The text
    // of 4 bytes counts for both names, which gives 8.
    expect(end).toMatchObject({ state: 'completed', progress: { ...counted, items: [], partialFiles: [] } });
    const moved = join(targetPath, 'from');
    expect(end.moved.get(at('from'))).toBe(moved);
    expect([tree(moved), facts(moved), readlinkSync(join(moved, 'link'))]).toEqual(before);
    // A rename keeps the inode, while a copy on another volume is a new file.
    expect(lstatSync(join(moved, 'sub/file')).ino === ino).toBe(where === 'here');
    // Besides the source being gone, this shows that nothing temporary was left next to the
    // folders.
    expect(readdirSync(folder)).toEqual(['to']);
  },
);

/**
 * With `keep-both` the newcomer gets the numbered name. The rows that use this put the old text
 * back under the plain name.
 */
const BOTH = { 'a.txt': 'new', 'a (1).txt': 'new' };

// Each row has the policy, the answer to a question, the decision that follows, the files that are
// then in `to`, and how many questions are asked. Only `ask` leads to a question.
test.each([
  ['ask', 'overwrite', 'overwrite', { 'a.txt': 'new' }, 1],
  ['ask', 'skip', 'skip', { 'a.txt': 'old' }, 1],
  ['ask', 'keep-both', 'keep-both', { ...BOTH, 'a.txt': 'old' }, 1],
  ['overwrite', undefined, 'overwrite', { 'a.txt': 'new' }, 0],
  ['skip', undefined, 'skip', { 'a.txt': 'old' }, 0],
  ['keep-both', undefined, 'keep-both', { ...BOTH, 'a.txt': 'old' }, 0],
] as const)(
  'a name that is taken: %s, answered with %s',
  async (conflictPolicy, answer, decision, left, asked) => {
    writeFileSync(at('from/a.txt'), 'new');
    writeFileSync(at('to/a.txt'), 'old');
    const end = await run({ sourcePaths: [at('from/a.txt')], conflictPolicy }, { answer });
    // A skipped file is listed with its decision. One that was written without trouble appears in
    // the counts alone.
    const items = decision === 'skip' ? [{ decision }] : [];
    expect(end).toMatchObject({ state: 'completed', progress: { items, partialFiles: [] } });
    expect(tree(at('to'))).toEqual(left);
    expect(end.questions).toHaveLength(asked);
  },
);

// The second name is what makes this hard: if a new file were put in place of the old one,
// `second` would keep the older text and the link count would fall from 2 to 1.
test.each([
  ['alone', () => {}],
  ['with a second name', () => linkSync(at('to/file'), at('second'))],
])('a file %s that is replaced keeps its rights', async (_, prepare) => {
  writeFileSync(at('from/file'), 'new', { mode: 0o600 });
  writeFileSync(at('to/file'), 'older');
  if (process.getuid?.() === 0) chownSync(at('to/file'), 54_321, 54_322);
  // The source has 0o600, so these rights can only come from the file that was there before.
  chmodSync(at('to/file'), 0o4751);
  prepare();
  const facts = () => {
    const { mode, uid, gid, nlink } = lstatSync(at('to/file'));
    return { mode, uid, gid, nlink };
  };
  const before = facts();
  // The copy goes first, since it leaves the source in place for the move. The target is thus
  // replaced twice.
  for (const operation of ['copy', 'move'] as const)
    expect(
      await run({ operation, conflictPolicy: 'overwrite', sourcePaths: [at('from/file')] }),
    ).toMatchObject({
      state: 'completed',
      progress: { partialFiles: [] },
    });
  expect(facts()).toEqual(before);
  expect([tree(at('to')), readdirSync(at('from'))]).toEqual([{ file: 'new' }, []]);
  // The other name shows the new text only if it was written into the same file.
  if (before.nlink > 1) expect(readFileSync(at('second'), 'utf8')).toBe('new');
});

test('of two files of one name that are moved together the first is not lost', async () => {
  for (const name of ['one', 'two']) {
    mkdirSync(at(name));
    writeFileSync(at(`${name}/file`), name);
  }
  const sourcePaths = [at('one/file'), at('two/file')];
  const end = await run({ operation: 'move', sourcePaths, conflictPolicy: 'overwrite' });
  // The yes to overwriting covers what was in the target before, not what this same request has
  // just put there. So `two/file` stays at its source.
  expect(end).toMatchObject({ state: 'failed', errorCode: 'LOCAL_TRANSFER_CONFLICT' });
  expect([tree(at('to')), tree(at('two'))]).toEqual([{ file: 'one' }, { file: 'two' }]);
});

test.each(['copy', 'move'] as const)('a second %s takes only what the first has left', async (operation) => {
  // Each file holds its own path as text, so the last check can tell whether `held` came from the
  // source or is still the older one.
  for (const path of ['from/inner/file', 'from/inner/held', 'to/from/inner/held']) {
    mkdirSync(dirname(at(path)), { recursive: true });
    writeFileSync(at(path), path);
  }
  // Without the right to write, `held` can't be replaced, while `file` beside it gets through.
  chmodSync(at('to/from/inner/held'), 0o400);
  const first = await run({ operation, conflictPolicy: 'overwrite' });
  expect(first).toMatchObject({ state: 'failed', errorCode: 'LOCAL_FILE_PERMISSION_DENIED' });
  const left = leftItems({ ...first.progress, state: 'failed' } as LocalTransferTask);
  chmodSync(at('to/from/inner/held'), 0o600);
  // `file` was finished by the first run. If the second run took it again, this text would be
  // lost.
  writeFileSync(at('to/from/inner/file'), 'changed since');
  const again = await run({ operation, left }, { answer: 'overwrite' });
  // Just `held` is left, so one file is counted. No policy is given here, so `ask` applies and the
  // one question is about that file.
  expect(again).toMatchObject({ state: 'completed', progress: { totalFiles: 1, completedFiles: 1 } });
  expect(again.questions.map(({ targetPath }) => targetPath)).toEqual([at('to/from/inner/held')]);
  expect(tree(at('to/from/inner'))).toEqual({ file: 'changed since', held: 'from/inner/held' });
  // A move that is finished in two runs still removes the source folder at its end.
  expect(existsSync(at('from'))).toBe(operation === 'copy');
});

test('links are copied as links, over older ones too, also into a folder that a link leads to', async () => {
  writeFileSync(at('from/file'), 'text');
  symlinkSync('file', at('from/link'));
  symlinkSync('/nowhere', at('from/dangling'));
  // The target folder is reached by this link, which has to be followed, unlike the links among
  // the files.
  symlinkSync('to', at('way'));
  mkdirSync(at('to/from'));
  // This older link leads back to the source file. Writing through it instead of replacing it
  // would change the source.
  symlinkSync(at('from/file'), at('to/from/link'));
  // The second round finds the links that the first has written, and must replace those as well.
  for (const _time of [1, 2])
    expect(await run({ targetPath: at('way'), conflictPolicy: 'overwrite' })).toMatchObject({
      state: 'completed',
    });
  // The text of a link is kept as it is: `file` stays relative, and `/nowhere` needs no target.
  expect(['link', 'dangling'].map((name) => readlinkSync(at(`to/from/${name}`)))).toEqual([
    'file',
    '/nowhere',
  ]);
  expect(readdirSync(at('to/from'))).toHaveLength(3);
});

test('what is copied onto its other name stays as it is; in its own folder it gets a second copy', async () => {
  writeFileSync(at('from/file'), 'text');
  // Both names lead to one file, so overwriting the target would mean writing to the source while
  // it is read.
  linkSync(at('from/file'), at('to/file'));
  const before = lstatSync(at('from')).ctimeMs;
  const end = await run({ sourcePaths: [at('from/file')] });
  expect(end).toMatchObject({
    state: 'completed',
    questions: [],
    progress: { items: [{ status: 'skipped' }] },
  });
  // Copying `from` into the folder that it lies in gives a numbered copy under each policy, even
  // `overwrite`. Three runs make (1), (2) and (3).
  for (const conflictPolicy of ['ask', 'overwrite', 'keep-both'] as const)
    expect(await run({ targetPath: folder, conflictPolicy })).toMatchObject({
      state: 'completed',
      questions: [],
    });
  // This time changes whenever an entry is created or removed in the folder, so not even a
  // temporary file was made there.
  expect(lstatSync(at('from')).ctimeMs).toBe(before);
  for (const name of ['from (1)', 'from (2)', 'from (3)']) expect(tree(at(name))).toEqual({ file: 'text' });
  // A move to where the folder already is has nothing to do, so it is skipped and gets no number.
  const inPlace = await run({ operation: 'move', targetPath: folder });
  expect(inPlace.progress.items).toMatchObject([{ status: 'skipped' }]);
});

test('one thing that can’t be copied keeps nothing else from it, but a folder moves whole or not at all', async () => {
  writeFileSync(at('from/file'), 'text');
  execFileSync('mkfifo', [at('from/pipe')]);
  mkdirSync(at('other'));
  // The missing path stands in the middle, so `from` is examined only if the first error doesn't
  // end the work.
  const sourcePaths = [at('other'), at('missing'), at('from')];
  const end = await run({ operation: 'move', sourcePaths, targetPath: away });
  // The outcome carries the error of `missing`, although the pipe has failed as well; the items
  // tell both.
  expect(end).toMatchObject({ state: 'failed', errorCode: 'LOCAL_FILE_NOT_FOUND' });
  const results = end.progress.items.map(({ sourcePath, status, errorCode }) => [
    sourcePath,
    status,
    errorCode,
  ]);
  expect(results).toContainEqual([at('from/pipe'), 'failed', 'LOCAL_TRANSFER_NO_FILE']);
  // Since one file can't be moved, the whole folder stays.
  expect(end.progress).toMatchObject({ totalFiles: 5, completedFiles: 0, partialFiles: [] });
  // `other` had nothing wrong with it, but it hasn't arrived either: a failed move leaves the
  // other volume empty here.
  expect([readdirSync(away), readdirSync(at('from'))]).toEqual([[], ['file', 'pipe']]);
  // A copy may be partial where a move may not: the pipe is left out, and the file beside it
  // arrives.
  expect(await run({ targetPath: away })).toMatchObject({ state: 'failed', progress: { partialFiles: [] } });
  expect(tree(join(away, 'from'))).toEqual({ file: 'text' });

  // On the same disk the folder is only renamed, so nothing has to be copied.
  expect(await run({ operation: 'move' })).toMatchObject({ state: 'completed' });
  expect(readdirSync(at('to/from'))).toEqual(['file', 'pipe']);
});

test('nothing is written for a request that leads into itself by a link', async () => {
  // By its text the target lies outside `from`, and only following the link shows that it is
  // inside. Copying there would feed the folder into itself.
  symlinkSync(at('from'), at('way'));
  mkdirSync(at('from/inside'));
  expect(await run({ targetPath: at('way/inside') })).toMatchObject({ errorCode: 'LOCAL_PATH_INVALID' });
  expect([readdirSync(at('to')), readdirSync(at('from/inside'))]).toEqual([[], []]);
});

test('thousands of files are copied, merged and moved, and their record stays small', async () => {
  for (let count = 0; count < 1500; count++) writeFileSync(at(`from/${count}`), `${count}`);
  // The 1500 files and their folder.
  const whole = { completedFiles: 1501, items: [], partialFiles: [] };
  expect(await run({})).toMatchObject({ state: 'completed', progress: whole });
  const skipped = await run({ conflictPolicy: 'skip' });
  // The folder itself counts as completed, since it is merged into the existing one.
  expect(skipped).toMatchObject({ state: 'completed', progress: { completedFiles: 1501 } });
  // With 1500 skipped files this leaves fewer than 67 characters for each.
  expect(JSON.stringify(skipped.progress).length).toBeLessThan(100_000);
  const end = await run({ operation: 'move', conflictPolicy: 'overwrite' });
  expect(end).toMatchObject({ state: 'completed', progress: { completedFiles: 1501, totalFiles: 1501 } });
  expect([readdirSync(folder), readdirSync(at('to/from')).length]).toEqual([['to'], 1500]);
});

test('of a file with holes only what it holds is written', async () => {
  writeFileSync(at('from/disk image'), 'begin');
  // Truncating to a greater size lengthens the file without writing, so nearly all of its
  // 50,000,000 bytes are a hole between `begin` and `end`.
  truncateSync(at('from/disk image'), 50_000_000);
  appendFileSync(at('from/disk image'), 'end');
  expect((await run({})).state).toBe('completed');
  // `cmp` ends with an error code at a difference, which makes this call throw, so it needs no
  // `expect`.
  execFileSync('cmp', [at('from/disk image'), at('to/from/disk image')]);
  // The blocks are counted in units of 512 bytes and tell what is really occupied, whatever length
  // the file has.
  expect(lstatSync(at('to/from/disk image')).blocks * 512).toBeLessThan(1_000_000);
});

/** Calls `act` once all files have been counted and one is about to be copied. */
function onceBegun(act: () => void): (progress: LocalTransferProgress) => void {
  let reports = 0;
  return ({ totalFiles }) => {
    if (totalFiles !== null) reports += 1;
    // The comparison is for equality, so `act` runs once, however many reports follow.
    if (reports === 2) act();
  };
}

test('a change to the target of an overwrite is kept', async () => {
  writeFileSync(at('from/file'), 'new');
  writeFileSync(at('to/file'), 'old');
  // The change comes after the transfer has begun, so a check made only at the start would miss
  // it.
  const onReport = onceBegun(() => writeFileSync(at('to/file'), 'somebody’s'));
  const sourcePaths = [at('from/file')];
  expect(
    await run({ sourcePaths, operation: 'move', conflictPolicy: 'overwrite' }, { onReport }),
  ).toMatchObject({ errorCode: 'LOCAL_TRANSFER_SOURCE_CHANGED' });
  expect([tree(at('from')), tree(at('to'))]).toEqual([{ file: 'new' }, { file: 'somebody’s' }]);
});

test('a yes covers no file that was saved after it; once such files were named, a retry asks about each', async () => {
  for (const name of ['page', 'same', 'old']) {
    writeFileSync(at(`from/${name}`), 'new');
    writeFileSync(at(`to/${name}`), name === 'same' ? 'new' : 'theirs');
  }
  // One millisecond before the last change of `page`, so that file counts as saved after the yes.
  // `same` was written no earlier, but already holds the new text, so there is nothing to lose and
  // no error.
  const agreedAt = lstatSync(at('to/page')).ctimeMs - 1;
  const sourcePaths = ['page', 'same'].map((name) => at(`from/${name}`));
  const request = { sourcePaths, agreedAt, conflictPolicy: 'overwrite' } as const;
  const { progress, questions } = await run(request);
  expect(progress.items.map(({ sourcePath, errorCode }) => [basename(sourcePath), errorCode])).toEqual([
    ['page', 'LOCAL_TRANSFER_TARGET_CHANGED'],
  ]);
  expect([questions, tree(at('to'))]).toEqual([[], { page: 'theirs', same: 'new', old: 'theirs' }]);
  // With this flag the newer file leads to a question instead of an error. `same` is still not
  // asked about.
  const again = await run({ ...request, asksAboutNewer: true }, { answer: 'overwrite' });
  expect(again.questions.map(({ sourcePath }) => basename(sourcePath))).toEqual(['page']);
  expect(readFileSync(at('to/page'), 'utf8')).toBe('new');
  // A yes that lies a second ahead is later than the last change of `old`, so the file is
  // replaced. No answer is given here, so a question would fail.
  const later = { agreedAt: Date.now() + 1000, sourcePaths: [at('from/old')] };
  expect(await run({ ...request, ...later })).toMatchObject({ state: 'completed' });
  expect(readFileSync(at('to/old'), 'utf8')).toBe('new');
});

test('a file that is protected isn’t replaced, and one that came first keeps its name', async () => {
  writeFileSync(at('from/file'), 'new');
  writeFileSync(at('to/file'), 'old', { mode: 0o444 });
  const sourcePaths = [at('from/file')];
  const end = await run({ sourcePaths, conflictPolicy: 'overwrite' });
  expect(end).toMatchObject({ errorCode: 'LOCAL_FILE_PERMISSION_DENIED', progress: { partialFiles: [] } });
  rmSync(at('to/file'));

  // The name was free when the transfer began and is taken before the file gets there. The file
  // that came first must keep both its name and its text.
  const onReport = onceBegun(() => writeFileSync(at('to/file'), 'first'));
  expect(await run({ sourcePaths }, { onReport })).toMatchObject({
    errorCode: 'LOCAL_TRANSFER_CONFLICT',
    progress: { items: [{ status: 'failed' }], partialFiles: [] },
  });
  expect(tree(at('to'))).toEqual({ file: 'first' });
});

test('small files are written side by side, and each has its own fate', async () => {
  // The names run from 10 to 49, and each file holds its own name, so a mix-up among files written
  // at the same time would show.
  const names = Array.from({ length: 40 }, (_, index) => String(index + 10));
  for (const name of names) writeFileSync(at(`from/${name}`), name);
  const canceling = new AbortController();
  const watch = { signal: canceling.signal, onReport: onceBegun(() => canceling.abort()) };
  const canceled = await run({}, watch);
  // The folder had been created but not finished, so it is named as partial. None of the small
  // files may remain in it.
  expect(canceled).toMatchObject({ state: 'canceled', progress: { partialFiles: [at('to/from')] } });
  expect(readdirSync(at('to/from'))).toEqual([]);

  rmSync(at('to/from'), { recursive: true });

  // Three mishaps at once: a source that vanishes, a source that changes, and a target name that
  // gets taken. The last needs `to/from` to exist by then.
  const onReport = onceBegun(() => {
    rmSync(at('from/11'));
    writeFileSync(at('from/12'), 'newer');
    writeFileSync(at('to/from/13'), 'theirs');
  });
  const { progress, questions } = await run({}, { answer: 'skip', onReport });
  const bad = progress.items.filter(({ errorCode }) => errorCode);
  // The folder is listed with the error of its child, since it isn't complete without it.
  expect(bad.map((item) => [basename(item.sourcePath), item.errorCode])).toEqual([
    ['11', 'LOCAL_FILE_NOT_FOUND'],
    ['from', 'LOCAL_FILE_NOT_FOUND'],
  ]);
  expect(questions).toMatchObject([{ targetPath: at('to/from/13') }]);
  const texts = names.filter((name) => name !== '11').map((name) => [name, name]);
  // The changed source arrives with its newer text, and `skip` leaves the foreign file. The other
  // 37 files are untouched by their neighbours' trouble.
  expect(tree(at('to/from'))).toEqual({ ...Object.fromEntries(texts), 12: 'newer', 13: 'theirs' });
  expect(progress.partialFiles).toEqual([]);
});

test('a cancel leaves the source, and nothing of the half copy', async () => {
  // The file is this large so that there are reports while it is only partly copied.
  writeFileSync(at('from/file'), Buffer.alloc(64 * 1024 * 1024));
  const canceling = new AbortController();
  const onReport = ({ completedBytes }: LocalTransferProgress) => {
    if (completedBytes > 0) canceling.abort();
  };
  const sourcePaths = [at('from/file')];
  const watch = { onReport, signal: canceling.signal };
  const { state, progress } = await run({ sourcePaths, targetPath: away, operation: 'move' }, watch);
  expect([state, progress.items[0]?.status, progress.partialFiles]).toEqual(['canceled', 'failed', []]);
  expect([readdirSync(away), readdirSync(at('from'))]).toEqual([[], ['file']]);
});

test('after its helper was killed a second attempt finishes the move, and nothing lies beside the files', async () => {
  for (let file = 0; file < 20; file++) writeFileSync(at(`from/${file}`), Buffer.alloc(2 * 1024 * 1024));
  const onReport = ({ completedFiles }: LocalTransferProgress) => {
    // The kill comes after the first finished file, so some of the 20 are moved, and the others
    // are not. What the helper did last can't be told, hence the state `unknown`.
    if (completedFiles > 0) for (const pid of ownHelpers()) process.kill(pid, 'SIGKILL');
  };
  const move = { operation: 'move', targetPath: away } as const;
  expect(await run(move, { onReport })).toMatchObject({ state: 'unknown' });
  const names = () =>
    [at('from'), away].flatMap((path) => readdirSync(path, { recursive: true }).map(String));
  // The helper can't clean up after a SIGKILL, and what does so may still be busy when `run` has
  // ended, so this is waited for in both folders.
  await until(() => expect(names().filter((name) => name.includes('.kv-'))).toEqual([]));
  // Files of the first attempt may lie in the target already, so the policy has to allow replacing
  // them.
  expect(await run({ ...move, conflictPolicy: 'overwrite' })).toMatchObject({ state: 'completed' });
  expect([existsSync(at('from')), readdirSync(join(away, 'from')).length]).toEqual([false, 20]);
});

// Only who may mount has a small disk.
test.runIf(canMount()).each(['copy', 'move'] as const)(
  'nothing of a %s begins where the disk has no room for all',
  async (operation) => {
    const disk = smallDisk('1m');
    try {
      // Together 2,000,000 bytes, too much for the disk, although the first files alone would fit.
      // So zero completed files means that the room was checked ahead.
      for (let count = 0; count < 40; count++) writeFileSync(at(`from/${count}`), Buffer.alloc(50_000, 'x'));
      const { state, errorCode, progress } = await run({ operation, targetPath: disk.path });
      expect([state, errorCode, progress.completedFiles]).toEqual(['failed', 'LOCAL_TRANSFER_NO_SPACE', 0]);
      expect([readdirSync(disk.path), readdirSync(at('from')).length]).toEqual([[], 40]);
    } finally {
      disk.end();
    }
  },
);

test('a disk that tells no size is no full one', async ({ skip }) => {
  skip(!canMount(), 'only who may mount has such a disk');
  // If the missing size were read as no free space, even these few bytes would be refused.
  const disk = diskOfNoSize();
  try {
    for (const name of ['copied', 'moved']) writeFileSync(at(`from/${name}`), name);
    for (const [operation, name] of [
      ['copy', 'copied'],
      ['move', 'moved'],
    ] as const) {
      const sourcePaths = [at(`from/${name}`)];
      expect(await run({ operation, sourcePaths, targetPath: disk.path })).toMatchObject({ errorCode: null });
    }
    expect(readdirSync(disk.path).toSorted()).toEqual(['copied', 'moved']);
  } finally {
    disk.end();
  }
});

test('what a memory stick can’t hold keeps a folder from moving there, and is left out of a copy', async ({
  skip,
}) => {
  skip(!canHaveMemoryStick(), 'only who may mount has a memory stick');
  const stick = memoryStick();
  try {
    // The stick takes no colon in a name and doesn't tell `Same` from `same`. Only `plain` has no
    // trouble of its own.
    for (const name of ['12:30', 'Same', 'same', 'plain']) writeFileSync(at(`from/${name}`), name);
    symlinkSync('plain', at('from/link'));
    const all = readdirSync(at('from'));
    const held = [
      ['12:30', 'LOCAL_TRANSFER_NAME_REFUSED'],
      ['link', 'LOCAL_TRANSFER_LINK_REFUSED'],
      ['same', 'LOCAL_TRANSFER_NAMES_ALIKE'],
    ];
    let left: TransferRequest['left'];
    // The move leaves all in place because of the three bad names. Each run hands what is left to
    // the next, so the last copy tries just those again.
    for (const operation of ['move', 'copy', 'copy'] as const) {
      // The second copy may not replace anything that the first one has written.
      const { progress } = await run({
        operation,
        targetPath: stick.path,
        left,
        conflictPolicy: 'overwrite',
      });
      left = leftItems({ ...progress, state: 'failed' } as LocalTransferTask);
      // The folder itself is left out, so that only the reasons of its children are compared.
      const bad = progress.items.filter(({ sourcePath }) => sourcePath !== at('from'));
      // Which of `Same` and `same` comes first is open, so the names are compared in lower case.
      const reasons = bad.map(({ sourcePath, errorCode }) => [basename(sourcePath).toLowerCase(), errorCode]);
      expect(reasons.toSorted()).toEqual(held);
      // The source stays whole after each run, also after the move.
      expect(readdirSync(at('from'))).toEqual(all);
      if (operation === 'move') expect(readdirSync(stick.path)).toEqual([]);
    }
    const arrived = () => readdirSync(join(stick.path, 'from')).map((name) => name.toLowerCase());
    expect(arrived().toSorted()).toEqual(['plain', 'same']);
  } finally {
    stick.end();
  }
});

test('a full disk keeps its older file', async ({ skip }) => {
  skip(!canMount(), 'only who may mount has a small disk');
  const disk = smallDisk();
  try {
    writeFileSync(join(disk.path, 'file'), 'old');
    // More than the disk can take, so the write can't be finished.
    writeFileSync(at('from/file'), Buffer.alloc(100_000));
    expect(
      await run({ sourcePaths: [at('from/file')], conflictPolicy: 'overwrite', targetPath: disk.path }),
    ).toMatchObject({ state: 'failed', errorCode: 'LOCAL_TRANSFER_NO_SPACE' });
    // The unfinished new file must be gone too, or it would go on filling the disk.
    expect(readdirSync(disk.path)).toEqual(['file']);
    expect(readFileSync(join(disk.path, 'file'), 'utf8')).toBe('old');
  } finally {
    disk.end();
  }
});

test('a cancel that comes ahead of the first file is a cancel, and no failure', async () => {
  writeFileSync(at('from/file'), 'text');
  const canceling = new AbortController();
  // The run isn't awaited yet, so the abort on the next line comes before any file can be copied.
  const canceled = run({}, { signal: canceling.signal });
  canceling.abort();
  expect(await canceled).toMatchObject({ state: 'canceled', errorCode: 'LOCAL_OPERATION_CANCELED' });
  expect(tree(at('to'))).toEqual({});
});
