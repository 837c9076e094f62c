/*
 * Deletes real files through the file tools and looks at the disk afterwards: the trash folder,
 * the note beside the stored file and the place where the file was. Before each test, HOME is
 * pointed at a link to a fresh folder, so the trash arises inside the test's own files. The tests
 * that write no `notes` themselves count on the helper to have put one there with the text `old`.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { failedWith, nativeFiles } from '../../../../../test/peers/native_files';
import { sha256 } from '../../../../common/digest';
import { MAX_CHANGED_BYTES } from '../../../../local/changed_file_limit';

const { at, text, carryOut } = nativeFiles();
beforeEach(() => {
  // A home can lie behind a link.
  mkdirSync(at('real home'));
  symlinkSync('real home', at('home'));
  vi.stubEnv('HOME', at('home'));
});
afterEach(() => void vi.unstubAllEnvs());

const trash = '.local/share/Trash';
/**
 * The digest is taken from the text a test believes to be in the file. A wrong text would have the
 * deletion refused as a changed file.
 */
const remove = (content = 'old') =>
  carryOut('local_file_delete', { path: 'notes', expectedSha256: sha256(content), mode: 'trash' });

test('a deleted file lies in the trash, with a note of where it was', async () => {
  expect(await remove()).toEqual({ ok: true, data: { status: 'trashed', path: at('notes') } });
  expect(existsSync(at('notes'))).toBe(false);
  const [name = ''] = readdirSync(at('home', trash, 'files'));
  expect(name).toMatch(/^[0-9a-f-]{36}-notes$/);
  expect(text(`home/${trash}/files/${name}`)).toBe('old');
  const note = readFileSync(at('home', trash, 'info', `${name}.trashinfo`), 'utf8');
  expect(note).toMatch(/^\[Trash Info\]\nPath=\/.*\/notes\nDeletionDate=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\n$/);
  expect(statSync(at('home', trash)).mode & 0o777).toBe(0o700);
});

test('a file as long as they may be is changed, taken back and deleted', async () => {
  // `first` and its line break take 6 bytes and each quote takes one, so the file is exactly
  // `MAX_CHANGED_BYTES` long. Quotes double in length when written as JSON. The patch swaps five
  // letters for five, so the length stays at the limit.
  const long = `first\n${'"'.repeat(MAX_CHANGED_BYTES - 6)}`;
  writeFileSync(at('notes'), long);
  const patch = { path: 'notes', operations: [{ find: 'first', replace: 'other' }] };
  const { ok, data } = await carryOut('local_file_write_atomic', patch);
  expect([ok, text('notes').slice(0, 6)]).toEqual([true, 'other\n']);
  const { changeId } = data as { changeId: string };
  expect(await carryOut('local_file_rollback', { changeId })).toMatchObject({ ok: true });
  // Compared outside of `expect`, so that a failure doesn't print both long texts.
  expect(text('notes') === long).toBe(true);
  expect(await remove(long)).toMatchObject({ ok: true });
  expect(existsSync(at('notes'))).toBe(false);
});

test.each<[why: string, spoil: () => void]>([
  [
    'is no folder',
    () => {
      mkdirSync(at('home/.local/share'), { recursive: true });
      writeFileSync(at('home', trash), '');
    },
  ],
  [
    'is open to others',
    () => {
      mkdirSync(at('home', trash), { recursive: true });
      // Set apart from `mkdirSync`, whose mode the umask of the process could narrow.
      chmodSync(at('home', trash), 0o755);
    },
  ],
])('a file stays when the trash %s', async (_, spoil) => {
  spoil();
  const result = await remove();
  expect(result).toMatchObject(failedWith('LOCAL_AGENT_CAPABILITY_UNAVAILABLE'));
  expect(result.data).toMatchObject({ code: 'LOCAL_TRASH_UNAVAILABLE' });
  expect(text('notes')).toBe('old');
});
