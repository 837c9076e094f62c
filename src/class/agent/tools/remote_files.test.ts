import { chmodSync, chownSync, existsSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { ServerFiles } from '../../../../test/peers/agent_files';
import { callTool, lookFirst, saveServer } from '../../../../test/peers/agent_tools';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { type SshServer, startSshServer } from '../../../../test/peers/sshd';
import { accessToFtp, canRunFtpServer, type FtpServer, startFtpServer } from '../../../../test/peers/vsftpd';
import { newId } from '../../../common/common';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { addFtpConnection } from '../../ftp/connections';
import {
  fileChmodTool,
  fileListTool,
  fileMkdirTool,
  fileRenameTool,
  ftpDeleteTool,
  ftpReadTool,
  ftpWriteGuardedTool,
} from './remote_files';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

describe('on a host', () => {
  let server: SshServer;
  let host: AgentResourceRef;
  beforeAll(async () => {
    server = await startSshServer();
    host = saveServer(server);
  });
  afterAll(() => server.stop());

  test('folders are made, renamed and listed, and rights are set', async () => {
    const call = (tool: typeof fileListTool, args: object) => callTool(tool, { ...args }, [host]);
    const folder = join(server.home, 'many');
    expect(await call(fileMkdirTool, { path: folder })).toEqual({ ok: true });
    for (let number = 0; number <= 500; number++) writeFileSync(join(folder, `${number}`), '');
    const listed = await call(fileListTool, { path: folder });
    const entry = expect.stringMatching(/^-rw-r--r-- 1 \S+ \S+ 0 \w+ \d+ \S+ \d+$/);
    expect(listed).toMatchObject({ data: { entries: Array(500).fill(entry), total: 501, truncated: true } });
    const oldPath = join(folder, '0');
    const newPath = join(folder, '1');
    const { uid, gid } = statSync(folder);
    chownSync(oldPath, uid, gid);
    await expect(call(fileRenameTool, { oldPath, newPath })).rejects.toThrow('新路径已存在');
    await expect(call(fileRenameTool, { oldPath, newPath: oldPath })).rejects.toThrow('新旧路径不能相同');
    expect(await call(fileRenameTool, { oldPath, newPath, overwrite: true })).toMatchObject({
      data: { overwritten: true, canBeUndone: false },
    });
    expect(await call(fileChmodTool, { path: newPath, mode: '640' })).toMatchObject({
      data: { mode: '0640', previousMode: '0644' },
    });
    expect([existsSync(oldPath), statSync(newPath).mode & 0o777]).toEqual([false, 0o640]);
    chmodSync(folder, 0o3700);
    await call(fileChmodTool, { path: folder, mode: '0775' });
    expect(statSync(folder).mode & 0o7777).toBe(0o3775);
    await expect(call(fileMkdirTool, { path: '/' })).rejects.toThrow('path 不能是根目录');

    // What is judged and approved is the text of a path.
    const link = join(server.home, 'link');
    symlinkSync(folder, link);
    const args = { oldPath: join(link, '1'), newPath: join(link, 'new') };
    for (const [tool, asked, real] of [
      [fileMkdirTool, { path: args.newPath }, 'new'],
      [fileRenameTool, args, '1'],
      [fileRenameTool, { ...args, oldPath: newPath }, 'new'],
      [fileChmodTool, { path: link, mode: '700' }, ''],
      [fileChmodTool, { path: `/proc/self/root${newPath}`, mode: '700' }, '1'],
    ] as const)
      await expect(call(tool, asked)).rejects.toThrow(
        `请改用真实路径：${join(folder, real)}`.replace(/\/$/, ''),
      );
  });
});

test('nobody is kept out of their home unasked, wherever it lies', async () => {
  const files = await ServerFiles.start();
  const { home } = files.server;
  const before = statSync(home).mode;
  for (const mode of ['600', '777'])
    await expect(files.call(fileChmodTool, { path: home, mode })).rejects.toThrow('主目录');
  const renaming = { oldPath: home, newPath: `${home}-old` };
  await expect(files.call(fileRenameTool, renaming)).rejects.toThrow('主目录');
  expect(statSync(home).mode).toBe(before);
  // The person may have a reason.
  const { call } = await files.lookFirst(fileChmodTool, { path: home, mode: '700' });
  expect(call.found).toEqual({});
  const asked = await files.lookFirst(fileChmodTool, { path: home, mode: '775' });
  expect(asked.call.found).toEqual({ homeOf: expect.any(String) });
  expect(await files.call(fileChmodTool, asked.call)).toMatchObject({ ok: true });
  await files.stop();
});

test('a file gets the name that was agreed to, and replaces the one that was seen', async () => {
  const files = await ServerFiles.start();
  const [oldPath, newPath] = [files.make('new.db', 'new'), files.make('shop.db', 'a shop')];
  const args = { oldPath, newPath, overwrite: true };
  const look = async () => (await files.lookFirst(fileRenameTool, args)).call;
  const refused = files.lookFirst(fileRenameTool, { ...args, overwrite: false });
  await expect(refused).rejects.toThrow('overwrite=true');
  const seen = await look();
  expect(seen.found).toMatchObject({ sizeBytes: 3, replacedBytes: 6 });
  for (const path of [oldPath, newPath]) {
    const asked = await look();
    writeFileSync(path, 'something else');
    await expect(files.call(fileRenameTool, asked)).rejects.toThrow(path);
  }
  expect(await files.call(fileRenameTool, await look())).toMatchObject({ ok: true });
  await files.stop();
});

describe.skipIf(!canRunFtpServer)('on an FTP server', () => {
  let server: FtpServer;
  let site: AgentResourceRef;
  beforeAll(async () => {
    server = await startFtpServer();
    const fields = { ...accessToFtp(server), name: 'Site' };
    site = { kind: 'ftp', connectionId: addFtpConnection(fields, newId(), true).id };
  });
  afterAll(() => server.stop());

  test('texts are read and written, and nothing is replaced unasked or by what was blanked', async () => {
    const call = (tool: typeof ftpReadTool, args: object) => callTool(tool, { ...args }, [site]);
    const path = server.write('text', 'old');
    expect(await call(ftpReadTool, { path })).toMatchObject({ data: { content: 'old', eof: true } });
    await expect(call(ftpWriteGuardedTool, { path, content: 'new' })).rejects.toThrow('目标文件已存在');
    await expect(
      call(ftpWriteGuardedTool, { path, content: 'password=[redacted]', overwrite: true }),
    ).rejects.toThrow();
    expect(await call(ftpReadTool, { path })).toMatchObject({ data: { content: 'old' } });
    // What a colleague has written since the card was read stays.
    const asked = await lookFirst(ftpWriteGuardedTool, { path, content: 'new', overwrite: true }, [site]);
    expect(asked.found).toMatchObject({ replacedBytes: 3, files: [{ path, before: expect.any(String) }] });
    server.write('text', 'odd');
    await expect(call(ftpWriteGuardedTool, asked)).rejects.toThrow(path);
    await call(ftpWriteGuardedTool, { path, content: 'new', overwrite: true });
    expect(await call(ftpReadTool, { path })).toMatchObject({ data: { content: 'new' } });

    symlinkSync(server.home, join(server.home, 'folder'));
    symlinkSync('text', join(server.home, 'link'));
    for (const name of ['folder/text', 'link']) {
      const leading = { path: join(server.home, name), content: 'led astray', overwrite: true };
      for (const tool of [ftpReadTool, ftpWriteGuardedTool])
        await expect(call(tool, leading)).rejects.toThrow(`请改用真实路径：${path}`);
    }
    expect(await call(ftpDeleteTool, { path })).toMatchObject({ data: { type: 'file' } });
  });
});
