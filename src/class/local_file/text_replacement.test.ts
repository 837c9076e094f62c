import { createHash } from 'node:crypto';
import {
  chmodSync,
  chownSync,
  closeSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canMount, smallDisk } from '../../../test/peers/bad_disks';
import { attributesOf, setAttribute } from '../../../test/peers/extended_attributes';
import { copyExtendedAttributes } from '../../native/posix/extended_attributes';
import { renameNoReplace, swapNames } from '../../native/posix/system_calls';
import { replaceText } from '../../native/posix/text_replacement';
import type { LocalTextReplaceRequest } from '../../types/local_text_replacement';
import { LyingBeside } from '../storage/files_beside';
import { replaceLocalTextFile } from './text_replacement';

// These calls are mocked because they come right before the swap, when another program can do the most harm.
vi.mock('../../native/posix/extended_attributes', () => ({ copyExtendedAttributes: vi.fn() }));
vi.mock('../../native/posix/system_calls', async (original) => {
  const calls = await original<typeof import('../../native/posix/system_calls')>();
  return { ...calls, swapNames: vi.fn(calls.swapNames), renameNoReplace: vi.fn(calls.renameNoReplace) };
});

let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-text-'));
  writeFileSync(at('notes'), 'old');
  chmodSync(at('notes'), 0o640);
  writeFileSync(at('notes.part'), 'new');
});
afterEach(() => {
  vi.resetAllMocks();
  rmSync(folder, { recursive: true });
});

const at = (name: string) => join(folder, name);
const digestOf = (text: string) => createHash('sha256').update(text).digest('hex');
const { signal } = new AbortController();

/** The request that an editor makes if it has seen the files as they are now. */
function request(changes: Partial<LocalTextReplaceRequest> = {}): LocalTextReplaceRequest {
  const old = lstatSync(at('notes'), { bigint: true });
  const parent = lstatSync(folder, { bigint: true });
  return {
    target: at('notes'),
    temporary: at('notes.part'),
    create: false,
    digest: digestOf('old'),
    nextDigest: digestOf('new'),
    inode: String(old.ino),
    modifiedNs: String(old.mtimeNs),
    changedNs: String(old.ctimeNs),
    mode: String(old.mode),
    size: Number(old.size),
    parentDevice: String(parent.dev),
    parentInode: String(parent.ino),
    ...changes,
  };
}
const replace = (changes?: Partial<LocalTextReplaceRequest>) =>
  replaceLocalTextFile(request(changes), 'linux', signal);
/** The names in the folder, each with its text or the kind of thing that it is. */
const content = () =>
  Object.fromEntries(
    readdirSync(folder, { withFileTypes: true }).map((entry) => [
      entry.name,
      entry.isFile() ? readFileSync(at(entry.name), 'utf8') : entry.isDirectory() ? 'folder' : 'link',
    ]),
  );

test('a saved file has exactly the attributes of the old one, and no access that the folder gives to new files', async () => {
  setAttribute(at('notes'), 'user.tag', Buffer.from('important'));
  // An access list for everybody and for user 1234. Each entry has a kind, rights and a user number.
  const entries = [
    [1, 7, -1],
    [2, 4, 1234],
    [4, 5, -1],
    [16, 7, -1],
    [32, 0, -1],
  ];
  const list = Buffer.alloc(4 + 8 * entries.length);
  list.writeUInt32LE(2, 0);
  for (const [index, [kind = 0, rights = 0, id = 0]] of entries.entries()) {
    list.writeUInt16LE(kind, 4 + index * 8);
    list.writeUInt16LE(rights, 6 + index * 8);
    list.writeInt32LE(id, 8 + index * 8);
  }
  setAttribute(folder, 'system.posix_acl_default', list);
  rmSync(at('notes.part'));
  writeFileSync(at('notes.part'), 'new');
  expect(attributesOf(at('notes.part')).map(([name]) => name)).toEqual(['system.posix_acl_access']);

  expect(await replace()).toBeNull();
  expect(attributesOf(at('notes'))).toEqual([['user.tag', 'important']]);
  expect(content()).toEqual({ notes: 'new' });
});

test.runIf(process.getuid?.() === 0)(
  'a file that the new one can not belong to gets the text itself',
  async () => {
    const lying = vi.spyOn(LyingBeside.prototype, 'become').mockReturnValue();
    chownSync(at('notes'), 1, 1);
    const { ino } = statSync(at('notes'));
    const parentDescriptor = openSync(folder, 'r');
    expect(await replace({ parentDescriptor })).toBeNull();
    closeSync(parentDescriptor);
    expect(content()).toEqual({ notes: 'new' });
    expect(statSync(at('notes'))).toMatchObject({ ino, uid: 1, gid: 1, mode: 0o100640 });
    // With this note a save that was cut off is finished at the next start.
    expect(lying.mock.calls[0]).toEqual([
      [{ kind: 'content', path: expect.stringContaining(folder), into: at('notes'), size: 3 }],
    ]);
  },
);

test.each<[why: string, code: string, changes: Partial<LocalTextReplaceRequest>, meanwhile?: () => void]>([
  ['the old text has changed since', 'LOCAL_FILE_CHANGED', {}, () => writeFileSync(at('notes'), 'OLD')],
  ['the new text is not the one that was meant', 'LOCAL_FILE_CHANGED', { nextDigest: digestOf('newer') }],
  ['the old file has a second name', 'LOCAL_FILE_CHANGED', {}, () => linkSync(at('notes'), at('second'))],
  ['the new file lies elsewhere', 'LOCAL_FILE_CHANGED', { temporary: '/tmp/notes.part' }],
  ['another folder was meant', 'LOCAL_FILE_CHANGED', { parentInode: '1' }],
  ['the name of a new file is taken', 'LOCAL_FILE_EXISTS', { create: true }],
])('nothing is replaced when %s', async (_, code, changes, meanwhile) => {
  const asked = request(changes);
  meanwhile?.();
  const before = content();
  await expect(replaceLocalTextFile(asked, 'linux', signal)).rejects.toMatchObject({ code });
  expect(content()).toEqual(before);
});

