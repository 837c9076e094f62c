/*
 * Tries the device state and the layout against a document held in memory. Calling `open` again
 * over the same document stands for a restart: the new object has nothing cached and must parse
 * what was stored. Tests that compare with a fresh `open()` thus check the written record, and
 * those that go on with the same object check its memory. Failed writes are played by replacing
 * `set` for one call.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { LocalFilePreferences } from '../../types/local_file';
import { LocalFileDeviceState } from './device_state';
import { LocalFileLayout } from './layout';

/**
 * Copies values on their way in and out, so neither side can change the other's data through a
 * shared reference.
 */
const document = {
  values: new Map<string, unknown>(),
  get: <T>(key: string) => structuredClone(document.values.get(key)) as T,
  set: vi.fn((key: string, value: unknown) => void document.values.set(key, structuredClone(value))),
};
const open = (platform: 'linux' | 'win32' = 'linux') => new LocalFileDeviceState(document, platform);
const stored = () => document.values.get('localFile') as Record<string, unknown>;

// Clearing the mock resets its recorded calls but keeps its implementation, which the next test
// still needs.
beforeEach(() => {
  document.values.clear();
  document.set.mockClear();
});

test('a new device gets its defaults, written once; later changes are there after a start', () => {
  const state = open();
  const { preferences } = state.get();
  expect(preferences).toEqual({
    defaultView: 'list',
    showHidden: false,
    showExtensions: true,
    rememberDirectoryView: true,
    defaultDeleteMode: 'trash',
    searchDepth: 12,
    searchConcurrency: 4,
    searchResultLimit: 500,
  });
  // Comes from memory: the first `get` stored the defaults, so a second write here would break the
  // count of 1.
  state.get();
  expect(document.set).toHaveBeenCalledTimes(1);
  state.updatePreferences({ ...preferences, defaultDeleteMode: 'ask', searchDepth: 64 });
  expect(open().get().preferences).toMatchObject({ defaultDeleteMode: 'ask', searchDepth: 64 });
});

test.each<[string, Partial<Record<keyof LocalFilePreferences, unknown>>]>([
  ['a delete mode that never asks', { defaultDeleteMode: 'permanent' }],
  ['a depth of nothing', { searchDepth: 0 }],
  ['a number as text', { searchResultLimit: '500' }],
  ['half a worker', { searchConcurrency: 1.5 }],
  ['an unknown member', { sort: 'name' } as never],
])('%s is refused, and the preferences stay', (_, change) => {
  const state = open();
  const before = state.get();
  expect(() => state.updatePreferences({ ...before.preferences, ...change })).toThrow(
    'LOCAL_REQUEST_INVALID',
  );
  // A fresh object reads the document, so this also shows that the refused change wrote nothing.
  expect(open().get()).toEqual(before);
});

test('a record that is not valid is left as it is; one of an earlier version is read', () => {
  // Opening an empty document makes it store the defaults, which gives a whole record to damage.
  const valid = () => {
    open().get();
    return stored();
  };
  const favorite = { id: '5f0c7a52-0f56-4f3c-9c39-0d1f2a3b4c5d', path: '/a', name: 'a' };
  // The two favorites share an id but have different paths, so it is the check of ids that refuses
  // them and not the one of paths.
  const damaged = [
    null,
    {},
    [],
    { ...valid(), schemaVersion: 2 },
    { ...valid(), favorites: [favorite, { ...favorite, path: '/b' }] },
    { ...valid(), recentDirectories: [{ path: 'relative', visitedAt: 1 }] },
    { ...valid(), extra: 1 },
  ];
  document.set.mockClear();
  for (const value of damaged) {
    // Put in without a copy, so that `toBe` below fails even if an equal record were written back,
    // as `set` stores a clone.
    document.values.set('localFile', value);
    const state = open();
    expect(() => state.get()).toThrow('LOCAL_STATE_INVALID');
    expect(() => state.remember('/a')).toThrow('LOCAL_STATE_INVALID');
    expect(document.values.get('localFile')).toBe(value);
  }
  // Needed before `valid()`, which would otherwise read the last damaged record and throw.
  document.values.delete('localFile');
  const { defaultView, showHidden, showExtensions, rememberDirectoryView } = valid().preferences as Record<
    string,
    unknown
  >;
  const preferences = { defaultView, showHidden, showExtensions, rememberDirectoryView };
  document.values.set('localFile', { ...stored(), preferences });
  expect(open().get().preferences).toMatchObject({ searchDepth: 12, defaultDeleteMode: 'trash' });
});

