import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { identityOf } from '../../../test/peers/native_identity';
import { displace } from '../../native/posix/displace';
import * as systemCalls from '../../native/posix/system_calls';
import { displaceLocalTransferTarget, renameLocalTransferNoReplace } from './native_rename';

vi.mock('../../native/posix/system_calls', { spy: true });

let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-move-'));
  mkdirSync(at('here'));
  mkdirSync(at('there'));
  writeFileSync(at('here/file'), 'text');
});
afterEach(() => rmSync(folder, { recursive: true }));

const at = (name: string) => join(folder, name);
const { signal } = new AbortController();
function moving(source: string, target: string) {
  const parent = lstatSync(dirname(target), { bigint: true });
  const targetParentDevice = String(parent.dev);
  return {
    source,
    target,
    expected: identityOf(source),
    targetParentDevice,
    targetParentInode: String(parent.ino),
  };
}
const listed = () => readdirSync(folder, { recursive: true }).sort();

test('a folder moves with all that is in it, but never onto a name that is taken, nor through a link', async () => {
  const move = (request: ReturnType<typeof moving>) => renameLocalTransferNoReplace(request, 'linux', signal);
  await move(moving(at('here'), at('there/here')));
  expect(listed()).toEqual(['there', 'there/here', 'there/here/file']);

  writeFileSync(at('file'), 'other');
  const onto = moving(at('there/here/file'), at('file'));
  await expect(move(onto)).rejects.toMatchObject({
    name: 'LocalTransferError',
    code: 'LOCAL_TRANSFER_CONFLICT',
  });

  const away = moving(at('there/here/file'), at('there/file'));
  renameSync(at('there'), at('moved'));
  symlinkSync(at('moved'), at('there'));
  await expect(move(away)).rejects.toMatchObject({ code: 'LOCAL_TRANSFER_SOURCE_CHANGED' });

  symlinkSync('nowhere', at('link'));
  await expect(move(moving(at('link'), at('moved/link')))).rejects.toMatchObject({
    code: 'LOCAL_TRANSFER_SOURCE_CHANGED',
  });
});

test('another volume is told from every other failure', async () => {
  const other = mkdtempSync('/dev/shm/kv-move-');
  try {
    await expect(
      renameLocalTransferNoReplace(moving(at('here/file'), join(other, 'file')), 'linux', signal),
    ).rejects.toMatchObject({ name: 'Error', code: 'EXDEV' });
  } finally {
    rmSync(other, { recursive: true });
  }
});

function displacing() {
  writeFileSync(at('here/next'), 'new');
  const names = { source: at('here/next'), target: at('here/file'), backup: at('here/old') };
  return { ...names, expected: identityOf(names.source), expectedTarget: identityOf(names.target) };
}
const texts = () =>
  Object.fromEntries(readdirSync(at('here')).map((name) => [name, readFileSync(at(`here/${name}`), 'utf8')]));

test('a finished copy takes the older file’s place, which lives on as the backup', async () => {
  await displaceLocalTransferTarget(displacing(), 'linux', signal);
  expect(texts()).toEqual({ file: 'new', old: 'text' });
});

/** Runs in this process, where a file system that can't swap names, and a bad moment, can be had. */
test.each([true, false])('what can’t be replaced after all keeps its name; names swapped: %s', (canSwap) => {
  const home = process.cwd();
  if (!canSwap) {
    vi.mocked(systemCalls.swapNames).mockImplementation(() => {
      throw Object.assign(new Error(), { code: 'EINVAL' });
    });
  }
  try {
    const request = displacing();
    writeFileSync(at('here/old'), 'somebody’s');
    expect(() => displace(request)).toThrow('EEXIST');
    expect(texts()).toEqual({ file: 'text', next: 'new', old: 'somebody’s' });
    rmSync(at('here/old'));
    displace({
      ...request,
      expected: identityOf(request.source),
      expectedTarget: identityOf(request.target),
    });
    expect(texts()).toEqual({ file: 'new', old: 'text' });
  } finally {
    process.chdir(home);
    vi.mocked(systemCalls.swapNames).mockReset();
  }
});
