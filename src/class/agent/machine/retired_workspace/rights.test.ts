import { writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { authorizedFolder } from '../../../../../test/peers/authorized_folder';
import { becomeOrdinaryUser } from '../../../../../test/peers/ordinary_user';
import { LocalAgentFiles } from './files';

becomeOrdinaryUser();
const peer = authorizedFolder();

test('a file that may not be read ends a search for lines, and none for names', async () => {
  writeFileSync(peer.at('hidden'), 'old', { mode: 0o200 });
  const files = new LocalAgentFiles(peer.workspaces);
  const search = (mode: 'name' | 'content') =>
    files.search(peer.id, { query: 'hidden', mode }, new AbortController().signal);
  await expect(search('content')).rejects.toThrow('LOCAL_FILE_PERMISSION_DENIED');
  expect(await search('name')).toMatchObject({ matches: [{ path: peer.at('hidden') }] });
});
