/** What the file tools may do for an ordinary user. The helper's processes inherit the user that this file becomes. */
import { chmodSync, chownSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { failedWith, nativeFiles, writeOf } from '../../../../../test/peers/native_files';
import { asRoot, becomeOrdinaryUser, isRoot } from '../../../../../test/peers/ordinary_user';
import { sha256 } from '../../../../common/digest';

// Stands before everything else here, since permission bits don't hold back a superuser: run as
// root, the refusals expected below wouldn't come.
becomeOrdinaryUser();
const { at, text, names, carryOut } = nativeFiles();
const DENIED = 'LOCAL_AGENT_PERMISSION_DENIED';

test('a file is written, taken back and deleted', async () => {
  // Set beforehand so that the last check of the mode covers both steps: the write and the taking
  // back each have to keep the permission bits.
  chmodSync(at('notes'), 0o640);
  const { data } = await carryOut('local_file_write_atomic', writeOf('new'));
  expect(text('notes')).toBe('new');
  const { changeId } = data as { changeId: string };
  expect(await carryOut('local_file_rollback', { changeId })).toMatchObject({ ok: true });
  expect(text('notes')).toBe('old');
  expect(statSync(at('notes')).mode & 0o777).toBe(0o640);
  mkdirSync(at('home'));
  // What the deletion puts under the home folder thus stays inside the test folder. The final
  // listing then proves that `notes` is gone and that nothing else was left beside it.
  vi.stubEnv('HOME', at('home'));
  const request = { path: 'notes', expectedSha256: sha256('old'), mode: 'trash' };
  expect(await carryOut('local_file_delete', request)).toMatchObject({ ok: true });
  vi.unstubAllEnvs();
  expect(names()).toEqual(['home']);
});

test('nothing changes in a folder that may not be written, and what may not be read stays unread', async () => {
  // The owner may list and enter the folder but can't add, rename or remove entries in it.
  chmodSync(at(), 0o500);
  const refused = await carryOut('local_file_write_atomic', writeOf('new'));
  chmodSync(at(), 0o700);
  expect(refused).toMatchObject(failedWith(DENIED));
  expect(text('notes')).toBe('old');
  expect(names()).toEqual(['notes']);

  // Mode 0o200 lets the owner write but not read. `stat` needs no right to read the file, so its
  // six bytes are still reported.
  writeFileSync(at('hidden'), 'secret', { mode: 0o200 });
  expect(await carryOut('native_file_read', { path: 'hidden' })).toMatchObject(failedWith(DENIED));
  const known = await carryOut('native_file_stat', { path: 'hidden' });
  expect(known).toMatchObject({ ok: true, data: { sizeBytes: 6 } });
  const found = await carryOut('native_file_search', { path: '.', query: 'o' });
  const failures = [{ path: at('hidden'), code: 'LOCAL_FILE_PERMISSION_DENIED' }];
  expect(found).toMatchObject({ ok: false, error: DENIED, data: { partial: true, failures } });
  expect(found.data).toMatchObject({ matches: [{ path: at('notes'), line: 1 }] });
});

test.runIf(isRoot)('somebody else’s file stays theirs', async () => {
  asRoot(() => {
    chownSync(at('notes'), 0, 0);
    // Everybody may write into the file, so the refusal has to come from its owner being somebody
    // else, not from its mode.
    chmodSync(at('notes'), 0o666);
  });
  expect(await carryOut('local_file_write_atomic', writeOf('new'))).toMatchObject(failedWith(DENIED));
  expect(statSync(at('notes')).uid).toBe(0);
  expect(text('notes')).toBe('old');
  expect(names()).toEqual(['notes']);
});
