/*
 * Runs the client against a Map in place of the browser's storage and a fake main process that can
 * be switched off. Loading the module anew drops what a page holds in memory, while the Map and
 * the fake's list remain, so a test can tell what survives a reload.
 */
import { beforeEach, expect, test, vi } from 'vitest';

const LIST = 'kv-terminal-recent-connections';
const REMOVALS = 'kv-terminal-recent-connection-removals';

const storage = new Map<string, string>();
vi.stubGlobal('localStorage', {
  getItem: (key: string) => storage.get(key) ?? null,
  setItem: (key: string, text: string) => storage.set(key, text),
  removeItem: (key: string) => storage.delete(key),
});

/** Stands in for the main process with its own list. While it is down, every call fails. */
const main = { ids: [] as string[], isDown: false };
/**
 * `isDown` is read when a call runs, and `work` is skipped while it is set, so a failed call
 * leaves `ids` untouched.
 */
function answer<T>(work: () => T) {
  return async () => (main.isDown ? { ok: false, error: '' } : { ok: true, data: work() });
}
const service = {
  list: answer(() => ({ ids: main.ids })),
  record: (_: string, id: string) =>
    answer(() => {
      main.ids = [id, ...main.ids.filter((one) => one !== id)];
      return { changed: true };
    })(),
  remove: (_: string, id: string) =>
    answer(() => {
      main.ids = main.ids.filter((one) => one !== id);
      return { changed: true };
    })(),
  migrate: (_: string, ids: string[]) =>
    answer(() => {
      // Ids already known keep their place and the others follow: `a, b` with `new, old` gives `a,
      // b, new, old`.
      main.ids = [...new Set([...main.ids, ...ids])];
      return { ids: main.ids, changed: true };
    })(),
};

/** Loads the module anew, as a reloaded page does. */
async function openPage(isServed = true) {
  // Without this the import would return the module already loaded, with its ids and removals
  // still in memory.
  vi.resetModules();
  vi.stubGlobal('window', isServed ? { recentConnections: service } : {});
  return (await import('./recent_connections')).RecentConnectionsClient;
}

beforeEach(() => {
  storage.clear();
  Object.assign(main, { ids: ['a', 'b'], isDown: false });
});

test.each([
  [
    'the readable part, by time',
    JSON.stringify([
      { id: 'old', connectedAt: 1 },
      { id: 'new', connectedAt: 2 },
      { id: 'odd', connectedAt: 3, more: true },
      { id: 'early', connectedAt: -1 },
      { id: 'x'.repeat(257), connectedAt: 4 },
    ]),
    ['a', 'b', 'new', 'old'],
  ],
  ['nothing of what is damaged', '[{', ['a', 'b']],
])('the list of an earlier release is handed over once: %s', async (_, text, ids) => {
  storage.set(LIST, text);
  const page = await openPage();
  expect(await page.list('terminal')).toEqual(ids);
  expect([storage.size, main.ids]).toEqual([0, ids]);
});

test('while the main process fails the page remembers, and a removal stays one', async () => {
  const page = await openPage();
  expect(await page.list('terminal')).toEqual(['a', 'b']);
  main.isDown = true;
  // Neither call is awaited: the client queues them, so the list below waits for both. The removal
  // stores `b` alone, then the record puts `c` before it.
  void page.remove('terminal', 'a');
  void page.record('terminal', 'c');
  void page.record('terminal', '  ');
  expect(await page.list('terminal')).toEqual(['c', 'b']);
  expect(await (await openPage()).list('terminal')).toEqual(['c', 'b']);

  // Connecting again undoes the removal.
  const later = await openPage();
  await later.remove('terminal', 'b');
  await later.record('terminal', 'b');
  expect(storage.get(REMOVALS)).toBe('["a"]');
  main.isDown = false;
  // The handover first removes `a`, which leaves `b`, then migrates `b, c`. Each storage key is
  // cleared once the main process has confirmed its part.
  expect(await later.list('terminal')).toEqual(['b', 'c']);
  expect(storage.size).toBe(0);
});

test('without the service the page keeps the list itself', async () => {
  const page = await openPage(false);
  await page.record('terminal', 'x');
  // Both records can fall in the same millisecond; sorting by time is stable, so the stored order
  // `y, x` holds.
  await page.record('terminal', 'y');
  expect(await page.list('terminal')).toEqual(['y', 'x']);
  expect(await page.list('ftp')).toEqual([]);
  expect(JSON.parse(storage.get(LIST) ?? '')).toMatchObject([{ id: 'y' }, { id: 'x' }]);
});
