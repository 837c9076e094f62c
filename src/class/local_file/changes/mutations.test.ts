/*
 * Checks creating, renaming, changing rights and deleting against the real file system, with a new
 * temporary folder for each test. Mutations and deletions share one FileWrites, and so its
 * remembered answers and its busy disks. Changes to existing files start from a version or a
 * confirmation that was fetched before, which lets a test alter the disk in between. The helpers
 * choose a new request id for each call, unless a test is about repeating one.
 */
import { randomUUID } from 'node:crypto';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canHaveMemoryStick, canMount, hungFolder, memoryStick } from '../../../../test/peers/bad_disks';
import { PageDocument } from '../../../../test/peers/page_document';
import { until } from '../../../../test/peers/until';
import * as native from '../native_changes';
import { LocalFileDeletions } from './deletions';
import { FileWrites } from './file_writes';
import { LocalFileMutations } from './mutations';

const renamed = vi.fn(async () => {});
let root = '';
let page: PageDocument;
let writes: FileWrites;
let mutations: LocalFileMutations;
let deletions: LocalFileDeletions;
beforeEach(() => {
  // The real path is needed because deletions hand on paths built from the parent's real path, and
  // the bin test compares one with at('old').
  root = realpathSync(mkdtempSync(join(tmpdir(), 'kv-mutations-')));
  page = new PageDocument(root);
  writes = new FileWrites();
  mutations = new LocalFileMutations(writes, renamed);
  deletions = new LocalFileDeletions(writes);
  writeFileSync(at('old'), 'text');
});
afterEach(async () => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  // Work is ended before the page and the folder go, so that no change is still running in a
  // folder that is being removed.
  await writes.shutdown();
  page.close();
  rmSync(root, { recursive: true });
});

const at = (name: string) => join(root, name);
/**
 * Paths are relative to the root, such as "kept/file", and sorted because the order of a directory
 * listing isn't fixed.
 */
const names = () => readdirSync(root, { recursive: true }).sort();
const contextOf = (name = 'old') => mutations.getMutationContext(page.owner, at(name));
/**
 * The given fields come last, so a test can replace the request id or slip in a field that must be
 * refused.
 */
const create = (fields = {}) =>
  mutations.create(page.owner, {
    requestId: randomUUID(),
    parentPath: root,
    name: 'new',
    kind: 'file',
    ...fields,
  });
const rename = (version: string, name = 'new', path = at('old')) =>
  mutations.rename(page.owner, { requestId: randomUUID(), path, version, name });
const setMode = (version: string, mode: number, name = 'old') =>
  mutations.updateAttributes(page.owner, {
    requestId: randomUUID(),
    path: at(name),
    version,
    attributes: { mode },
  });
const refused = (code: string) => ({ code: `LOCAL_${code}` });

test('a new file or folder is made once, and never in the place of another', async () => {
  const request = { requestId: randomUUID() };
  // The second call gets the promise of the first. If it ran by itself, it would fail because
  // "new" exists.
  const both = await Promise.all([create(request), create(request)]);
  expect(both).toEqual([{ path: at('new') }, { path: at('new') }]);
  // Reusing an id with other values throws at once instead of rejecting, hence the function
  // without await.
  expect(() => create({ ...request, name: 'other' })).toThrow('LOCAL_REQUEST_CONFLICT');
  await expect(create({ name: 'old' })).rejects.toMatchObject(refused('FILE_EXISTS'));
  await create({ name: ' 中文 $x ', kind: 'directory' });
  expect(() => create({ name: '../escape' })).toThrow('LOCAL_NAME_INVALID');
  expect(() => create({ owner: page.owner })).toThrow('LOCAL_REQUEST_INVALID');
  expect(names()).toEqual([' 中文 $x ', 'new', 'old']);
  expect(readFileSync(at('old'), 'utf8')).toBe('text');
});

test('a name changes only for what the person has seen', async () => {
  const { version } = await contextOf();
  writeFileSync(at('old'), 'other');
  await expect(rename(version)).rejects.toMatchObject(refused('FILE_CHANGED'));
  const now = await contextOf();
  writeFileSync(at('taken'), '');
  await expect(rename(now.version, 'taken')).rejects.toMatchObject(refused('FILE_EXISTS'));
  // The version still fits after the refused attempt, and a file's own name isn't taken for an
  // existing other file. No rename is reported for it.
  expect(await rename(now.version, 'old')).toEqual({ path: at('old') });
  expect(renamed).not.toHaveBeenCalled();
  expect(await rename(now.version)).toEqual({ path: at('new') });
  expect(renamed).toHaveBeenCalledWith(at('old'), at('new'));
  expect(names()).toEqual(['new', 'taken']);
});

