/*
 * Checks how useLocalDirectory handles folders that are slow to read, overlap or fail. A stubbed
 * window.localFile keeps each list request in calls, and a test answers it when it likes, so
 * readings can finish in any order. Requests are recorded as soon as they are made, which lets a
 * test look at the newest one without waiting. The stub, the list of calls and the directory are
 * set up anew before each test, while the effect scope and the cancel mock are shared by all of
 * them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import type { LocalFileListBatch, LocalFileListRequest } from '../../types/local_file';
import type { ServiceResult } from '../../types/service_result';
import { type LocalDirectory, useLocalDirectory } from './use_local_directory';

type Answer = ServiceResult<LocalFileListBatch>;
/**
 * One request that was made, with the means to answer it later. Until answer is called, the
 * reading that made it stays pending.
 */
interface Call {
  request: LocalFileListRequest;
  answer(result: Answer): Promise<void>;
}

let calls: Call[];
/**
 * Created once for all tests, so its record of calls has to be cleared before each of them.
 */
const canceled = vi.fn(async () => ({ ok: true }));
let directory: LocalDirectory;
/**
 * Gives onScopeDispose in useLocalDirectory an active scope to register with, as there is no
 * component here. The tests don't stop it, so the disposal hook doesn't run.
 */
const scope = effectScope();

