import {
  chmodSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { canMount, smallDisk } from '../../../test/peers/bad_disks';
import type {
  LocalTransferAnswer,
  LocalTransferQuestion,
  TransferRequest,
} from '../../native/transfer/messages';
import type { LocalTransferItem, LocalTransferProgress } from '../../types/local_transfer';
import { executeLocalTransfer } from './execution';

let folder = '';
/** On another volume. */
let away = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-transfer-'));
  away = mkdtempSync('/dev/shm/kv-transfer-');
  mkdirSync(at('from'));
  mkdirSync(at('to'));
});
afterEach(() => {
  for (const path of [folder, away]) rmSync(path, { recursive: true });
});

const at = (name: string) => join(folder, name);

const modeOf = (name: string) => lstatSync(at(name)).mode & 0o777;

/** Each file with its text, each folder with null. */
function tree(path: string): Record<string, string | null> {
  const names = readdirSync(path, { recursive: true }).map(String).sort();
  return Object.fromEntries(
    names.map((name) => {
      const file = join(path, name);
      return [name, lstatSync(file).isFile() ? readFileSync(file, 'utf8') : null];
    }),
  );
}

interface Watch {
  answer?: LocalTransferAnswer;
  onReport?(progress: LocalTransferProgress): void;
  signal?: AbortSignal;
}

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
    async ask(question) {
      questions.push(question);
      if (!answer) throw new Error('Nobody answers.');
      return answer;
    },
  });
  return outcome.then((end) => ({ ...end, questions }));
}

test('files and folders are copied with their rights, and merged into what is there', async () => {
  writeFileSync(at('from/file'), 'text', { mode: 0o640 });
  writeFileSync(at('from/empty'), '');
  mkdirSync(at('from/closed'));
  writeFileSync(at('from/closed/in'), 'x');
  chmodSync(at('from/closed'), 0o555);
  const whole = { totalFiles: 5, completedFiles: 5, totalBytes: 5, completedBytes: 5, partialFiles: [] };
  expect(await run({})).toMatchObject({ state: 'completed', errorCode: null, progress: whole });
  expect(tree(at('to/from'))).toEqual(tree(at('from')));
  expect(modeOf('to/from/file')).toBe(0o640);
  expect(modeOf('to/from/closed')).toBe(0o555);

  writeFileSync(at('to/from/file'), 'older');
  writeFileSync(at('to/from/other'), 'stays');
  chmodSync(at('to/from/closed'), 0o750);
  expect(await run({ conflictPolicy: 'overwrite' })).toMatchObject({ state: 'completed', progress: whole });
  expect(tree(at('to/from'))).toEqual({ ...tree(at('from')), other: 'stays' });
  expect(modeOf('to/from/closed')).toBe(0o750);
});

test.each(['here', 'on another volume'])('what is moved %s is gone from its place', async (where) => {
  mkdirSync(at('from/sub'));
  writeFileSync(at('from/sub/file'), 'text');
  const before = tree(at('from'));
  const { ino } = lstatSync(at('from/sub/file'));
  const targetPath = where === 'here' ? at('to') : away;
  const end = await run({ operation: 'move', targetPath });
  const progress = { completedFiles: 3, completedBytes: 4, partialFiles: [] };
  expect(end).toMatchObject({ state: 'completed', progress });
  expect(end.progress.items.every(({ status }) => status === 'completed')).toBe(true);
  expect(tree(join(targetPath, 'from'))).toEqual(before);
  expect(lstatSync(join(targetPath, 'from/sub/file')).ino === ino).toBe(where === 'here');
  expect(readdirSync(folder)).toEqual(['to']);
});

const BOTH = { 'a.txt': 'new', 'a (1).txt': 'new' };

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
    expect(end).toMatchObject({ state: 'completed', progress: { items: [{ decision }], partialFiles: [] } });
    expect(tree(at('to'))).toEqual(left);
    expect(end.questions).toHaveLength(asked);
  },
);

