/*
 * Runs the upkeep of builds on a real temporary folder, which gets six numbered builds before each
 * test and is deleted afterwards. Process ids in file and folder names decide what may go: this
 * process's own id stands for a living owner, 99999999 for one that has ended. Each test then
 * reads from the disk what is left.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { addRelease, dropBrokenOff, tidyBuilds, writeEntry } from './builds';

let copy: string;
let dist: string;
beforeEach(() => {
  copy = mkdtempSync(join(tmpdir(), 'kv-copy-'));
  dist = join(copy, 'dist');
  for (const build of ['100', '200', '300', '400', '500', '600'])
    mkdirSync(join(dist, build, 'node_modules'), { recursive: true });
});
afterEach(() => rmSync(copy, { recursive: true }));

test('old builds go, but for those that run or may be started', () => {
  writeFileSync(join(dist, '100', `run-${process.pid}`), '');
  // A killed process can't remove its mark.
  writeFileSync(join(dist, '200', 'run-99999999'), '');
  writeEntry(dist, 'current', 'node\n300\n');
  const making = `${process.pid}.new`;
  for (const name of ['99999999.new', making, 'dev-data']) mkdirSync(join(dist, name));
  // Of the six, 600 stays as the newest, 400 as the former build, 300 through `current` and 100
  // through its live mark, so only 200 and 500 go.
  tidyBuilds(dist, 1, '400');
  expect(readdirSync(dist).sort()).toEqual(
    ['100', '300', '400', '600', 'current', 'dev-data', making].sort(),
  );
});

test('two windows that bring the same release take nothing from each other', () => {
  const releases = ['release-1', 'release-2'].map((name) => join(dist, name));
  for (const release of releases) {
    for (const part of ['bin', 'scripts', 'dist/700']) mkdirSync(join(release, part), { recursive: true });
    writeFileSync(join(release, 'dist/700/from'), release);
    writeEntry(join(release, 'dist'), 'current', 'node\n700\n');
    addRelease(release, copy);
  }
  // The second call finds its entry already in `next` and skips the move, so the file still names
  // the first release.
  expect(readFileSync(join(dist, '700/from'), 'utf8')).toBe(releases[0]);
});

test('what a killed update has unpacked goes ahead of the next one', () => {
  for (const owner of [99999999, process.pid]) mkdirSync(join(dist, `release-${owner}-a1`));
  dropBrokenOff(dist);
  expect(readdirSync(dist).filter((name) => name.startsWith('release'))).toEqual([
    `release-${process.pid}-a1`,
  ]);
});

test("what builds shared in earlier releases goes with the last of those, and a working tree's packages stay", () => {
  const packages = join(copy, 'node_modules');
  for (const folder of [packages, join(copy, 'resources')]) mkdirSync(folder);
  tidyBuilds(dist, 2);
  expect(existsSync(packages)).toBe(true);
  writeFileSync(join(copy, 'resources/update_key.pem'), '');
  // While two builds are kept, 500 has no packages of its own, so the shared ones must stay until
  // only 600 is left.
  rmSync(join(dist, '500/node_modules'), { recursive: true });
  tidyBuilds(dist, 2);
  expect(existsSync(packages)).toBe(true);
  tidyBuilds(dist, 1);
  expect(readdirSync(copy)).toEqual(['dist']);
});