beforeEach(() => {
  calls = [];
  canceled.mockClear();
  const list = (request: LocalFileListRequest) =>
    new Promise<Answer>((done) => {
      // Settles this one request, then waits for a timer turn. By then the promise callbacks that
      // were queued have run, so list has shown the batch or asked for the next one before the
      // test goes on.
      const answer = async (result: Answer) => {
        done(result);
        await new Promise((turn) => setTimeout(turn));
      };
      // A promise runs its executor at once, so the request is in calls by the time that list
      // returns its promise.
      calls.push({ request, answer });
    });
  vi.stubGlobal('window', { localFile: { list, cancelList: canceled } });
  // The cast is needed because run is typed as possibly undefined, which it returns for a scope
  // that was stopped.
  directory = scope.run(useLocalDirectory) as LocalDirectory;
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Builds a successful answer: batch('/home', ['one']) has one entry with the path /home/one. A
 * cursor means that more follows, and makes list ask again; without one the batch is the last.
 */
function batch(path: string, names: string[], cursor: string | null = null): Answer {
  // The entries have only a path and a name, hence the cast.
  const entries = names.map(
    (name) => ({ path: `${path}/${name}`, name }) as LocalFileListBatch['entries'][0],
  );
  // The reading loop goes by cursor alone; done is only kept consistent with it.
  const rest = { requestId: '', parentPath: '/', warnings: [], done: cursor === null, cursor };
  return { ok: true, data: { path, entries, ...rest } };
}

/**
 * Opens a folder and answers its request with a single last batch, so the folder is on screen and
 * in the history afterwards.
 */
async function visit(path: string): Promise<void> {
  // Not awaited, since the promise settles only after the answer on the next line.
  void directory.list(path, '');
  await calls.at(-1)?.answer(batch(path, ['file']));
}

const shown = () => directory.listed.value.entries.map(({ name }) => name);

test('of folders opened in quick succession only the last one shows, and is gone back from', async () => {
  await visit('/home');
  for (const path of ['/a', '/b', '/c']) void directory.list(path, '');
  // The first call belongs to /home, which was answered already.
  const [, a, b, c] = calls;
  await c?.answer(batch('/c', ['last']));
  await a?.answer(batch('/a', ['late']));
  // This late batch has a cursor, so a reading that wasn't dropped would also ask for a further
  // one, and the last request would no longer be the one that goBy makes.
  await b?.answer(batch('/b', ['late'], 'more'));
  expect([directory.listed.value.path, shown()]).toEqual(['/c', ['last']]);
  // Each new list cancels the reading before it: /b cancels /a, and /c cancels /b. Neither /home
  // nor /c is among them, as both were read to the end.
  expect(canceled.mock.calls).toEqual([[a?.request.requestId], [b?.request.requestId]]);
  // The way back leads to /home because /a and /b were never shown, and only folders that are
  // shown enter the history.
  void directory.goBy(-1, '');
  expect(calls.at(-1)?.request.path).toBe('/home');
});

test('a folder that is read again keeps what shows until it can be replaced whole', async () => {
  void directory.list('/home', '');
  // The first batch of a new folder shows at once, whatever the interval between updates, because
  // nothing of it was shown before.
  await calls[0]?.answer(batch('/home', ['one'], 'more'));
  expect(shown()).toEqual(['one']);
  await calls[1]?.answer(batch('/home', ['two']));
  expect(shown()).toEqual(['one', 'two']);

  // Path and filter equal those on screen, so this counts as a refresh: batches are gathered, and
  // replace the list only after the last one.
  void directory.list('/home', '');
  await calls[2]?.answer(batch('/home', ['one'], 'more'));
  expect(shown()).toEqual(['one', 'two']);
  // The second batch fails, so the gathered first one is dropped. The two old files stay, and only
  // the error tells that the refresh didn't work.
  await calls[3]?.answer({ ok: false, error: '', code: 'LOCAL_FILE_CHANGED' });
  expect([shown(), directory.state.error]).toEqual([['one', 'two'], 'LOCAL_FILE_CHANGED']);
});

test('the way back holds a hundred folders, and a new way drops what lay ahead', async () => {
  // Opens 101 folders, /0 to /100, one more than the history holds, so /0 falls out.
  for (let at = 0; at <= 100; at += 1) await visit(`/${at}`);
  // Takes 99 steps back, from /100 to /1. Each is answered before the next, so that each starts
  // from a folder that is on screen.
  for (let at = 99; at >= 1; at -= 1) {
    void directory.goBy(-1, '');
    await calls.at(-1)?.answer(batch(`/${at}`, []));
  }
  // At /1 there is nothing further back, which shows that /0 is gone, while /2 to /100 still lie
  // ahead.
  expect([directory.canGoBack.value, directory.canGoForward.value]).toEqual([false, true]);
  // Opened by its path and not by a step, so it comes right after /1 and takes the place of all
  // that lay ahead.
  await visit('/other');
  expect([directory.canGoBack.value, directory.canGoForward.value]).toEqual([true, false]);
});

test('back, pressed twice while folders are slow to read, leads two folders back', async () => {
  for (const path of ['/a', '/b', '/c']) await visit(path);
  void directory.goBy(-1, '');
  // The reading of /b that the first press began is still pending. Its place in the history is
  // where this step starts, so it leads to /a; a step counted from /c, which is still on screen,
  // would ask for /b again.
  void directory.goBy(-1, '');
  await calls.at(-1)?.answer(batch('/a', []));
  expect([directory.listed.value.path, directory.canGoBack.value]).toEqual(['/a', false]);
});

// Each row has the end of the test's title, the way in which the waiting ends, and what arrive
// then returns.
test.each<[end: string, leave: () => unknown, hasArrived: boolean]>([
  ['when it shows', () => calls.at(-1)?.answer(batch('/slow', [])), true],
  ['in vain when it is stopped', () => directory.stop(), false],
  ['in vain when somebody goes elsewhere', () => visit('/other'), false],
])('whoever waits for a slow folder has waited %s', async (_, leave, hasArrived) => {
  await visit('/home');
  void directory.list('/slow', '');
  // Has to come before leave, because arrive notes at once which reading it waits for. After a
  // stop nothing would be loading, and it would return true without waiting.
  const arrival = directory.arrive();
  // Going elsewhere also ends with a folder on screen, but it comes from another reading than the
  // awaited one, so arrive still returns false.
  await leave();
  expect(await arrival).toBe(hasArrived);
});
