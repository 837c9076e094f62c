/*
 * Runs real searches over a temporary folder and checks what they report, then tests the name
 * patterns by themselves. Before each test a new LocalFileSearches is tied to two things the test
 * controls: pages, whose signals tell whether a page is still there, and events, which collects
 * whatever is emitted. find() starts a search with params() and waits in ended() for its last
 * event, so a test gets one event that holds all results. Tests that cancel or crowd searches call
 * search() directly and use ended() where they need the outcome.
 */
import { randomUUID } from 'node:crypto';
import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { canMount, hungFolder } from '../../../test/peers/bad_disks';
import { until } from '../../../test/peers/until';
import { bytesOfText } from '../../common/byte_names';
import { matchesPattern, parseNamePattern } from '../../local/name_pattern';
import type { LocalFileSearchEvent } from '../../types/local_file_search';
import { LocalFileSearches } from './search';

const owner = { webContentsId: 1, rendererGenerationId: 'one' };
const other = { webContentsId: 1, rendererGenerationId: 'two' };

let root = '';
let pages: Record<string, AbortController>;
let events: LocalFileSearchEvent[];
let searches: LocalFileSearches;

beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'kv-search-')));
  pages = { one: new AbortController(), two: new AbortController() };
  events = [];
  searches = new LocalFileSearches({
    // Must give the same signal object at each call for one page, since the searches tell pages
    // apart by comparing signals.
    callerSignal: ({ rendererGenerationId }) => pages[rendererGenerationId]?.signal as AbortSignal,
    emit: (event) => events.push(event),
  });
});
afterEach(() => {
  for (const page of Object.values(pages)) page.abort();
  rmSync(root, { recursive: true, force: true });
});

const at = (name: string) => join(root, name);
/**
 * Valid as it stands, so a test changes only the fields it is about. The id is new at each call,
 * because a page can't reuse the id of a running search.
 */
const params = (fields = {}) => ({
  requestId: randomUUID(),
  path: root,
  query: 'needle',
  mode: 'content',
  caseSensitive: false,
  pattern: '',
  maxDepth: 12,
  concurrency: 4,
  resultLimit: 500,
  includeHidden: false,
  ...fields,
});

/** Waits for the last event, and gives it with the results of all events. */
async function ended({ taskId }: { taskId: string }): Promise<LocalFileSearchEvent> {
  const own = () => events.filter((event) => event.taskId === taskId);
  await until(() => expect(own().at(-1)?.type).toMatch(/completed|failed|canceled/));
  const last = own().at(-1) as LocalFileSearchEvent;
  // Each task counts its events from 1 without a gap. An event holds only the results since the
  // one before it, so they are joined below.
  expect(own().map(({ sequence }) => sequence)).toEqual(own().map((_, index) => index + 1));
  return { ...last, results: own().flatMap(({ results }) => results) };
}
const find = (fields = {}) => ended(searches.search(owner, params(fields)));
const places = ({ results }: LocalFileSearchEvent) =>
  results.map(({ relativePath, line, column }) => [relativePath, line, column].join(':')).sort();

function plantTree(): void {
  mkdirSync(at('folder'));
  mkdirSync(at('node_modules'));
  for (const name of ['folder/inner.ts', 'node_modules/module.ts', '.hidden'])
    writeFileSync(at(name), 'needle');
  writeFileSync(at('binary.md'), '\0needle');
  writeFileSync(at('picture.png'), 'needle');
  writeFileSync(at('large.md'), 'needle');
  // One byte above 2 MiB, with the word at the very start, so only the length keeps it from being
  // found.
  truncateSync(at('large.md'), 2 * 1024 * 1024 + 1);
  writeFileSync(at('windows.ts'), 'intro\r\nNeedle中文\r\nneedle() needle()');
  writeFileSync(at('utf16.md'), Buffer.from('\ufeff针\nneedle', 'utf16le'));
  writeFileSync(at('name-needle.txt'), 'no match');
}

test('texts are searched in every encoding and line end; what is no text is counted', async () => {
  plantTree();
  // Depth 1 covers just the root's own entries, so 'folder' is counted under depth. The picture
  // and the .txt file don't fit the pattern and appear in none of the skipped counts.
  const shallow = await find({ pattern: '*.{ts,md}', maxDepth: 1 });
  expect(places(shallow)).toEqual(['utf16.md:2:1', 'windows.ts:2:1', 'windows.ts:3:1']);
  expect(shallow).toMatchObject({
    type: 'completed',
    matched: 3,
    issueCount: 0,
    truncated: null,
    skipped: { hidden: 1, dependency: 1, binary: 1, tooLarge: 1, symlink: 0, depth: 1 },
  });
  expect(shallow.results.find(({ line }) => line === 3)).toMatchObject({
    parentPath: root,
    name: 'windows.ts',
    kind: 'file',
    preview: 'needle() needle()',
  });
  expect(places(await find({ query: 'needle()', caseSensitive: true }))).toEqual(['windows.ts:3:1']);
  // Two lines of windows.ts and one each in utf16.md, folder/inner.ts and .hidden make 5;
  // node_modules and picture.png stay out.
  expect((await find({ includeHidden: true })).matched).toBe(5);
  const names = await find({ mode: 'name', query: 'NEEDLE' });
  expect(names.results).toMatchObject([{ name: 'name-needle.txt', line: null, preview: null }]);
  expect((await find({ mode: 'name', query: 'fold' })).results).toMatchObject([{ kind: 'directory' }]);
});

