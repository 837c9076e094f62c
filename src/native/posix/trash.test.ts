import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { identityOf } from '../../../test/peers/native_identity';
import { sha256 } from '../../common/digest';
import { renameNoReplace } from './system_calls';
import { trashFile } from './trash';

// The test acts right before this call, the last one that another program can come ahead of.
vi.mock('./system_calls', async (original) => {
  const calls = await original<typeof import('./system_calls')>();
  return { ...calls, renameNoReplace: vi.fn(calls.renameNoReplace) };
});
const { renameNoReplace: rename } = await vi.importActual<typeof import('./system_calls')>('./system_calls');

const start = process.cwd();
let folder = '';
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-trash-')));
  writeFileSync(at('notes'), 'text');
});
afterEach(() => {
  process.chdir(start);
  rmSync(folder, { recursive: true });
});
const at = (...names: string[]) => join(folder, ...names);

function trash(): void {
  const expected = identityOf(at('notes'));
  const root = { path: folder, device: expected.parentDevice, inode: expected.parentInode };
  trashFile({
    path: at('notes'),
    root,
    expected,
    digest: sha256('text'),
    home: folder,
    trash: 'Trash',
    name: 'a',
  });
}

test.each<[what: string, put: () => void]>([
  ['a folder', () => mkdirSync(at('notes'))],
  ['another file with the same text', () => writeFileSync(at('notes'), 'text')],
])('%s that takes the place of the file at the last moment is back in it', (_, put) => {
  vi.mocked(renameNoReplace).mockImplementationOnce((...names) => {
    renameSync(at('notes'), at('moved'));
    put();
    rename(...names);
  });
  expect(trash).toThrow('LOCAL_FILE_CHANGED');
  expect(readdirSync(folder).sort()).toEqual(['Trash', 'moved', 'notes']);
  expect(readdirSync(at('Trash'), { recursive: true }).sort()).toEqual(['files', 'info']);
});

test('a file whose move fails stays, and nothing tells of it in the trash', () => {
  vi.mocked(renameNoReplace).mockImplementationOnce(() => {
    throw Object.assign(new Error('EXDEV'), { code: 'EXDEV' });
  });
  expect(trash).toThrow('LOCAL_TRASH_UNAVAILABLE');
  expect(readFileSync(at('notes'), 'utf8')).toBe('text');
  expect(readdirSync(at('Trash'), { recursive: true }).sort()).toEqual(['files', 'info']);
});