test('what is copied onto itself, or onto its other name, stays as it is', async () => {
  writeFileSync(at('from/file'), 'text');
  linkSync(at('from/file'), at('to/file'));
  const before = lstatSync(at('from')).ctimeMs;
  const end = await run({ sourcePaths: [at('from/file')] });
  const again = await run({ sourcePaths: [at('from')], targetPath: folder, conflictPolicy: 'overwrite' });
  for (const { state, progress, questions } of [end, again]) {
    expect([state, questions.length]).toEqual(['completed', 0]);
    expect(progress.items.every(({ status }) => status === 'skipped')).toBe(true);
  }
  expect(lstatSync(at('from')).ctimeMs).toBe(before);
  expect((await run({ targetPath: folder, conflictPolicy: 'keep-both' })).state).toBe('completed');
  expect(tree(at('from (1)'))).toEqual({ file: 'text' });
});

test('one thing that can’t be copied keeps nothing else from it', async () => {
  writeFileSync(at('from/file'), 'text');
  symlinkSync('file', at('from/link'));
  const sourcePaths = [at('missing'), at('from')];
  const end = await run({ operation: 'move', sourcePaths });
  expect(end).toMatchObject({ state: 'failed', errorCode: 'LOCAL_FILE_NOT_FOUND' });
  const results = end.progress.items.map(({ sourcePath, status, errorCode }) => [
    sourcePath,
    status,
    errorCode,
  ]);
  expect(results).toContainEqual([at('from/link'), 'failed', 'LOCAL_TRANSFER_LINK_UNSUPPORTED']);
  expect(end.progress).toMatchObject({ totalFiles: 4, completedFiles: 1, partialFiles: [at('to/from')] });
  expect(tree(at('to/from'))).toEqual({ file: 'text' });
  expect(readdirSync(at('from'))).toEqual(['link']);
});

test('nothing is written for a request that is too large, or leads into itself by a link', async () => {
  symlinkSync(at('from'), at('way'));
  mkdirSync(at('from/inside'));
  expect(await run({ targetPath: at('way/inside') })).toMatchObject({ errorCode: 'LOCAL_PATH_INVALID' });
  for (let count = 0; count < 1000; count++) writeFileSync(at(`from/${count}`), '');
  expect(await run({})).toMatchObject({ state: 'failed', errorCode: 'LOCAL_TRANSFER_LIMIT' });
  expect([readdirSync(at('to')), readdirSync(at('from/inside'))]).toEqual([[], []]);
});

/** Somebody else is at work in the moment after the copy of a file has got its first name. */
test.each([
  ['the target of an overwrite', 'to/file', 'LOCAL_TRANSFER_SOURCE_CHANGED'],
  ['the file that is copied', 'from/file', 'LOCAL_TRANSFER_SOURCE_CHANGED'],
])('a change to %s is kept', async (_, changed, errorCode) => {
  writeFileSync(at('from/file'), 'new');
  writeFileSync(at('to/file'), 'old');
  let isChanged = false;
  const onReport = ({ partialFiles }: LocalTransferProgress) => {
    if (isChanged || partialFiles.length === 0) return;
    isChanged = true;
    writeFileSync(at(changed), 'somebody’s');
  };
  const sourcePaths = [at('from/file')];
  const late = { onReport };
  expect(await run({ sourcePaths, operation: 'move', conflictPolicy: 'overwrite' }, late)).toMatchObject({
    state: 'failed',
    errorCode,
  });
  const left = { 'from/file': 'new', 'to/file': 'old', [changed]: 'somebody’s' };
  for (const [name, text] of Object.entries(left)) expect(readFileSync(at(name), 'utf8')).toBe(text);
});

test('a file that is protected isn’t replaced, and one that came first keeps its name', async () => {
  writeFileSync(at('from/file'), 'new');
  writeFileSync(at('to/file'), 'old', { mode: 0o444 });
  const sourcePaths = [at('from/file')];
  const end = await run({ sourcePaths, conflictPolicy: 'overwrite' });
  expect(end).toMatchObject({ errorCode: 'LOCAL_FILE_PERMISSION_DENIED', progress: { partialFiles: [] } });
  rmSync(at('to/file'));

  const onReport = ({ partialFiles }: LocalTransferProgress) => {
    if (partialFiles.length > 0) writeFileSync(at('to/file'), 'first');
  };
  const late = await run({ sourcePaths }, { onReport });
  expect(late).toMatchObject({
    errorCode: 'LOCAL_TRANSFER_CONFLICT',
    progress: { items: [{ status: 'partial' }] },
  });
  const [part = ''] = late.progress.partialFiles;
  expect(tree(at('to'))).toEqual({ file: 'first', [basename(part)]: 'new' });
});

