/*
 * Runs `putInPlace` and `finishContent` on real files in a temporary folder made anew for each
 * test. Most tests lay out `arrived` and `target`, call `put`, and compare what is on disk
 * afterwards. `put` also collects the news about files beside the target in `told`, which the last
 * test uses to rebuild a write that was cut off.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { canMount, smallDisk } from '../../test/peers/bad_disks';
import { attributesOf, setAttribute } from '../../test/peers/extended_attributes';
import type { FileBeside } from '../types/file_beside';
import type { Progress } from './operations';
import { copyExtendedAttributes } from './posix/extended_attributes';
import { finishContent, putInPlace } from './put_in_place';

let folder: string;
let arrived: string;
let target: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-place-'));
  [arrived, target] = [join(folder, 'arrived'), join(folder, 'target')];
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return () => rmSync(folder, { recursive: true });
});

/** What the program was told each time about files that lie beside the target. */
let told: FileBeside[][];
/**
 * `isDue` stays false, so the periodic news is skipped and only the notes about files beside the
 * target reach `told`. `onNews` runs inside `tell`, so a test can act at that moment.
 */
const put = (overwrite = true, onNews = () => {}) => {
  told = [];
  const progress: Progress<FileBeside[]> = {
    isDue: false,
    canceled: new AbortController().signal,
    async tell(files) {
      told.push(files);
      onNews();
    },
  };
  return putInPlace({ arrived, target, overwrite }, copyExtendedAttributes, progress);
};
const isRoot = process.getuid?.() === 0;

// The link count decides the path: with one name the new file may be renamed over the old one,
// with two the old file itself is written into.
test.each([
  ['alone', () => {}],
  ['with a second name', () => linkSync(target, `${target}-2`)],
])('a file %s gets new content, and keeps all else', async (_, prepare) => {
  writeFileSync(target, 'a longer old text');
  setAttribute(target, 'user.note', Buffer.from('mine'));
  if (isRoot) chownSync(target, 54_321, 54_322);
  // Comes after `chownSync`, since a change of owner can clear the set-user-ID bit that 0o4751
  // contains.
  chmodSync(target, 0o4751);
  prepare();
  const facts = () => {
    const { mode, uid, gid, nlink } = statSync(target);
    return { mode, uid, gid, nlink, attributes: attributesOf(target) };
  };
  const before = facts();
  writeFileSync(arrived, 'new', { mode: 0o600 });
  await put();
  expect(facts()).toEqual(before);
  // Reads the second name too, which must show the new content as well.
  for (const name of readdirSync(folder)) expect(readFileSync(join(folder, name), 'utf8')).toBe('new');
});

test('a folder is merged file by file, and what is new moves whole', async () => {
  for (const at of [arrived, target]) {
    mkdirSync(join(at, 'both'), { recursive: true });
    // Each file holds the path of its own side, so the content tells later which one has won.
    writeFileSync(join(at, 'both/file'), at);
  }
  mkdirSync(join(arrived, 'new/inner'), { recursive: true });
  writeFileSync(join(target, 'both/theirs'), '');
  symlinkSync('nowhere', join(arrived, 'link'));
  // If this link were followed, the arrived link would meet a folder and the call would fail with
  // a type mismatch.
  symlinkSync('/', join(target, 'link'));
  await put();
  const found = readdirSync(target, { recursive: true }).sort();
  expect(found).toEqual(['both', 'both/file', 'both/theirs', 'link', 'new', 'new/inner']);
  expect(readFileSync(join(target, 'both/file'), 'utf8')).toBe(arrived);
});

test.runIf(canMount())('a folder is merged into one with another disk in it', async () => {
  const disk = smallDisk('1m');
  for (const at of [arrived, target]) mkdirSync(join(at, 'disk'), { recursive: true });
  // The mount makes `disk` a different disk from the one that holds `arrived`, so a plain rename
  // into it would fail.
  execFileSync('mount', ['--bind', disk.path, join(target, 'disk')]);
  try {
    mkdirSync(join(arrived, 'disk/new'));
    for (const path of ['disk/old', 'disk/new/file']) writeFileSync(join(arrived, path), 'new');
    symlinkSync('old', join(arrived, 'disk/new/link'));
    writeFileSync(join(disk.path, 'old'), 'old', { mode: 0o640 });
    await put();
    expect(readdirSync(disk.path, { recursive: true }).sort()).toEqual([
      'new',
      'new/file',
      'new/link',
      'old',
    ]);
    expect(readFileSync(join(disk.path, 'old'), 'utf8')).toBe('new');
    expect(statSync(join(disk.path, 'old')).mode & 0o777).toBe(0o640);
  } finally {
    // Must come before the cleanup, whose recursive deletion would otherwise reach into the
    // mounted disk.
    execFileSync('umount', [join(target, 'disk')]);
    disk.end();
  }
});

// `a` alone could be replaced, but `b` is a folder that meets a file. All steps are collected
// before the first is carried out, so `a` must still hold its old content.
test('nothing of a folder changes when one thing in it can not be replaced', async () => {
  for (const at of [arrived, target]) {
    mkdirSync(at);
    writeFileSync(join(at, 'a'), at);
  }
  mkdirSync(join(arrived, 'b'));
  writeFileSync(join(target, 'b'), '');
  await expect(put()).rejects.toThrow('SFTP_TRANSFER_TYPE_MISMATCH');
  expect(readFileSync(join(target, 'a'), 'utf8')).toBe(target);
});

test.each(['file', 'folder'])('without leave, what stands in the place of a %s stays', async (kind) => {
  if (kind === 'folder') mkdirSync(arrived);
  else writeFileSync(arrived, 'new');
  writeFileSync(target, 'old');
  // The missing leave is noticed before the types are compared, so a folder that meets a file also
  // fails with `EEXIST` here.
  await expect(put(false)).rejects.toThrow('EEXIST');
  expect(readFileSync(target, 'utf8')).toBe('old');
});

test('a file that was cut off while it got new content is brought to its end, unless somebody has changed it', async () => {
  const progress = { isDue: false, canceled: new AbortController().signal, tell: async () => {} };
  writeFileSync(arrived, 'new');
  writeFileSync(target, 'old text');
  // The second name forces the write into the old file, the path on which content lies beside it.
  linkSync(target, `${target}-2`);
  /** The last moment before the old file changes. */
  let content: FileBeside | undefined;
  await put(true, () => {
    [content] = told.at(-1) ?? [];
  });
  if (content?.kind !== 'content') throw new Error('It was not told.');
  expect(readdirSync(folder).sort()).toEqual(['target', 'target-2']);

  writeFileSync(content.path, 'new');
  // The state after two of three bytes: `ne` from `new` stands over `old text`, which leaves `ned
  // text`. The end must also cut the file down to three bytes.
  writeFileSync(target, 'ned text');
  expect(await finishContent(content, progress)).toBe(true);
  expect(readFileSync(target, 'utf8')).toBe('new');

  // The successful call before has deleted the content, so it is laid out again, with the size
  // that was told.
  writeFileSync(content.path, 'new');
  writeFileSync(target, 'theirs');
  // In seconds, as `utimesSync` wants it. Ten seconds after the content was written is longer than
  // a copy of three bytes is given, so the change counts as somebody else's.
  const later = Date.now() / 1000 + 10;
  utimesSync(target, later, later);
  expect(await finishContent(content, progress)).toBe(false);
  expect([readFileSync(target, 'utf8'), readFileSync(content.path, 'utf8')]).toEqual(['theirs', 'new']);
});
