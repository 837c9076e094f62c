/*
 * Lists and searches real folders through window.localFile in the page, where the sizes, changes
 * and permissions are made from here with node:fs. One program serves every test; its home lies in
 * a temporary folder, and each test that needs files makes its own folder beside that home. As
 * root the program is started under an unprivileged account, since otherwise no file would be
 * closed to it.
 */
import { chownSync, mkdirSync, mkdtempSync, realpathSync, unlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { LocalFileSearchEvent } from '../../src/types/local_file_search';
import { removeFolder } from '../remove_folder';
import { type Program, startProgram } from './program';

let folder = '';
let program: Program;

/** To root nothing is refused. */
const isRoot = process.getuid?.() === 0;
const NOBODY = 65_534;
const AS_NOBODY = ['setpriv', `--reuid=${NOBODY}`, `--regid=${NOBODY}`, '--clear-groups', '--'];

beforeAll(async () => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-files-')));
  const home = join(folder, 'home');
  mkdirSync(home);
  // Both need the new owner: mkdtemp lets only the owner into the outer folder, and the home lies
  // within it.
  if (isRoot) for (const path of [folder, home]) chownSync(path, NOBODY, NOBODY);
  program = await startProgram({ home, ...(isRoot && { through: AS_NOBODY }) });
});
afterAll(async () => {
  await program.stop();
  removeFolder(folder);
});

/** Reads a whole folder as the page does. */
const list = (path: string, filter = '') =>
  program.page.evaluate(
    async ([path, filter]) => {
      const first = { path, filter, requestId: crypto.randomUUID() };
      const names: string[] = [];
      const codes: string[] = [];
      let longest = 0;
      // Goes from page to page. Each request repeats the first one, identifier included, and adds
      // the cursor of the last answer; an answer without a cursor ends the loop.
      for (let request: typeof first & { cursor?: string } = first; ; ) {
        const start = performance.now();
        const answer = await window.localFile.list(request);
        longest = Math.max(longest, performance.now() - start);
        // A refusal in the middle keeps the names read so far and puts its code last.
        if (!answer.ok) return { names, codes: [...codes, String(answer.code)], longest };
        names.push(...answer.data.entries.map(({ name }) => name));
        codes.push(...answer.data.warnings.map(({ code }) => code));
        if (!answer.data.cursor) return { names, codes, longest };
        request = { ...first, cursor: answer.data.cursor };
      }
    },
    [path, filter] as const,
  );

test('100,000 files are listed up to the limit, and a filter finds one among them', async () => {
  const large = join(folder, 'large');
  mkdirSync(large);
  for (let number = 0; number < 100_000; number++) writeFileSync(join(large, `file-${number}`), '');
  const { names, codes } = await list(large);
  // Counted as a set, so a name that came twice could not make up for a missing one.
  expect(new Set(names).size).toBe(10_000);
  expect(codes).toEqual(['LOCAL_RESOURCE_LIMIT']);
  // Matches file-5432 and file-54320 to file-54329, which makes 11. Capitals in the filter make no
  // difference, and the limit of 10,000 does not hide the matches.
  expect((await list(large, 'FILE-5432')).names).toHaveLength(11);
});

test('a folder whose files come and go while it is listed shows each that stays once', async () => {
  const busy = join(folder, 'busy');
  mkdirSync(busy);
  const stays = Array.from({ length: 2000 }, (_, number) => `stays-${number}`);
  for (const name of stays) writeFileSync(join(busy, name), '');
  let count = 0;
  // Runs between the steps of the lists that are awaited below. From tick 21 on it also removes
  // the file written twenty ticks before, so tick 21 removes passes-1.
  const changing = setInterval(() => {
    writeFileSync(join(busy, `passes-${count}`), '');
    if (count > 20) unlinkSync(join(busy, `passes-${count - 20}`));
    count += 1;
  }, 0);
  // However quick a list is, some of them meet changes.
  while (count < 100) {
    const { names } = await list(busy);
    // Arrays are compared, not sets, so a name that is missing fails as well as one that is listed
    // twice. The passing files may appear or not.
    expect(names.filter((name) => name.startsWith('stays')).sort()).toEqual(stays.sort());
  }
  clearInterval(changing);
});

test('what the person may not read is shown as such, and searched by nobody', async () => {
  const shut = join(folder, 'shut');
  mkdirSync(join(shut, 'inner'), { recursive: true });
  writeFileSync(join(shut, 'open'), 'needle');
  // Mode 0 shuts out the owner too, though not root.
  writeFileSync(join(shut, 'closed'), 'needle', { mode: 0 });
  writeFileSync(join(shut, 'inner/file'), 'needle');
  expect((await list(shut)).codes).toEqual(['LOCAL_FILE_PERMISSION_DENIED']);
  const events = await program.page.evaluate(async (path) => {
    const heard: LocalFileSearchEvent[] = [];
    // The listener is in place before the search starts, so no event is lost. The first event that
    // is no progress report ends the wait.
    const ended = new Promise<void>((done) => {
      window.local_file_search_callbacks.on((event) => {
        heard.push(event);
        if (event.type !== 'progress') done();
      });
    });
    const choice = { mode: 'content', caseSensitive: true, pattern: '', includeHidden: false } as const;
    const limits = { maxDepth: 12, concurrency: 4, resultLimit: 500 };
    const request = { requestId: crypto.randomUUID(), path, query: 'needle', ...choice, ...limits };
    await window.localFile.search(request);
    await ended;
    return heard;
  }, shut);
  // Matches may be spread over several events, so they are gathered from each of them. The closed
  // file is missing here and turns up as an issue of the last event.
  expect(events.flatMap(({ results }) => results.map(({ relativePath }) => relativePath)).sort()).toEqual([
    'inner/file',
    'open',
  ]);
  const issue = { path: join(shut, 'closed'), code: 'LOCAL_FILE_PERMISSION_DENIED' };
  expect(events.at(-1)).toMatchObject({ type: 'completed', issues: [issue] });
});

test('a person starts from home, from the root and from every mounted disk', async () => {
  const answer = await program.page.evaluate(() => window.localFile.getLocations());
  expect(answer).toMatchObject({ ok: true, data: { homePath: program.home, platform: 'linux' } });
  const roots = answer.ok ? answer.data.roots.map(({ kind, path }) => `${kind} ${path}`) : [];
  expect(roots.slice(0, 2)).toEqual([`home ${program.home}`, 'root /']);
  // Linux has /proc mounted as a file system of its own, so a mount is there to be found without
  // preparing one.
  expect(roots).toContain('mount /proc');
});
