/*
 * Runs the draft store against a real folder below the system's temporary directory, so that
 * limits, file modes, renames and leftovers show on actual files. Every test starts with an empty
 * root and a new store, whose folder appears only with the store's first operation; put and age
 * need one before them. Two clocks are set apart from each other: the file's modification time
 * decides what is old enough to go, and updatedAt inside a draft decides which one is offered.
 */
import { randomUUID } from 'node:crypto';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { THIS_MACHINE } from '../place';
import { TextDrafts } from './text_drafts';

let root = '';
let folder = '';
let drafts: TextDrafts;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'kv-drafts-'));
  folder = join(root, 'drafts');
  drafts = new TextDrafts(folder);
});
afterEach(() => rmSync(root, { recursive: true }));

/**
 * Each call gives a new draftId but the same path, so drafts compete unless a test sets other
 * fields. The text holds quotes, something that looks like another field, a non-ASCII character
 * and a backslash at its end, and must come back unchanged.
 */
const draft = (fields = {}) => ({
  draftId: randomUUID() as string,
  place: THIS_MACHINE,
  path: '/home/me/"notes",\\.txt',
  text: 'typed ","baseVersion":"x" 中\\',
  baseVersion: 'a'.repeat(64),
  updatedAt: 1,
  ...fields,
});
const put = (name: string, content: string) => writeFileSync(join(folder, name), content);
/**
 * Eight days are one more than the store's seven, so a file counts as old by default.
 */
function age(name: string, days = 8): void {
  const past = Date.now() / 1000 - days * 24 * 3600;
  utimesSync(join(folder, name), past, past);
}

test('twenty drafts fit, the newest is offered, and one that goes makes room', async () => {
  const all = Array.from({ length: 20 }, (_, index) => draft({ updatedAt: index, text: `text ${index}` }));
  await Promise.all(all.map((one) => drafts.save(one)));
  const { path } = draft();
  expect(await drafts.latest(THIS_MACHINE, path)).toEqual(all[19]);
  expect(await drafts.latest(THIS_MACHINE, '/home/me')).toBeNull();
  const more = draft({ updatedAt: 99 });
  // Twenty others are there and none is old, so nothing may give way.
  await expect(drafts.save(more)).rejects.toMatchObject({ code: 'LOCAL_RESOURCE_LIMIT' });
  // Under an id that is there already only the nineteen others count, so this fits. Its 50 beats
  // the 19 of the newest so far.
  await drafts.save({ ...draft(), draftId: all[0]?.draftId ?? '', updatedAt: 50 });
  expect((await drafts.latest(THIS_MACHINE, path))?.text).toBe(draft().text);

  // The second round discards a draft that has gone already, which must not fail.
  for (let count = 0; count < 2; count++) await drafts.discard(all[1]?.draftId ?? '');
  await drafts.save(more);
  expect(await drafts.latest(THIS_MACHINE, path)).toEqual(more);
  const names = readdirSync(folder);
  expect(names.filter((name) => !name.endsWith('.json'))).toEqual([]);
  // The mask drops the file type and leaves the permissions. The draft got them as a pending file
  // and kept them through the rename.
  expect(statSync(join(folder, names[0] ?? '')).mode & 0o777).toBe(0o600);
  expect(statSync(folder).mode & 0o777).toBe(0o700);
});

test('a draft is offered however old it is, and gives way only where a new one finds no room', async () => {
  const all = Array.from({ length: 20 }, (_, index) => draft({ path: `/home/me/${index}` }));
  for (const one of all) await drafts.save(one);
  const [oldest = draft(), old = draft()] = all;
  age(`${oldest.draftId}.json`, 9);
  age(`${old.draftId}.json`);
  expect(await drafts.read(oldest.draftId)).toEqual(oldest);
  expect(await drafts.latest(THIS_MACHINE, old.path)).toEqual(old);
  // A replacement counts nineteen others, so even the two old drafts stay.
  await drafts.save({ ...draft(), draftId: all[2]?.draftId ?? '' });
  expect(await drafts.list()).toHaveLength(20);

  // Now twenty others are in the way: the draft aged nine days goes, and with the next save the
  // one aged eight. The third save finds only fresh ones and is refused.
  await drafts.save(draft());
  expect(await drafts.read(oldest.draftId)).toBeNull();
  expect(await drafts.read(old.draftId)).toEqual(old);
  await drafts.save(draft());
  await expect(drafts.save(draft())).rejects.toMatchObject({ code: 'LOCAL_RESOURCE_LIMIT' });
  expect(await drafts.list()).toHaveLength(20);
});