test('a name stays when the link on the way leads elsewhere by now', async () => {
  for (const name of ['a', 'b']) {
    mkdirSync(at(name));
    writeFileSync(at(`${name}/old`), name);
  }
  symlinkSync('a', at('link'));
  const { version } = await contextOf('link/old');
  rmSync(at('link'));
  // The path reads the same as before and again leads to a file "old", so only the version can
  // tell that it is another file.
  symlinkSync('b', at('link'));
  await expect(rename(version, 'new', at('link/old'))).rejects.toMatchObject(refused('FILE_CHANGED'));
  expect([readdirSync(at('a')), readdirSync(at('b'))]).toEqual([['old'], ['old']]);
});

test('rights are given and taken, also those to read, and protect from a new name', async () => {
  chmodSync(at('old'), 0o4000);
  await setMode((await contextOf()).version, 0o400);
  // The set-user-id bit survives: 0o4000 with the new mode 0o400 gives 0o4400, while the context
  // reports 0o400 alone.
  expect(statSync(at('old')).mode & 0o7777).toBe(0o4400);
  const { version, mode } = await contextOf();
  expect(mode).toBe(0o400);
  await expect(rename(version)).rejects.toMatchObject(refused('FILE_READ_ONLY'));
  expect(() => setMode(version, 0o4777)).toThrow('LOCAL_REQUEST_INVALID');
  await setMode(version, 0o600);
  expect(statSync(at('old')).mode & 0o777).toBe(0o600);

  symlinkSync('old', at('link'));
  const link = await contextOf('link');
  // The link itself is looked at, not its target: it can get a new name, but has no rights of its
  // own to set.
  expect(link).toMatchObject({ kind: 'symlink', capabilities: { rename: true, posixMode: false } });
  await expect(setMode(link.version, 0o600, 'link')).rejects.toMatchObject(refused('FILE_UNSUPPORTED'));
});

test('nothing can be done to the root of all files', async () => {
  const { capabilities, version } = await mutations.getMutationContext(page.owner, '/');
  expect(Object.values(capabilities)).toEqual([false, false, false, false]);
  await expect(rename(version, 'new', '/')).rejects.toMatchObject(refused('FILE_UNSUPPORTED'));
});

const prepare = (paths: string[], mode = 'permanent') =>
  deletions.prepare(page.owner, { paths: paths.map(at), mode });
const remove = (confirmationId: string, requestId: string = randomUUID()) =>
  deletions.delete(page.owner, { requestId, confirmationId });

test('what was confirmed goes, with all that is in it, and nothing else', async () => {
  mkdirSync(at('kept'));
  writeFileSync(at('kept/file'), '');
  mkdirSync(at('tree/a/b'), { recursive: true });
  writeFileSync(at('tree/a/b/c'), '');
  // This link leads out of the tree. Deletion must remove the link without following it, so
  // "kept/file" has to survive.
  symlinkSync(at('kept'), at('tree/a/link'));
  // The bytes 0xE9 and 0xFF are not valid UTF-8 here, so a deletion that turned names into strings
  // would not find these entries again.
  mkdirSync(Buffer.from(at('tree/caf\xe9'), 'latin1'));
  writeFileSync(Buffer.from(at('tree/caf\xe9/\xff'), 'latin1'), 'no text in its name');
  writeFileSync(at('changing'), '');
  const { confirmationId } = await prepare(['tree', 'changing', 'old']);
  // Changed after the confirmation, this item alone is refused; "old", which comes after it, is
  // still deleted.
  writeFileSync(at('changing'), 'more');
  const requestId = randomUUID();
  const answer = await remove(confirmationId, requestId);
  expect(answer).toEqual({
    mode: 'permanent',
    results: [
      { path: at('tree'), ok: true },
      { path: at('changing'), ok: false, code: 'LOCAL_FILE_CHANGED' },
      { path: at('old'), ok: true },
    ],
  });
  expect(names()).toEqual(['changing', 'kept', 'kept/file']);
  // The same request id gets the remembered answer, though the files have gone. A new id meets a
  // confirmation that is already used up.
  expect(await remove(confirmationId, requestId)).toEqual(answer);
  await expect(remove(confirmationId)).rejects.toMatchObject(refused('REQUEST_CONFLICT'));
});

test('read-only files and folders of the person go, too', async () => {
  mkdirSync(at('tree/inner'), { recursive: true });
  writeFileSync(at('tree/inner/file'), '', { mode: 0o400 });
  // The file must be made first, since a folder with mode 0o500 takes no new entries. For the same
  // reason its entries can't be removed until it is writable again.
  chmodSync(at('tree/inner'), 0o500);
  chmodSync(at('old'), 0o400);
  const { confirmationId } = await prepare(['tree', 'old']);
  expect((await remove(confirmationId)).results).toMatchObject([{ ok: true }, { ok: true }]);
  expect(names()).toEqual([]);
});

