/*
 * Lists real folders in a fresh temporary directory and checks the parts that come back, together
 * with the state that is saved. Before each test, `LocalFiles` is built anew over a document in
 * memory and two callers with signals of their own. A listing is carried on by sending its first
 * request again with the latest cursor, which `listAll` does until the cursor is null. Tests
 * change the shared variables to end the owner's page, break the disk or shorten the idle limit.
 */
import { randomUUID } from 'node:crypto';
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { canMount, hungFolder } from '../../../test/peers/bad_disks';
import type { LocalFileEntry, LocalFileWarning } from '../../types/local_file';
import { LocalCallerError } from '../page_document/caller';
import { LocalFileDeviceState } from './device_state';
import { LocalFiles, type LocalFilesDependencies } from './listing';

/**
 * Both callers have the same `webContentsId` and differ in their generation alone, by which
 * `callerSignal` finds their signals.
 */
const owner = { webContentsId: 1, rendererGenerationId: 'one' };
const other = { webContentsId: 1, rendererGenerationId: 'two' };
const document = {
  values: {} as Record<string, unknown>,
  get: (key: string) => document.values[key] as never,
};

let root = '';
let page = new AbortController();
let state: LocalFileDeviceState;
let files: LocalFiles;
let dependencies: LocalFilesDependencies;
let brokenDisk = false;

beforeEach(() => {
  // The temporary directory may itself be reached through a link, so its real path is taken for
  // comparing with the paths in the results.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'kv-list-')));
  page = new AbortController();
  brokenDisk = false;
  document.values = {};
  // Looks at `brokenDisk` at the time of the write, so a test can make saving fail halfway
  // through.
  const set = (key: string, value: unknown) => {
    if (brokenDisk) throw new Error('disk full');
    document.values[key] = value;
  };
  state = new LocalFileDeviceState({ ...document, set }, 'linux');
  const signals = new Map([
    [owner.rendererGenerationId, page.signal],
    [other.rendererGenerationId, new AbortController().signal],
  ]);
  // Throws for a caller whose page has already ended, and otherwise gives the signal that will end
  // its work.
  const callerSignal = ({ rendererGenerationId }: typeof owner) => {
    const signal = signals.get(rendererGenerationId) as AbortSignal;
    signal.throwIfAborted();
    return signal;
  };
  // Kept in a variable because a test sets `idleLimitMs` on this same object after `files` has
  // been built.
  dependencies = { callerSignal, state, platform: 'linux' };
  files = new LocalFiles(dependencies);
});
afterEach(() => {
  // Gives up the owner's open listings before their folder is removed. A second abort, after a
  // test that ended the page itself, changes nothing.
  page.abort(new LocalCallerError());
  rmSync(root, { recursive: true, force: true });
});

const at = (name: string) => join(root, name);
const request = (fields = {}) => ({ path: root, requestId: randomUUID(), filter: '', ...fields });
function fill(count: number, folder = root): void {
  for (let number = 0; number < count; number++) writeFileSync(join(folder, `file-${number}.txt`), '');
}

/**
 * Reads a listing to its end. `sizes` keeps the number of entries in each part, which shows where
 * the parts were cut.
 */
async function listAll(fields = {}, who = owner) {
  const first = request(fields);
  const entries: LocalFileEntry[] = [];
  const warnings: LocalFileWarning[] = [];
  const sizes: number[] = [];
  let cursor: string | null | undefined;
  do {
    const batch = await files.list(who, cursor ? { ...first, cursor } : first);
    entries.push(...batch.entries);
    warnings.push(...batch.warnings);
    sizes.push(batch.entries.length);
    cursor = batch.cursor;
    expect(batch.done).toBe(cursor === null);
  } while (cursor);
  return { entries, warnings, sizes, named: (name: string) => entries.find((entry) => entry.name === name) };
}

