/*
 * Changes real files through the agent's tools and then takes the changes back with
 * takeBackChange, on a shared server and, where one can run, on an FTP server. The tools record
 * each change in AgentFileChangeStore, so the tests compare the file on disk with its record. The
 * first two tests share the server that shareServer puts into files.
 */
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../test/peers/agent_files';
import { callTool } from '../../../../test/peers/agent_tools';
import { shareServer } from '../../../../test/peers/shared_server';
import { until } from '../../../../test/peers/until';
import { accessToFtp, canRunFtpServer, startFtpServer } from '../../../../test/peers/vsftpd';
import { newId } from '../../../common/common';
import { sha256 } from '../../../common/digest';
import { addFtpConnection } from '../../ftp/connections';
import { AgentFileChangeStore } from '../records/file_changes';
import { toAgentFileChangeDTO } from '../records/page_records';
import { ftpWriteGuardedTool } from '../tools/ftp_texts';
import { fileListTool } from '../tools/remote_files';
import { fileWriteAtomicTool } from '../tools/server/file_write';
import { deleteLeftRows } from '../upkeep/run_deletion';
import { takeBackChange } from './taken_back';

let files: ServerFiles;
shareServer(ServerFiles.start, (server) => {
  files = server;
});

test('the person takes back what the agent did on a server, one change after the other, and nobody else’s', async () => {
  const path = files.make('site.conf', 'one');
  const write = async (old: string, content: string) => {
    const { data } = await files.call(fileWriteAtomicTool, { path, expectedSha256: sha256(old), content });
    return data.changeId;
  };
  // The second write expects the digest of 'two', so it has to follow the first. The file now
  // holds 'three', with two changes on record.
  const changes = [await write('one', 'two'), await write('two', 'three')];
  const text = () => readFileSync(path, 'utf8');
  // The first change left 'two' but the file holds 'three', so it can't be undone before the
  // second.
  await expect(takeBackChange(changes[0])).rejects.toThrow(`文件在此之后又被改动，已保持现状：${path}`);
  writeFileSync(path, 'theirs');
  await expect(takeBackChange(changes[1])).rejects.toThrow('已保持现状');
  expect(text()).toBe('theirs');
  const [refused] = new AgentFileChangeStore().list({ limit: 1 }).map(toAgentFileChangeDTO);
  expect(refused).toMatchObject({ status: 'rollback_failed', error: expect.stringContaining('已保持现状') });
  // A failed attempt is not final: once the file again holds what the change left there, the same
  // change can be taken back.
  writeFileSync(path, 'three');
  await takeBackChange(changes[1]);
  expect(text()).toBe('two');
  await takeBackChange(changes[0]);
  expect(text()).toBe('one');
  expect(new AgentFileChangeStore().list().map(({ status }) => status)).toEqual([
    'rolled_back',
    'rolled_back',
  ]);
  await expect(takeBackChange(changes[0])).rejects.toThrow('已恢复');
});

test('the copy of an old text goes from its server with the next login after its conversation', async () => {
  const path = files.make('other.conf', 'one');
  const written = { path, expectedSha256: sha256('one'), content: 'two' };
  const { data } = await files.call(fileWriteAtomicTool, written);
  const copy = String(data.backupPath);
  expect(readFileSync(copy, 'utf8')).toBe('one');
  // The run that made the change is gone.
  await deleteLeftRows();
  // Deleting the rows doesn't touch the server, so the copy outlives its record until somebody
  // logs in again.
  expect(new AgentFileChangeStore().list()).toEqual([]);
  expect(existsSync(copy)).toBe(true);
  await files.call(fileListTool, { path: '/' });
  // The call doesn't wait for this removal, hence the polling. The directory around the copy goes
  // too.
  await until(() => expect(existsSync(dirname(copy))).toBe(false));
  expect(readFileSync(path, 'utf8')).toBe('two');
});

test.runIf(canRunFtpServer)(
  'a file that is replaced by FTP comes back from the records, and lies nowhere beside',
  async () => {
    const server = await startFtpServer();
    try {
      const fields = { ...accessToFtp(server), name: 'Site' };
      const site = { kind: 'ftp', connectionId: addFtpConnection(fields, newId(), true).id } as const;
      // The single byte 0xe9 is not valid UTF-8, so reading and rewriting the file as text would
      // damage it. That is why buffers are compared below.
      const old = Buffer.from('caf\xe9\n', 'latin1');
      const path = server.write('page.html', old, 0o640);
      const args = { path, content: 'new', expectedSha256: sha256(old) };
      const { data } = await callTool(ftpWriteGuardedTool, args, [site]);
      expect(data).toMatchObject({ overwritten: true, canBeUndone: true });
      // Proves that no backup was put next to the file; the old bytes must come from the records.
      expect(readdirSync(dirname(path))).toEqual(['page.html']);
      const [change] = new AgentFileChangeStore().list({ limit: 1 });
      expect(change).toMatchObject({ path, status: 'applied', toolCallId: 'call' });
      writeFileSync(path, 'theirs');
      await expect(takeBackChange(change?.id)).rejects.toThrow('已保持现状');
      writeFileSync(path, 'new');
      await takeBackChange(change?.id);
      expect(readFileSync(path)).toEqual(old);
      // The mask drops the bits for the file type and leaves the permissions, which must be the
      // 0o640 from before the replacement.
      expect(statSync(path).mode & 0o777).toBe(0o640);
    } finally {
      await server.stop();
    }
  },
);