test('small files are written side by side, and each has its own fate', async () => {
  const names = Array.from({ length: 40 }, (_, index) => String(index + 10));
  for (const name of names) writeFileSync(at(`from/${name}`), name);
  /** When many are about to be written. */
  const during = (act: () => void) => {
    let isDone = false;
    return ({ partialFiles }: LocalTransferProgress) => {
      if (!isDone && partialFiles.length > 10) act();
      isDone ||= partialFiles.length > 10;
    };
  };
  const canceling = new AbortController();
  const canceled = await run({}, { signal: canceling.signal, onReport: during(() => canceling.abort()) });
  // Only the one whose turn it was.
  const left = readdirSync(at('to/from')).filter((name) => !names.includes(name));
  expect(left).toHaveLength(1);
  expect(canceled).toMatchObject({
    state: 'canceled',
    progress: { partialFiles: [at('to/from'), at(`to/from/${left[0]}`)] },
  });
  rmSync(at('to/from'), { recursive: true });

  const onReport = during(() => {
    writeFileSync(at('from/11'), 'changed');
    writeFileSync(at('to/from/13'), 'theirs');
  });
  const { progress, questions } = await run({}, { answer: 'skip', onReport });
  const isBad = ({ errorCode }: LocalTransferItem) => errorCode !== null;
  expect(progress.items.filter(isBad).map((item) => [basename(item.sourcePath), item.errorCode])).toEqual([
    ['11', 'LOCAL_TRANSFER_SOURCE_CHANGED'],
    ['from', 'LOCAL_TRANSFER_SOURCE_CHANGED'],
  ]);
  expect(questions).toMatchObject([{ targetPath: at('to/from/13') }]);
  const copied = names.filter((name) => name !== '11');
  const texts = copied.map((name) => [name, name === '13' ? 'theirs' : name]);
  expect(tree(at('to/from'))).toEqual(Object.fromEntries(texts));
  expect(progress.partialFiles).toEqual([at('to/from')]);
});

test('a cancel leaves the source, and the half copy where the task says', async () => {
  writeFileSync(at('from/file'), Buffer.alloc(64 * 1024 * 1024));
  const canceling = new AbortController();
  const onReport = ({ completedBytes }: LocalTransferProgress) => {
    if (completedBytes > 0) canceling.abort();
  };
  const sourcePaths = [at('from/file')];
  const watch = { onReport, signal: canceling.signal };
  const { state, progress } = await run({ sourcePaths, targetPath: away, operation: 'move' }, watch);
  expect([state, progress.items[0]?.status, progress.partialFiles.length]).toEqual([
    'canceled',
    'partial',
    1,
  ]);
  expect(lstatSync(progress.partialFiles[0] ?? '').size).toBe(progress.completedBytes);
  expect(readdirSync(at('from'))).toEqual(['file']);
});

test('a full disk keeps its older file', async ({ skip }) => {
  skip(!canMount(), 'only who may mount has a small disk');
  const disk = smallDisk();
  try {
    writeFileSync(join(disk.path, 'file'), 'old');
    writeFileSync(at('from/file'), Buffer.alloc(100_000));
    expect(
      await run({ sourcePaths: [at('from/file')], conflictPolicy: 'overwrite', targetPath: disk.path }),
    ).toMatchObject({ state: 'failed', errorCode: 'LOCAL_TRANSFER_NO_SPACE' });
    expect(readdirSync(disk.path)).toEqual(['file']);
    expect(readFileSync(join(disk.path, 'file'), 'utf8')).toBe('old');
  } finally {
    disk.end();
  }
});

test('a cancel that comes ahead of the first file is a cancel, and no failure', async () => {
  writeFileSync(at('from/file'), 'text');
  const canceling = new AbortController();
  const canceled = run({}, { signal: canceling.signal });
  canceling.abort();
  expect(await canceled).toMatchObject({ state: 'canceled', errorCode: 'LOCAL_OPERATION_CANCELED' });
  expect(tree(at('to'))).toEqual({});
});