test('a confirmation is for the page that asked, for two minutes, and for each item once', async () => {
  // Only the date is faked; the timers that limit the work stay real.
  vi.useFakeTimers({ toFake: ['Date'] });
  const late = await prepare(['old']);
  // The confirmation ends exactly at its limit, since expiresAt <= Date.now() already counts as
  // expired.
  vi.advanceTimersByTime(120_000);
  await expect(remove(late.confirmationId)).rejects.toMatchObject(refused('CONFIRMATION_EXPIRED'));
  const { confirmationId } = await prepare(['old']);
  // These deletions are built directly, without the clean-up that localFileDeletions registers.
  // The confirmation is therefore still there, and the check of its owner answers.
  page.reload();
  await expect(remove(confirmationId)).rejects.toMatchObject(refused('CALLER_FORBIDDEN'));

  mkdirSync(at('folder'));
  symlinkSync('folder', at('link'));
  writeFileSync(at('folder/file'), '');
  expect(() => prepare(['old', 'old'])).toThrow('LOCAL_REQUEST_INVALID');
  expect(() => prepare(['folder', 'folder/file'])).toThrow('LOCAL_REQUEST_INVALID');
  expect(() => prepare(Array(101).fill('old'))).toThrow('LOCAL_RESOURCE_LIMIT');
  // As text these paths lie apart, so the clash shows only once the real paths are known, as a
  // rejection. The calls above fail on the request alone and throw at once.
  await expect(prepare(['folder/file', 'link/file'])).rejects.toMatchObject(refused('REQUEST_INVALID'));
  expect(names()).toContain('old');
});

test('what the bin refuses stays', async () => {
  const bin = vi.spyOn(page.shell, 'moveToRecycleBin').mockRejectedValue(new Error('full'));
  const { confirmationId } = await prepare(['old'], 'trash');
  const requestId = randomUUID();
  // A refused item is part of a normal answer, which is remembered too, so the second round
  // doesn't ask the bin again.
  for (let count = 0; count < 2; count++)
    expect((await remove(confirmationId, requestId)).results).toEqual([
      { path: at('old'), ok: false, code: 'LOCAL_TRASH_UNAVAILABLE' },
    ]);
  expect(bin).toHaveBeenCalledExactlyOnceWith(at('old'));
  expect(names()).toEqual(['old']);
});

test('a change that nobody waits for any more is told as unknown, and keeps its disk until it has ended', async () => {
  let goOn = () => {};
  const { version } = await contextOf();
  const isReached = new Promise<void>((reached) =>
    vi.spyOn(native, 'renameLocalFileNoReplace').mockImplementationOnce(() => {
      // Reloading before this point could end the request before its change was submitted, and the
      // outcome would not be unknown.
      reached();
      return new Promise((resolve) => {
        goOn = () => {
          renameSync(at('old'), at('new'));
          resolve();
        };
      });
    }),
  );
  // The expectation is attached before the reload, so the rejection finds a handler when it comes.
  const outcome = expect(rename(version)).rejects.toMatchObject(refused('OPERATION_OUTCOME_UNKNOWN'));
  await isReached;
  page.reload();
  await outcome;
  await expect(create({ name: 'other' })).rejects.toMatchObject(refused('REQUEST_CONFLICT'));
  // /dev/shm is a file system of its own in memory, with another device number, so the busy disk
  // doesn't hold it up.
  const elsewhere = mkdtempSync('/dev/shm/kv-mutations-');
  await create({ parentPath: elsewhere });
  expect(readdirSync(elsewhere)).toEqual(['new']);
  rmSync(elsewhere, { recursive: true });
  goOn();
  // Each try has a new request id; with a fixed one, the remembered refusal would come back even
  // after the disk is free.
  await until(() => create({ name: 'other' }));
  expect(names()).toEqual(['new', 'other']);
});

test.runIf(canMount())('a share that has gone keeps nobody else from changing anything', async () => {
  const hung = await hungFolder();
  try {
    symlinkSync(hung.path, at('share'));
    // Six requests go to the share directly and six through a link, so both ways must leave other
    // work free to run.
    const paths = [hung.path, at('share')].flatMap((path) => Array<string>(6).fill(path));
    const waiting = paths.map((parentPath) => create({ parentPath }).catch((error) => error.code));
    expect(await create()).toEqual({ path: at('new') });
    expect(await rename((await contextOf()).version, 'renamed')).toEqual({ path: at('renamed') });
    expect(await Promise.all(waiting)).toContain('LOCAL_OPERATION_TIMEOUT');
    await create({ name: 'another' });
  } finally {
    hung.end();
  }
});

test('a name that a memory stick can’t hold is called that', async ({ skip }) => {
  skip(!canHaveMemoryStick(), 'only who may mount has a memory stick');
  const stick = memoryStick();
  try {
    // The plain name shows that the stick takes files at all, so the refusal that follows is due
    // to the name "12:30".
    await create({ parentPath: stick.path, name: 'plain' });
    await expect(create({ parentPath: stick.path, name: '12:30' })).rejects.toMatchObject(
      refused('NAME_INVALID'),
    );
  } finally {
    stick.end();
  }
});
