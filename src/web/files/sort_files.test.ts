/*
 * Checks that folders lead in both directions, that numbers in names sort by value, that a missing
 * size or time counts as the lowest, and that names are ordered by the text they are shown as.
 */
import { expect, test } from 'vitest';
import type { FileRow } from './file_rows';
import { sortFiles } from './sort_files';

/**
 * "app" has neither size nor modified, so sortFiles takes -1 for both: it leads the files by
 * ascending size and ends them by descending time.
 */
const files: FileRow[] = [
  { key: '1', name: 'web10', kind: 'file', size: 5, modified: 1 },
  { key: '2', name: 'WEB9', kind: 'file', size: 70, modified: 3 },
  { key: '3', name: 'zone', kind: 'directory', modified: 2 },
  { key: '4', name: 'app', kind: 'file' },
  { key: '5', name: 'Backup', kind: 'directory', modified: 9 },
];

test.each<[key: string, descending: boolean, names: string]>([
  ['name', false, 'Backup zone app WEB9 web10'],
  ['name', true, 'zone Backup web10 WEB9 app'],
  ['size', false, 'Backup zone app web10 WEB9'],
  ['modified', true, 'Backup zone WEB9 web10 app'],
])('folders stand before files sorted by %s, descending: %s', (key, descending, names) => {
  const sorted = sortFiles(files, { key, descending }, 'en-US');
  expect(sorted.map(({ name }) => name).join(' ')).toBe(names);
});

test('names in an older encoding stand where they are read', () => {
  const named = (name: string): FileRow => ({ key: name, name, kind: 'file' });
  // "été" in an encoding with one byte for each letter.
  const old = '\udce9t\udce9';
  // Without sort settings, rows go by name, ascending.
  const sorted = sortFiles(['fin', old, 'zone', 'dos'].map(named), undefined, 'en-US');
  expect(sorted.map(({ name }) => name)).toEqual(['dos', old, 'fin', 'zone']);
});