test('a name from an older system is found as it is shown, and a pattern fits it', async () => {
  // "配置.txt" in GBK.
  const old = Buffer.from('c5e4d6c32e747874', 'hex');
  // Joined as bytes, since a path given as a string would be written in UTF-8.
  writeFileSync(Buffer.concat([Buffer.from(`${root}/`), old]), 'needle');
  for (const fields of [{ mode: 'name', query: '配置.t' }, { pattern: '配*' }]) {
    const [result] = (await find(fields)).results;
    expect(bytesOfText(result?.name ?? '')).toEqual(old);
  }
});

test('a word is found in whatever encoding its file is, and shown in that', async () => {
  const words = [
    ['gbk', '营业时间', 'd3aad2b5cab1bce4'],
    ['latin', 'Öffnung', 'd666666e756e67'],
    ['big5', '許功蓋', 'b35ca55cbb5c'],
  ] as const;
  for (const [name, word, hex] of words) {
    writeFileSync(at(name), Buffer.from(`0a3c703e${hex}3a2039`, 'hex'));
    // The files of earlier rounds are still there, so each word must be found in its own file
    // alone. Lower case makes 'Öffnung' test that case is ignored beyond ASCII too.
    const found = await find({ query: word.toLowerCase() });
    expect(found.results, name).toMatchObject([{ name, line: 2, preview: `<p>${word}: 9` }]);
  }
  writeFileSync(at('log'), Buffer.from('e590afe58aa8e5a4b1e8b4a5e4b80a6e6565646c65', 'hex'));
  expect(places(await find())).toEqual(['log:2:1']);
});

test('a long line is cut around its place', async () => {
  writeFileSync(at('long'), `${'a'.repeat(500)}needle${'b'.repeat(500)}`);
  const [found] = (await find()).results;
  expect(found).toMatchObject({ column: 501 });
  // 80 characters before the place, the 6 of the word and 214 after it make 300.
  expect(found?.preview).toBe(`${'a'.repeat(80)}needle${'b'.repeat(214)}`);
});

test('nothing outside of the folder is told, while its folders are swapped for links', async () => {
  const outside = mkdtempSync(join(tmpdir(), 'kv-outside-'));
  for (let number = 0; number < 50; number++) writeFileSync(join(outside, `secret-${number}`), 'needle');
  try {
    symlinkSync(outside, at('link'));
    expect(await find()).toMatchObject({ matched: 0, skipped: { symlink: 1 } });
    unlinkSync(at('link'));
    for (let folder = 0; folder < 40; folder++) {
      mkdirSync(at(`${folder}`));
      for (let file = 0; file < 50; file++) writeFileSync(at(`${folder}/${file}`), 'needle');
    }
    let swapped = 0;
    // All four steps run in one callback, so no other code of this process sees a half-done swap,
    // but the search runs in a process of its own and can meet the link.
    const swapping = setInterval(() => {
      const folder = at(`${swapped % 40}`);
      renameSync(folder, at('aside'));
      symlinkSync(outside, folder);
      unlinkSync(folder);
      renameSync(at('aside'), folder);
      swapped += 1;
    }, 0);
    const all = [];
    // At least 40 swaps, so that each folder has been replaced by a link once.
    while (all.length < 5 || swapped < 40) all.push(await find({ resultLimit: 5000 }));
    clearInterval(swapping);
    expect(all.every(({ type }) => type === 'completed')).toBe(true);
    const names = all.flatMap(({ results }) => results.map(({ name }) => name));
    // Without this, searches that found nothing would pass the next check too.
    expect(names.length).toBeGreaterThan(0);
    expect(names.filter((name) => name.startsWith('secret'))).toEqual([]);
  } finally {
    rmSync(outside, { recursive: true });
  }
});

test('a search ends at its limits, and says which', async () => {
  writeFileSync(at('lines'), 'needle\n'.repeat(3000));
  expect(await find({ resultLimit: 120 })).toMatchObject({ matched: 120, truncated: 'results' });
  expect(events.every(({ results }) => results.length <= 50)).toBe(true);

  // Each link to the file counts with the whole length, though its beginning shows that it is no text.
  truncateSync(at('lines'), 0);
  truncateSync(at('lines'), 2 * 1024 * 1024);
  // With 'lines' itself, 129 names of 2 MiB count as 258 MiB, though there is only one file.
  for (let link = 0; link < 128; link++) linkSync(at('lines'), at(`${link}`));
  expect(await find()).toMatchObject({ type: 'completed', matched: 0, truncated: 'scan' });
});