test('a change that could not be written has not happened, but a new device can begin without', () => {
  // The code marks a full disk, which is forgiven for the first record alone. The second error
  // needs none, since a later change that fails is refused whatever the cause.
  document.set.mockImplementationOnce(() => {
    throw Object.assign(new Error('disk full'), { code: 'ENOSPC' });
  });
  const state = open();
  const before = state.get();
  document.set.mockImplementationOnce(() => {
    throw new Error('disk full');
  });
  expect(() => state.remember('/a')).toThrow('LOCAL_STATE_WRITE_FAILED');
  expect(state.get()).toEqual(before);
});

test('favourites are named, ordered and forgotten without touching their folders', () => {
  const state = open();
  state.addFavorite('/srv/www');
  state.addFavorite('/home', ' 家 ');
  expect(state.addFavorite('/home', 'again').favorites.map(({ name }) => name)).toEqual(['www', '家']);
  const [www, home] = state.get().favorites;
  // The id is sent in upper case and still has to find its favorite.
  const names = (offset: number, id = home?.id.toUpperCase()) =>
    state.moveFavorite({ id, offset }).favorites.map(({ name }) => name);
  expect(names(-1)).toEqual(['家', 'www']);
  expect(names(-1)).toEqual(['家', 'www']);
  expect(() => names(2)).toThrow('LOCAL_REQUEST_INVALID');
  state.renameFavorite({ id: www?.id, name: 'web' });
  state.removeFavorite(home?.id);
  // Removing an id that is gone succeeds quietly, whereas renaming it is an error.
  expect(state.removeFavorite(home?.id).favorites).toEqual([{ ...www, name: 'web' }]);
  expect(() => state.renameFavorite({ id: home?.id, name: 'x' })).toThrow('LOCAL_FILE_NOT_FOUND');
});

test.each([
  ['/', '/'],
  ['/a/one\ntwo', 'one two'],
  ['/a/   ', '/'],
  [`/a/${'长'.repeat(155)}`, '长'.repeat(128)],
])('the favourite %j is called %j, and keeps its path', (path, name) => {
  open().addFavorite(path);
  expect(open().get().favorites).toMatchObject([{ path, name }]);
});

test('the newest of 30 folders and the view of each are known, whatever the letter case on Windows', () => {
  const state = open('win32');
  for (let number = 1; number <= 35; number++) state.remember(`C:\\${number}`);
  // The list holds 35 down to 6 here. The same folder in another letter case moves to the front
  // with its new spelling and replaces the old entry, so the length stays 30.
  state.remember('c:\\10');
  const { recentDirectories, currentPath } = state.get();
  expect(currentPath).toBe('c:\\10');
  expect(recentDirectories).toHaveLength(30);
  expect(recentDirectories.slice(0, 2).map(({ path }) => path)).toEqual(['c:\\10', 'C:\\35']);
  state.setDirectoryView({ path: 'C:/Data', view: 'grid' });
  state.setDirectoryView({ path: 'c:\\data\\', view: 'compact' });
  const { preferences, directoryViews } = state.get();
  expect(directoryViews).toEqual([{ path: 'c:\\data', view: 'compact' }]);
  state.updatePreferences({ ...preferences, rememberDirectoryView: false });
  expect(state.setDirectoryView({ path: 'c:\\x', view: 'list' }).directoryViews).toEqual(directoryViews);
});

test('the layout keeps three exact values, and drops what an earlier version had stored beside them', () => {
  const layout = new LocalFileLayout(document);
  expect(layout.get()).toEqual({ position: 'right', sideWidth: 420, bottomHeight: 280 });
  const wide = { position: 'bottom', sideWidth: 760, bottomHeight: 180 };
  expect(layout.set(wide)).toEqual(wide);
  for (const change of [
    { position: 'top' },
    { sideWidth: 420.5 },
    { bottomHeight: 601 },
    { syncMode: 'off' },
  ])
    expect(() => layout.set({ ...wide, ...change })).toThrow('LOCAL_REQUEST_INVALID');
  // A stored record may still have `syncMode`, which a request may not. Its value is checked all
  // the same: `always` below makes the record damaged.
  const earlier = { schemaVersion: 1, ...wide, syncMode: 'auto' };
  document.values.set('localFileLayout', earlier);
  const next = new LocalFileLayout(document);
  expect(next.get()).toEqual(wide);
  next.set(wide);
  expect(document.values.get('localFileLayout')).toEqual({ schemaVersion: 1, ...wide });
  for (const damaged of [null, [], { ...earlier, syncMode: 'always' }, { ...earlier, sideWidth: '420' }]) {
    document.values.set('localFileLayout', damaged);
    expect(() => new LocalFileLayout(document).set(wide)).toThrow('LOCAL_STATE_INVALID');
    expect(document.values.get('localFileLayout')).toBe(damaged);
  }
});