test('a damaged draft is never offered, and goes when it is old, as does what a crash has left', async () => {
  const good = draft();
  await drafts.save(good);
  const { path } = good;
  // With 9 against the good draft's 1, this one would win if it were accepted. Its draftId is not
  // the one in the name of the file it is put into.
  const stored = { schemaVersion: 1, ...draft({ updatedAt: 9 }) };
  const damaged = `${randomUUID()}.json`;
  const broken = ['no draft', JSON.stringify(stored), JSON.stringify(stored).slice(0, -9)];
  for (const content of broken) {
    put(damaged, content);
    expect(await drafts.latest(THIS_MACHINE, path)).toEqual(good);
  }
  const pending = `${randomUUID()}.pending`;
  put(pending, 'half');
  put('foreign', '');
  for (const name of [damaged, pending, 'foreign']) age(name);
  // Looking for a draft scans the folder first, which removes the old damaged draft and the old
  // pending file. The foreign file matches neither name pattern, so its age doesn't matter.
  expect(await drafts.latest(THIS_MACHINE, path)).toEqual(good);
  expect(readdirSync(folder).sort()).toEqual([`${good.draftId}.json`, 'foreign'].sort());
});

test('a folder full of other things stops the drafts, and still tells which there are', async () => {
  const { text: _, ...facts } = draft();
  await drafts.save({ ...draft(), ...facts });
  // With the one draft these make 129 entries, one above the limit that save keeps to. The list is
  // read without a limit.
  for (let count = 0; count < 128; count++) put(`foreign-${count}`, '');
  await expect(drafts.save(draft())).rejects.toMatchObject({ code: 'LOCAL_RESOURCE_LIMIT' });
  expect(await drafts.list()).toEqual([facts]);
});

// The callbacks read the folder's path when they run, after beforeEach has set it. Making the
// folder fails on a file, but succeeds through a link to a real folder, so there only the look at
// the link itself stops the write.
test.each<[what: string, put: () => void]>([
  ['a file', () => writeFileSync(folder, '')],
  ['a link', () => symlinkSync(join(root, 'elsewhere'), folder)],
])('nothing is written while %s stands in the place of the folder', async (_, obstruct) => {
  const one = draft();
  await drafts.save(one);
  renameSync(folder, join(root, 'aside'));
  mkdirSync(join(root, 'elsewhere'));
  obstruct();
  await expect(drafts.save(draft())).rejects.toMatchObject({ code: 'LOCAL_DRAFT_WRITE_FAILED' });
  expect(readdirSync(join(root, 'elsewhere'))).toEqual([]);
  rmSync(folder);
  renameSync(join(root, 'aside'), folder);
  expect(await drafts.latest(THIS_MACHINE, one.path)).toEqual(one);
});

test('texts are told apart by their servers, follow their files, and can be read by nobody else', async () => {
  const [one, other] = [
    draft({ place: 'one', path: '/srv/site/app.env' }),
    draft({ place: 'other', path: '/srv/site/app.env' }),
  ];
  for (const each of [one, other]) await drafts.save(each);
  for (const name of readdirSync(folder))
    expect(readFileSync(join(folder, name), 'utf8')).not.toContain('typed');
  // Both drafts have the same path, so only the place keeps the other one where it is. The next
  // call starts from the path that this one gives.
  await drafts.follow('one', '/srv/site', '/srv/old');
  await drafts.follow('one', '/srv/old/app.env', '/srv/old/.env');
  // Here the old path is only the beginning of a folder's name, so nothing below that folder may
  // move.
  await drafts.follow('other', '/srv/si', '/srv/no');
  expect(await drafts.latest('one', '/srv/old/.env')).toEqual({ ...one, path: '/srv/old/.env' });
  expect(await drafts.latest('one', one.path)).toBeNull();
  expect(await drafts.latest('other', other.path)).toEqual(other);
});

test('what an earlier version has kept is offered, too', async () => {
  const { place: _, ...old } = draft();
  // There is nothing to discard yet, but the call makes the folder that put writes into.
  await drafts.discard(old.draftId);
  put(`${old.draftId}.json`, JSON.stringify({ schemaVersion: 1, ...old }));
  expect(await drafts.latest(THIS_MACHINE, old.path)).toEqual({ ...old, place: THIS_MACHINE });
});