test('a folder that can not be searched is named, and one that is none fails', async () => {
  writeFileSync(at('file'), 'needle');
  symlinkSync(root, at('link'));
  // These failures come as events and aren't thrown by search(). The linked folder is refused
  // although its target could be searched.
  for (const [path, errorCode] of [
    ['none', 'LOCAL_FILE_NOT_FOUND'],
    ['file', 'LOCAL_FILE_NOT_DIRECTORY'],
    ['link', 'LOCAL_FILE_UNSUPPORTED'],
  ] as const)
    expect(await find({ path: at(path) })).toMatchObject({ type: 'failed', errorCode });
});

test('requests are refused as a whole, and searches beyond their share', async () => {
  const refused = { code: 'LOCAL_REQUEST_INVALID' };
  const search = (fields = {}, who = owner) => searches.search(who, params(fields));
  const wrong = [
    { query: ' ' },
    { query: 'a\nb' },
    { maxDepth: 0 },
    { concurrency: 17 },
    { resultLimit: '50' },
    { mode: 'all' },
    { pattern: '../*' },
    { more: 1 },
  ];
  for (const fields of wrong) expect(() => search(fields)).toThrow(expect.objectContaining(refused));

  // Nothing is awaited before the first ended(), so both searches still count as running in all
  // the checks between.
  const requestId = randomUUID();
  const first = search({ requestId, concurrency: 8 });
  expect(() => search({ requestId: requestId.toUpperCase() })).toThrow('LOCAL_REQUEST_CONFLICT');
  // 8 + 9 is above the 16 for all pages together. Further down, 8 + 1 + 1 would fit, but a page
  // may run only two searches.
  expect(() => search({ concurrency: 9 }, other)).toThrow('LOCAL_RESOURCE_LIMIT');
  const second = search({ concurrency: 1 });
  expect(() => search({ concurrency: 1 })).toThrow('LOCAL_RESOURCE_LIMIT');
  expect(() => searches.cancelSearch(other, { requestId })).toThrow('LOCAL_CALLER_FORBIDDEN');
  const both = { requestId, taskId: first.taskId };
  expect(() => searches.cancelSearch(owner, both)).toThrow('LOCAL_REQUEST_INVALID');
  // Canceled before any news could arrive, so the last event shows nothing scanned.
  searches.cancelSearch(owner, { requestId });
  expect(await ended(first)).toMatchObject({ type: 'canceled', scanned: 0 });
  expect(await ended(second)).toMatchObject({ type: 'completed' });
  searches.cancelSearch(owner, { requestId });
});

test('a page that has gone hears nothing more, and a dead drive ends its search', async ({ skip }) => {
  skip(!canMount(), 'only root may mount');
  const hung = await hungFolder();
  try {
    const search = searches.search(owner, params({ path: hung.path }));
    searches.search(other, params({ path: hung.path }));
    pages.two?.abort();
    // After this time the search has long been given up, since it ends after five seconds of silence.
    setTimeout(() => hung.end(), 12_000);
    expect(await ended(search)).toMatchObject({ type: 'failed', errorCode: 'LOCAL_OPERATION_TIMEOUT' });
    // The search of the page that has gone told nothing, not even its end.
    expect(events).toHaveLength(1);
  } finally {
    hung.end();
  }
});

// A pattern must fit the whole name: 'abcd' fails '*a*b*c' for the 'd' left over. '?' stands for
// exactly one character, so 'name-.xt' is one short.
test.each<[pattern: string, fitting: string[], others: string[]]>([
  ['', ['anything', '.x'], []],
  ['*.{ts,md}', ['a.ts', 'b.c.md'], ['a.tsx', 'ts']],
  ['name-*.?xt', ['name-.txt', 'name-a.b.ext'], ['name.txt', 'name-.xt']],
  ['*a*b*c', ['abc', 'xaxbxbxc'], ['acb', 'abcd']],
])('the pattern %j', (pattern, fitting, others) => {
  // Braces give several patterns, '*.ts' and '*.md' for '*.{ts,md}', and one that fits is enough.
  const fits = (name: string) => parseNamePattern(pattern).some((one) => matchesPattern(name, one));
  expect(fitting.filter(fits)).toEqual(fitting);
  expect(others.filter(fits)).toEqual([]);
});

// The last pattern is well formed, but its six pairs multiply to 2^6 = 64 patterns.
test.each([
  '[a-z]',
  '*.{a,{b,c}}',
  '*.{a,b',
  '*.{a,}',
  '*.{a}',
  'a}',
  'a,b',
  '{a,b}{a,b}{a,b}{a,b}{a,b}{a,b}',
])('the pattern %j is refused', (pattern) =>
  expect(() => parseNamePattern(pattern)).toThrow('LOCAL_REQUEST_INVALID'),
);
