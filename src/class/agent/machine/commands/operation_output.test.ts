/*
 * Drives the output store through writers and paged reads, on a clock that the tests move by hand.
 * Each test begins operations for an owner, appends text and then reads as the same or another
 * reader. Together they pin down how pages are cut, what is dropped when limits are reached, when
 * output expires and who may read it.
 */
import { expect, test } from 'vitest';
import { LocalOperationOutputStore } from './operation_output';

const MINUTE = 60_000;
const reader = { ownerKey: 'page', deviceId: 'here' };
const owner = (operationId: string, fields = {}) => ({
  ...reader,
  runId: 'run',
  operationId,
  authorizationEpoch: 1,
  ...fields,
});

function openStore() {
  // The store reads the time through this object, so adding to `now` moves it on without waiting.
  // Starting at 1000, an output finished at once expires at 61,000.
  const clock = { now: 1000 };
  const store = new LocalOperationOutputStore(() => clock.now);
  const read = (operationId: string, fields = {}, by = reader) =>
    store.read({ runId: 'run', operationId, afterSequence: 0, ...fields }, by);
  return { clock, store, read };
}

test('pages hold whole characters and lead to the end', () => {
  const { store, read } = openStore();
  const writer = store.begin(owner('a'));
  writer.append('stdout', '😀'.repeat(2500));
  writer.append('stderr', '');
  writer.append('stderr', '完成');
  writer.finish();
  const texts: string[] = [];
  let next = 0;
  for (let hasMore = true; hasMore; ) {
    const page = read('a', { afterSequence: next, limitChars: 1024 });
    texts.push(page.chunks.map(({ text }) => text).join(''));
    expect(page).toMatchObject({ finished: true, truncated: false, expiresAt: 1000 + MINUTE });
    ({ hasMore, nextSequence: next } = page);
  }
  // Limits count whole characters, not UTF-16 units: 2500 emoji fill two pages of 1024 and leave
  // 452, and the last page has room for the two characters of stderr as well.
  expect(texts).toEqual(['😀'.repeat(1024), '😀'.repeat(1024), `${'😀'.repeat(452)}完成`]);
  expect(read('a', { afterSequence: next })).toMatchObject({
    chunks: [],
    nextSequence: next,
    hasMore: false,
  });
});

test('an operation that prints too much keeps its end', () => {
  const { store, read } = openStore();
  const writer = store.begin(owner('a'));
  writer.append('stdout', '😀'.repeat(70_000));
  const page = read('a', { limitChars: 65_536 });
  // 70,000 emoji make 68 chunks of 1024 and one of 368, so the last sequence is 69. The five
  // oldest are gone; 64 remain. Each emoji has a length of 2, hence the division.
  expect(page.chunks.map(({ text }) => text.length / 2)).toEqual([...new Array(63).fill(1024), 368]);
  expect(page).toMatchObject({ truncated: true, hasMore: false, nextSequence: 69 });
  // Tiny chunks are limited by number too: of 4097 appends, no more than 4096 chunks can be read.
  for (let count = 0; count < 4097; count += 1) writer.append('stdout', 'x');
  expect(read('a', { limitChars: 65_536 }).chunks).toHaveLength(4096);
});

test('a device that prints too much loses what is oldest, and no other device does', () => {
  const { store, read } = openStore();
  const full = 'x'.repeat(256 * 1024);
  const first = store.begin(owner('first'));
  first.append('stdout', full);
  first.finish();
  store.begin(owner('elsewhere', { deviceId: 'there' })).append('stdout', 'unchanged');
  // These 32 outputs come to 8,388,608 characters on one device. With `first` that is too much, so
  // `first` is emptied, though it can still be read, while `0` stays whole.
  for (let count = 0; count < 32; count += 1) store.begin(owner(`${count}`)).append('stdout', full);
  expect(read('first')).toMatchObject({ truncated: true, chunks: [], hasMore: false });
  expect(read('0').truncated).toBe(false);
  const elsewhere = read('elsewhere', {}, { ...reader, deviceId: 'there' });
  expect(elsewhere.chunks).toEqual([{ sequence: 1, stream: 'stdout', text: 'unchanged' }]);
});

