import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { type ServerFiles, shareServer } from '../../../../test/peers/agent_files';
import { until } from '../../../../test/peers/until';
import { sha256 } from '../../digest';
import { AgentFileChangeStore } from '../records/file_changes';
import { fileListTool } from '../tools/remote_files';
import { fileWriteAtomicTool } from '../tools/server/file_write';
import { deleteLeftRows } from '../upkeep/run_deletion';
import { takeBackChange } from './taken_back';

let files: ServerFiles;
shareServer((server) => {
  files = server;
});

test('the person takes back what the agent did on a server, one change after the other, and nobody else’s', async () => {
  const path = files.make('site.conf', 'one');
  const write = async (old: string, content: string) => {
    const { data } = await files.call(fileWriteAtomicTool, { path, expectedSha256: sha256(old), content });
    return data.changeId;
  };
  const changes = [await write('one', 'two'), await write('two', 'three')];
  const text = () => readFileSync(path, 'utf8');
  await expect(takeBackChange(changes[0])).rejects.toThrow(`文件在此之后又被改动，已保持现状：${path}`);
  writeFileSync(path, 'theirs');
  await expect(takeBackChange(changes[1])).rejects.toThrow('已保持现状');
  expect(text()).toBe('theirs');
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
  // Its run is gone.
  await deleteLeftRows();
  expect(new AgentFileChangeStore().list()).toEqual([]);
  expect(existsSync(copy)).toBe(true);
  await files.call(fileListTool, { path: '/' });
  await until(() => expect(existsSync(copy)).toBe(false));
  expect(readFileSync(path, 'utf8')).toBe('two');
});
