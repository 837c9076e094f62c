// Folders of this machine, as the page gets them, beside the system's own tools.
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startMeasuredProgram } from './measured_program';
import { compare } from './report';

const ROUNDS = 15;
const ENTRIES = 10_000;
/**
 * 200 folders of 100 files make the 20,000 that are searched.
 */
const FOLDERS = 200;
const FILES_EACH = 100;
const LINE = 'The quick brown fox jumps over the lazy dog, 0123456789 times and more.\n';

const home = mkdtempSync(join(tmpdir(), 'kv-bench-'));
const large = join(home, 'large');
mkdirSync(large);
for (let number = 0; number < ENTRIES; number++) writeFileSync(join(large, `file-${number}.txt`), LINE);
const tree = join(home, 'tree');
// File 1234 goes to `tree/4/34`. As 200 is a multiple of 10, a folder's number fixes the one above
// it, so there are exactly 200 of them. The first 200 files meet each folder once, which is why
// only they create one.
for (let number = 0; number < FOLDERS * FILES_EACH; number++) {
  const folder = join(tree, String(number % 10), String(number % FOLDERS));
  if (number < FOLDERS) mkdirSync(folder, { recursive: true });
  // Every fiftieth file ends with the word, which makes 400 of 20,000. It stands after 50 other
  // lines, so a file has to be read to its end to find it.
  writeFileSync(join(folder, `${number}.txt`), LINE.repeat(50) + (number % 50 === 0 ? 'needle\n' : ''));
}

const program = await startMeasuredProgram();

async function timeTool(command: string, ...args: string[]): Promise<number> {
  const start = performance.now();
  const tool = spawn(command, args, { stdio: ['ignore', 'pipe', 'inherit'] });
  // The output is read and dropped. Left alone it would fill the pipe, and the tool would stand
  // still before its end.
  tool.stdout.resume();
  await new Promise((ended) => tool.once('close', ended));
  return performance.now() - start;
}

const timeListing = (path: string) =>
  program.run(async (path) => {
    const start = performance.now();
    const first = { path, filter: '', requestId: crypto.randomUUID() };
    // The list comes in parts. Each answer with a cursor leads to a request for the next part
    // under the same id, and the one without a cursor is the end, so the time covers the whole
    // folder.
    for (let request: typeof first & { cursor?: string } = first; ; ) {
      const answer = await window.localFile.list(request);
      if (!answer.ok) throw new Error(String(answer.code));
      if (!answer.data.cursor) return performance.now() - start;
      request = { ...first, cursor: answer.data.cursor };
    }
  }, path);

const timeSearch = (path: string) =>
  program.run(async (path) => {
    const start = performance.now();
    // Listens before the search is asked for, so a quick end is not missed. Any event but progress
    // counts as the end, whatever search it belongs to, so one search at a time may run.
    const ended = new Promise<number>((done) => {
      const stop = window.local_file_search_callbacks.on(({ type, matched }) => {
        if (type === 'progress') return;
        stop();
        done(matched);
      });
    });
    const choice = { mode: 'content', caseSensitive: false, pattern: '', includeHidden: false } as const;
    // The limit of 5000 lies well above the 400 files that match, so it does not cut the search
    // short.
    const limits = { maxDepth: 12, concurrency: 4, resultLimit: 5000 };
    const request = { requestId: crypto.randomUUID(), path, query: 'needle', ...choice, ...limits };
    const answer = await window.localFile.search(request);
    if (!answer.ok) throw new Error(String(answer.code));
    // A search that ends early would look fast, so a wrong count ends the benchmark.
    if ((await ended) !== 400) throw new Error('It has not found them all.');
    return performance.now() - start;
  }, path);

// The program is stopped and the files are removed even when a round throws.
try {
  const times = { listing: [] as number[], ls: [] as number[], search: [] as number[], grep: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    times.listing.push(await timeListing(large));
    times.ls.push(await timeTool('ls', '-l', large));
    times.search.push(await timeSearch(tree));
    times.grep.push(await timeTool('grep', '-r', 'needle', tree));
  }
  compare('10,000 entries listed, to `ls -l`', times.listing, times.ls, 'at most 3');
  compare('A word searched in 20,000 files, to `grep -r`', times.search, times.grep, 'at most 6');
} finally {
  await program.stop();
  rmSync(home, { recursive: true });
}