test('output goes a minute after the end, and a late writer brings nothing back', () => {
  const { clock, store, read } = openStore();
  const writer = store.begin(owner('a'));
  expect(read('a').expiresAt).toBeNull();
  writer.finish(true);
  clock.now += MINUTE - 1;
  // A second `finish` doesn't prolong the minute: the expiry stays at 61,000, and the text
  // appended after the end is left out.
  writer.finish();
  writer.append('stdout', 'late');
  expect(read('a')).toMatchObject({ truncated: true, chunks: [], expiresAt: 1000 + MINUTE });
  // The clock now equals `expiresAt`, which already counts as expired.
  clock.now += 1;
  expect(() => read('a')).toThrow('LOCAL_AGENT_OUTPUT_EXPIRED');
  // The same id begins afresh, and the old writer must neither add to the new output nor finish
  // it.
  store.begin(owner('a'));
  writer.append('stdout', 'late');
  writer.finish();
  expect(read('a')).toMatchObject({ chunks: [], finished: false });
});

// The last value tells whether the output of an unrelated page, device and run goes as well, which
// only `clear` brings about.
test.each<[string, (store: LocalOperationOutputStore) => void, boolean]>([
  ['page', (store) => store.dropOwner('page'), false],
  ['device', (store) => store.dropDevice('here'), false],
  ['run', (store) => store.dropRun('run'), false],
  ['program', (store) => store.clear(), true],
])('output goes at once with its %s', (_, drop, isAllGone) => {
  const { store, read } = openStore();
  const writer = store.begin(owner('a'));
  const other = { ownerKey: 'other', deviceId: 'other' };
  store.begin(owner('b', { ...other, runId: 'other' }));
  drop(store);
  writer.append('stdout', 'late');
  expect(() => read('a')).toThrow('LOCAL_AGENT_OUTPUT_EXPIRED');
  const isOtherGone = () => {
    try {
      return !read('b', { runId: 'other' }, other);
    } catch {
      return true;
    }
  };
  expect(isOtherGone()).toBe(isAllGone);
});

test('of too many operations a finished one makes room, never a running one', () => {
  const { store, read } = openStore();
  const writers = Array.from({ length: 512 }, (_, index) => store.begin(owner(`${index}`)));
  // The store is full here, yet a repeated id is reported as a conflict and not as the limit.
  expect(() => store.begin(owner('0'))).toThrow('LOCAL_AGENT_REQUEST_CONFLICT');
  expect(() => store.begin(owner('next'))).toThrow('LOCAL_AGENT_LIMIT_EXCEEDED');
  writers[7]?.finish();
  store.begin(owner('next'));
  // The clock hasn't moved, so it was the need for room that removed 7, not its age.
  expect(() => read('7')).toThrow('LOCAL_AGENT_OUTPUT_EXPIRED');
  expect(read('0').finished).toBe(false);
});

// The limits tried lie just outside 1024 to 65,536. In the last row both the run id and the reader
// are wrong, and the input error is the one reported.
test.each([
  ['LOCAL_AGENT_CALLER_INVALID', {}, { ownerKey: 'other' }],
  ['LOCAL_AGENT_CALLER_INVALID', {}, { deviceId: 'other' }],
  ['LOCAL_AGENT_INVALID_INPUT', { limitChars: 1023 }, {}],
  ['LOCAL_AGENT_INVALID_INPUT', { limitChars: 65_537 }, {}],
  ['LOCAL_AGENT_INVALID_INPUT', { afterSequence: -1 }, {}],
  ['LOCAL_AGENT_INVALID_INPUT', { runId: '' }, { ownerKey: 'other' }],
])('reading is refused with %s for %j by %j', (code, fields, by) => {
  const { store, read } = openStore();
  store.begin(owner('a'));
  expect(() => read('a', fields, { ...reader, ...by })).toThrow(code);
});