test('a folder comes in parts, with links, broken ones and those that lead into themselves', async () => {
  fill(205);
  writeFileSync(at('.hidden'), '');
  mkdirSync(at('folder'));
  symlinkSync('folder', at('to-folder'));
  symlinkSync('nowhere', at('broken'));
  symlinkSync('itself', at('itself'));
  const { sizes, warnings, named } = await listAll();
  // 205 files, the folder and three links make 209 entries; the hidden file is left out. A part
  // holds 200, so 9 remain.
  expect(sizes).toEqual([200, 9]);
  expect(named('.hidden')).toBeUndefined();
  expect(named('to-folder')).toMatchObject({
    path: at('to-folder'),
    kind: 'symlink',
    targetKind: 'directory',
    linkTarget: 'folder',
    readable: true,
  });
  expect(named('broken')).toMatchObject({ linkTarget: 'nowhere', targetKind: null, readable: null });
  expect(warnings).toHaveLength(2);
  expect(warnings).toContainEqual({ path: at('itself'), code: 'LOCAL_SYMLINK_LOOP' });
  expect(state.get()).toMatchObject({ currentPath: root, recentDirectories: [{ path: root }] });

  expect((await listAll({ filter: 'FiLe-204' })).entries).toMatchObject([{ name: 'file-204.txt', size: 0 }]);
  state.updatePreferences({ ...state.get().preferences, showHidden: true });
  expect((await listAll({ filter: '.hidden' })).entries).toMatchObject([{ hidden: true, system: null }]);
});

// With 200 entries the first part is full and still comes with a cursor, and the next call finds
// nothing more. An empty folder is done with its first part.
test('exactly one part is followed by an empty one, an empty folder by none', async () => {
  expect((await listAll()).sizes).toEqual([0]);
  fill(200);
  expect((await listAll()).sizes).toEqual([200, 0]);
});

// The path now leads to another folder, though the listed one still exists under a new name. The
// failure also ends the listing, so the same cursor is unknown at the second try.
test('a folder that is replaced while it is listed ends the listing', async () => {
  mkdirSync(at('folder'));
  fill(300, at('folder'));
  const first = request({ path: at('folder') });
  const { cursor } = await files.list(owner, first);
  renameSync(at('folder'), at('moved'));
  mkdirSync(at('folder'));
  await expect(files.list(owner, { ...first, cursor })).rejects.toMatchObject({ code: 'LOCAL_FILE_CHANGED' });
  await expect(files.list(owner, { ...first, cursor })).rejects.toMatchObject({ code: 'LOCAL_LIST_EXPIRED' });
});

test('a cursor serves its own listing once, and not for ever', async () => {
  fill(500);
  const first = request();
  const { cursor } = await files.list(owner, first);
  const next = { ...first, cursor };
  // A made-up cursor, a changed filter and a used request id without its cursor are all refused.
  // None of them ends the listing, since `next` still works below.
  for (const wrong of [{ ...first, cursor: 'fake' }, { ...next, filter: 'x' }, first])
    await expect(files.list(owner, wrong)).rejects.toMatchObject({ code: 'LOCAL_REQUEST_CONFLICT' });
  // To another caller the listing looks as if it didn't exist.
  await expect(files.list(other, next)).rejects.toMatchObject({ code: 'LOCAL_LIST_EXPIRED' });
  await expect(files.list(owner, { ...next, owner })).rejects.toMatchObject({
    code: 'LOCAL_REQUEST_INVALID',
  });
  dependencies.idleLimitMs = 20;
  // Not awaited, so that the same cursor is sent again while its part is still being read. Of 500
  // entries, 100 remain after this part, so `last` is a real cursor that can expire.
  const second = files.list(owner, next);
  await expect(files.list(owner, next)).rejects.toMatchObject({ code: 'LOCAL_REQUEST_CONFLICT' });
  const { cursor: last } = await second;
  await new Promise((resolve) => setTimeout(resolve, 100));
  await expect(files.list(owner, { ...first, cursor: last })).rejects.toMatchObject({
    code: 'LOCAL_LIST_EXPIRED',
  });
});