test('a new file gets its name whole, and keeps its node', async () => {
  rmSync(at('notes'));
  const { ino } = statSync(at('notes.part'));
  writeFileSync(at('notes'), '');
  const asked = request({ create: true });
  rmSync(at('notes'));
  expect(await replaceLocalTextFile(asked, 'linux', signal)).toBeNull();
  expect(content()).toEqual({ notes: 'new' });
  expect(statSync(at('notes')).ino).toBe(ino);
});

/** The caller may only work in the folder for temporary files. */
function stageOf(text: string) {
  const { ino, dev } = statSync(tmpdir());
  return { root: tmpdir(), device: String(dev), inode: String(ino), contentBase64: btoa(text), backup: null };
}

test('with a stage the texts are written in place, with the old rights, and everything is receipted', async () => {
  rmSync(at('notes.part'));
  const stage = stageOf('new');
  const receipts = await replace({ agentStage: { ...stage, backup: at('notes.before') } });
  expect(content()).toEqual({ notes: 'new', 'notes.before': 'old' });
  expect(statSync(at('notes')).mode & 0o777).toBe(0o640);
  const receiptOf = (name: string) => {
    const info = lstatSync(at(name), { bigint: true });
    const { dev, ino, mtimeNs, ctimeNs, size } = info;
    const values = { device: dev, inode: ino, modifiedNs: mtimeNs, changedNs: ctimeNs, size };
    return Object.fromEntries(Object.entries(values).map(([key, value]) => [key, String(value)]));
  };
  expect(receipts).toEqual({ installed: receiptOf('notes'), backup: receiptOf('notes.before') });

  // A file outside of the caller's folder is refused, and so is a protected one.
  const outside = { ...stage, root: '/usr' };
  await expect(replace({ digest: digestOf('new'), agentStage: outside })).rejects.toMatchObject({
    code: 'LOCAL_FILE_CHANGED',
  });
  chmodSync(at('notes'), 0o440);
  await expect(replace({ digest: digestOf('new'), agentStage: stage })).rejects.toMatchObject({
    code: 'LOCAL_FILE_READ_ONLY',
  });
});

test.runIf(canMount())('on a full disk the old text stays', async () => {
  const disk = smallDisk();
  const before = folder;
  folder = disk.path;
  try {
    writeFileSync(at('notes'), 'old');
    const text = 'x'.repeat(50_000);
    await expect(replace({ nextDigest: digestOf(text), agentStage: stageOf(text) })).rejects.toMatchObject({
      code: 'LOCAL_FILE_NO_SPACE',
    });
    expect(content().notes).toBe('old');
  } finally {
    folder = before;
    disk.end();
  }
});

/**
 * Replaces the file in this process instead of the helper, so that `meanwhile` runs exactly before the swap.
 */
async function replaceHere(
  meanwhile?: () => void,
  changes?: Partial<LocalTextReplaceRequest>,
): Promise<void> {
  const home = process.cwd();
  vi.mocked(copyExtendedAttributes).mockImplementationOnce(() => meanwhile?.());
  try {
    await replaceText(request(changes), { isDue: false, canceled: signal, tell: async () => {} });
  } finally {
    process.chdir(home);
  }
}

test.each<[what: string, theirs: string, put: () => void]>([
  ['another file', 'theirs', () => writeFileSync(at('notes'), 'theirs')],
  ['a folder', 'folder', () => mkdirSync(at('notes'))],
  ['a link', 'link', () => symlinkSync('/etc/hostname', at('notes'))],
])('%s that another program puts there at the last moment keeps the name', async (_, theirs, put) => {
  const meanwhile = () => {
    rmSync(at('notes'));
    put();
  };
  await expect(replaceHere(meanwhile)).rejects.toThrow('LOCAL_FILE_CHANGED');
  expect(content()).toEqual({ notes: theirs, 'notes.part': 'new' });
});

test('what was written only for a replacement goes when that is refused', async () => {
  rmSync(at('notes.part'));
  const agentStage = { ...stageOf('new'), backup: at('notes.before') };
  const overwrite = () => {
    expect(Object.keys(content()).sort()).toEqual(['notes', 'notes.before', 'notes.part']);
    writeFileSync(at('notes'), 'theirs');
  };
  await expect(replaceHere(overwrite, { agentStage })).rejects.toThrow('LOCAL_FILE_CHANGED');
  expect(content()).toEqual({ notes: 'theirs' });
});

test.each([
  ['swap two names', [swapNames]],
  ['swap two names, nor keep one that is taken', [swapNames, renameNoReplace]],
])('a text is also replaced where the file system can not %s', async (_, missing) => {
  for (const call of missing)
    vi.mocked(call).mockImplementation(() => {
      throw Object.assign(new Error('EINVAL'), { code: 'EINVAL' });
    });
  const overwrite = () => writeFileSync(at('notes'), 'theirs');
  await expect(replaceHere(overwrite)).rejects.toThrow('LOCAL_FILE_CHANGED');
  expect(content()).toEqual({ notes: 'theirs', 'notes.part': 'new' });
  writeFileSync(at('notes'), 'old');
  await replaceHere();
  expect(content()).toEqual({ notes: 'new' });
});
