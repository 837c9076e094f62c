import { chmodSync, existsSync, readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openFileSession } from '../../../test/peers/file_session';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { changePermissions, readAttributes } from './attributes';
import { deleteEntry, moveEntries } from './changes';
import type { OnServer } from './open_server';
import type { SftpSession } from './session';

let handles: Handles;
let server: SshServer;
let session: SftpSession;
beforeAll(async () => {
  handles = openHandles();
  server = await startSshServer({ config: ['ForceCommand internal-sftp'] });
  session = await openFileSession(server);
});
afterAll(async () => {
  session.disconnect();
  await server.stop();
  handles.close();
});

const onServer: OnServer = (work) => {
  if (!session.files) throw new Error('The session has ended.');
  return work(session.files, session);
};

test('a login that may run no commands moves and deletes folders, and changes rights', async () => {
  const at = (path: string) => join(server.home, path);
  await onServer(async (files) => {
    for (const path of ['folder', 'folder/inner', 'into', 'outside']) await files.makeDirectory(at(path));
    await files.withFile(at('folder/inner/file'), 'create', async () => {});
  });
  writeFileSync(at('outside/file'), '');
  symlinkSync('../outside', at('folder/link'));
  chmodSync(at('folder/inner'), 0o2755);

  await moveEntries(onServer, [at('folder')], at('into'));
  const { uid, gid, mode, user } = await readAttributes(onServer, at('into/folder'));
  expect([mode, user]).toEqual(['0755', `${uid}`]);
  await changePermissions(onServer, at('into/folder'), '750', uid, gid, true);
  const rights = ['', 'inner', 'inner/file'].map((path) => statSync(at(`into/folder/${path}`)).mode & 0o7777);
  expect(rights).toEqual([0o750, 0o2750, 0o750]);
  expect(statSync(at('outside')).mode & 0o777).toBe(0o755);

  await deleteEntry(onServer, at('into/folder'));
  expect([readdirSync(at('into')), existsSync(at('outside/file'))]).toEqual([[], true]);
});
