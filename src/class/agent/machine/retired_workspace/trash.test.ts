import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { authorizedFolder } from '../../../../../test/peers/authorized_folder';
import { sha256 } from '../../../../common/digest';
import { trashLocalFile } from '../../../local_file/trash';
import { LocalAgentTrash } from './trash';

vi.mock('../../../local_file/trash', async (original) => {
  const module = await original<typeof import('../../../local_file/trash')>();
  return { trashLocalFile: vi.fn(module.trashLocalFile) };
});

const peer = authorizedFolder();
const { at, text } = peer;
const bin = '.local/share/Trash';
let trash: LocalAgentTrash;
beforeEach(() => {
  mkdirSync(at('home'));
  vi.stubEnv('HOME', at('home'));
  trash = new LocalAgentTrash(peer.workspaces);
});
afterEach(() => void vi.unstubAllEnvs());

const remove = (old = 'old', signal = new AbortController().signal) =>
  trash.delete(
    peer.id,
    peer.call(),
    { path: at('notes'), expectedSha256: sha256(old), mode: 'trash' },
    signal,
  );

test('a deleted file lies in the trash, with a note of where it was', async () => {
  const running = remove();
  await expect(remove()).rejects.toThrow('LOCAL_REQUEST_CONFLICT');
  expect(await running).toEqual({ status: 'trashed', path: at('notes') });
  expect(existsSync(at('notes'))).toBe(false);
  const [name = '', ...others] = readdirSync(at('home', bin, 'files'));
  expect(others).toEqual([]);
  expect(text(`home/${bin}/files/${name}`)).toBe('old');
  expect(readFileSync(at('home', bin, 'info', `${name}.trashinfo`), 'utf8')).toMatch(/^\[Trash Info\]\n/);
});

test.each<[code: string, old: string, spoil: () => void]>([
  ['LOCAL_FILE_CHANGED', 'other', () => {}],
  ['LOCAL_FILE_READ_ONLY', 'old', () => chmodSync(at('notes'), 0o444)],
  [
    'LOCAL_TRASH_UNAVAILABLE',
    'old',
    () => {
      mkdirSync(at('home/.local/share'), { recursive: true });
      writeFileSync(at('home', bin), '');
    },
  ],
])('a file stays in its place: %s', async (code, old, spoil) => {
  spoil();
  expect(await remove(old)).toEqual({ status: 'failed', path: at('notes'), code });
  expect(text('notes')).toBe('old');
});

test('a stop before the move keeps the file, and one in the middle tells where to look', async () => {
  const path = at('notes');
  const code = 'LOCAL_OPERATION_CANCELED';
  expect(await remove('old', AbortSignal.abort())).toEqual({ status: 'cancelled', path, code });
  expect(text('notes')).toBe('old');
  vi.mocked(trashLocalFile).mockImplementationOnce(async (_, { onMove }) => {
    onMove('/trash/notes');
    throw new Error('the helper was killed');
  });
  const unknown = { status: 'unknown', code: 'LOCAL_OPERATION_OUTCOME_UNKNOWN' };
  expect(await remove()).toEqual({ ...unknown, path, recoveryPath: '/trash/notes' });
});
