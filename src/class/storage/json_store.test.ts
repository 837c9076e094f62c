/*
 * Runs the settings store against real files in a temporary folder that is made anew for each
 * test. The tests compare two views: what the store answers from memory, and what a fresh parse of
 * the file shows. Between them they cover copying in and out, delayed notes, changes that fail,
 * and files that are complete or damaged.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { JsonStore } from './json_store';

let folder = '';
let file = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-store-'));
  file = join(folder, 'document.json');
});
// One test removes the folder itself, so `force` keeps this from failing on a folder that is gone.
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const onDisk = () => JSON.parse(readFileSync(file, 'utf8'));

test('values live on dotted paths, and nobody outside changes them', () => {
  const store = new JsonStore({ file, defaults: { app: { ui: { theme: 'light' } } } });
  const given = { list: [1, Number.NaN] };
  store.set('app.deep.value', given);
  given.list.push(2);
  store.get<{ list: number[] }>('app.deep.value').list.push(3);
  // NaN has become null because `set` passes the value through JSON; neither push arrives, since
  // `get` also gives a copy.
  expect(store.get('app')).toEqual({ ui: { theme: 'light' }, deep: { value: { list: [1, null] } } });
  expect(onDisk()).toEqual({ app: store.get('app') });
  expect(statSync(file).mode & 0o777).toBe(0o600);

  expect(store.get('app.ui.missing', 7)).toBe(7);
  // Inherited names don't count as members, and a path can't go on into a text.
  for (const path of ['app.toString', 'constructor', 'app.ui.theme.length', '', 'a..b']) {
    expect(store.has(path)).toBe(false);
  }
  store.delete('app.deep');
  expect(onDisk()).toEqual({ app: { ui: { theme: 'light' } } });
});

test('a note counts at once, and goes to the disk with the next change or when it is told to', () => {
  const store = new JsonStore({ file, defaults: { count: 1 } });
  store.note('seen', 1);
  expect([store.get('seen'), onDisk()]).toEqual([1, { count: 1 }]);
  store.set('count', 2);
  expect(onDisk()).toEqual({ count: 2, seen: 1 });
  store.note('seen', 2);
  store.flush();
  expect(onDisk()).toEqual({ count: 2, seen: 2 });
});

test('what cannot be written changes nothing', () => {
  const store = new JsonStore({ file, defaults: { app: { count: 1, list: [1] } } });
  expect(() => store.set('app.count', undefined)).toThrow(TypeError);
  expect(() => store.set('app.list.0', 2)).toThrow(TypeError);
  expect(() => store.set('app.__proto__.polluted', 1)).toThrow(TypeError);
  expect(() =>
    store.batch(() => {
      // The inner batch joins the outer one and writes nothing, so the later error takes back its
      // 2 as well.
      store.batch(() => store.set('app.count', 2));
      throw new Error('half way');
    }),
  ).toThrow('half way');
  expect(onDisk()).toEqual({ app: { count: 1, list: [1] } });
  rmSync(folder, { recursive: true });
  // The write fails before the new document replaces the one in memory, so the count stays 1.
  expect(() => store.set('app.count', 3)).toThrow('ENOENT');
  expect(store.get('app')).toEqual({ count: 1, list: [1] });
});

test('a file that is complete is read and not written, a damaged one keeps its bytes', () => {
  // A member that is null still counts as there, so no default is set. The text has no
  // indentation, so a save would show.
  const text = '{"later":{"version":9},"app":null}';
  writeFileSync(file, text);
  const store = new JsonStore({ file, defaults: { app: { count: 1 } } });
  expect(store.get('app')).toBeNull();
  expect(readFileSync(file, 'utf8')).toBe(text);

  for (const damaged of [
    '',
    '{broken',
    'null',
    '[]',
    '42',
    '"text"',
    'true',
    Buffer.from([0x7b, 0xff, 0x7d]),
  ]) {
    writeFileSync(file, damaged);
    expect(() => new JsonStore({ file, defaults: { app: {} } })).toThrow(file);
    expect(readFileSync(file)).toEqual(Buffer.from(damaged));
  }
  expect(readdirSync(folder)).toEqual(['document.json']);
});