test('four listings are open at most; a cancel and the end of a page make room', async () => {
  fill(300);
  const open = [request(), request(), request(), request()];
  // With 300 entries, each listing stays open after its first part of 200.
  for (const one of open) await files.list(owner, one);
  // The limit counts across callers: all four listings belong to `owner`, yet `other` is refused.
  await expect(files.list(other, request())).rejects.toMatchObject({ code: 'LOCAL_RESOURCE_LIMIT' });
  files.cancelList(owner, open[0]?.requestId);
  // Canceling a second time must not throw.
  files.cancelList(owner, open[0]?.requestId);
  // Takes the place that the cancel made free, and is still running when the page ends. The abort
  // reaches it as its error and also frees the owner's other places, so `other` can list.
  const waiting = files.list(owner, request());
  page.abort(new LocalCallerError());
  await expect(waiting).rejects.toMatchObject({ code: 'LOCAL_CALLER_FORBIDDEN' });
  expect((await listAll({}, other)).entries).toHaveLength(300);
});

test('only the newest listing says where the person is', async () => {
  mkdirSync(at('next'));
  // Begun first but awaited last, so the older listing must not put its folder over the newer one,
  // nor among the recent directories.
  const slow = files.list(owner, request());
  await files.list(owner, request({ path: at('next') }));
  await slow;
  expect(state.get()).toMatchObject({ currentPath: at('next'), recentDirectories: [{ path: at('next') }] });
  brokenDisk = true;
  // The entries still arrive when the state can't be saved; the failure is told as a warning
  // without a path.
  expect((await listAll()).warnings).toEqual([{ path: null, code: 'LOCAL_STATE_WRITE_FAILED' }]);
});

test('a single node, a favourite and what is no folder', async () => {
  writeFileSync(at('five'), '12345');
  // Node asks for mode 0o666 on a new file, so 0o644 holds under a umask of 022.
  expect(await files.stat(owner, at('five'))).toMatchObject({ size: 5, readable: true, mode: 0o644 });
  await expect(files.stat(owner, at('none'))).rejects.toMatchObject({ code: 'ENOENT' });
  await expect(files.addFavorite(owner, { path: at('five') })).rejects.toMatchObject({
    code: 'LOCAL_FILE_NOT_DIRECTORY',
  });
  const { favorites } = await files.addFavorite(owner, { path: root, name: '临时目录' });
  expect(favorites).toMatchObject([{ path: root, name: '临时目录' }]);
  await expect(listAll({ path: at('five') })).rejects.toMatchObject({ code: 'LOCAL_FILE_NOT_DIRECTORY' });
});

test('a dead drive costs its own entry, not the folder that it is mounted in', async ({ skip }) => {
  skip(!canMount(), 'only root may mount');
  const hung = await hungFolder();
  try {
    symlinkSync(hung.path, at('link'));
    writeFileSync(at('file'), '');
    // The dead folder is met as the target of a link, as an entry of its parent and as the listed
    // folder itself. The last one rejects, so `allSettled` is needed to see all three results.
    const [linked, mounted, itself] = await Promise.allSettled([
      listAll(),
      listAll({ path: dirname(hung.path) }),
      listAll({ path: hung.path }),
    ]);
    const dead = { errorCode: 'LOCAL_OPERATION_TIMEOUT' };
    const link = expect.objectContaining({ path: at('link'), linkTarget: hung.path, ...dead });
    const file = expect.objectContaining({ path: at('file'), readable: true });
    expect(linked).toMatchObject({ value: { entries: expect.arrayContaining([link, file]) } });
    const mount = expect.objectContaining({ path: hung.path, kind: 'directory', ...dead });
    expect(mounted).toMatchObject({ value: { entries: expect.arrayContaining([mount]) } });
    expect(itself).toMatchObject({ reason: { code: 'LOCAL_OPERATION_TIMEOUT' } });
  } finally {
    // Also runs when an expectation fails, so the hung folder doesn't outlive the test.
    hung.end();
  }
});
