/*
 * Runs the router's file operations against FTP servers and checks the answers, the refusals and
 * what then lies on the disk. The first group shares one real server, one saved site and one call,
 * so its tests build on the same login and the same home folder. The second group starts a
 * scripted server for each test, which gives chosen replies to chosen commands, such as an outage
 * that a real server won't show on request.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest';
import { startAgentCall } from '../../../../test/peers/agent_call';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { type FtpScript, startScriptedFtp } from '../../../../test/peers/scripted_ftp';
import { until } from '../../../../test/peers/until';
import { accessToFtp, canRunFtpServer, type FtpServer, startFtpServer } from '../../../../test/peers/vsftpd';
import { newId } from '../../../common/common';
import { sha256 } from '../../../common/digest';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { addFtpConnection } from '../../ftp/connections';
import type { ResourceScope } from './operations';
import { createCurrentAgentExecutionRouter } from './router';

const router = createCurrentAgentExecutionRouter();
let handles: Handles;
// Vitest runs this before the hooks of the groups below, which already save connections.
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

/**
 * Saves the server under a new id, and gives the reference by which the router's operations name
 * it.
 */
function saveSite(server: { port: number }): AgentResourceRef {
  const fields = { ...accessToFtp(server), name: 'Site', remark: 'Careful' };
  return { kind: 'ftp', connectionId: addFtpConnection(fields, newId(), true).id };
}

// Where no FTP server can run, this group is skipped; the scripted servers further down are still
// tested.
describe.skipIf(!canRunFtpServer)('on a real server', () => {
  let server: FtpServer;
  let site: AgentResourceRef;
  let call: ResourceScope;
  beforeAll(async () => {
    // Listings leave out `.hidden`, but the server still answers when asked for it by name. The
    // third test needs such a file.
    server = await startFtpServer(['hide_file={.hidden}']);
    site = saveSite(server);
    call = await startAgentCall([site]);
  });
  afterAll(async () => {
    await router.endCall(call);
    await server.stop();
  });

  test('the model learns of a site what is no secret', async () => {
    // `toEqual` accepts no further field that has a value, so a login name or password in the
    // answer would fail here.
    expect(await router.context(call, site, 'resource.context')).toEqual({
      ...{ id: expect.any(String), name: 'Site', host: 'localhost', port: server.port, remark: 'Careful' },
      ...{ secure: 'plain', anonymous: false, usesProxy: false, homeDirectory: server.home },
    });
  });

  test('files are found, read and written over the one login of the call', async () => {
    // In UTF-8 the file has five bytes: `a` is byte 0, `界` is bytes 1 to 3, and `b` is byte 4.
    const path = server.write('file', 'a界b', 0o640);
    const read = (offset: number, limit: number, from = path) =>
      router.read(call, site, 'file.read', from, offset, limit);
    // The heading takes 13 bytes and each row 10, so offset 8003 is where row 800 starts, and 20
    // bytes are two rows. Nothing in them tells that the second column holds passwords; that must
    // come from the first line, far ahead of the page.
    const table = server.write('table', `url,password\n${'a,hunter2\n'.repeat(900)}`);
    expect(await read(8003, 20, table)).toMatchObject({ content: 'a,[redacted]\na,[redacted]\n' });
    // Bytes 1 to 4 reach the end, so the next offset equals the size. The digest is that of the
    // whole file, not of the page.
    expect(await read(1, 4)).toEqual({
      ...{ path, offset: 1, limit: 4, bytesRead: 4, nextOffset: 5, sizeBytes: 5, eof: true },
      ...{ content: '界b', encoding: 'utf8', sha256: sha256('a界b') },
    });
    // An offset right at the end is no error: the page is empty.
    expect(await read(5, 9)).toMatchObject({ bytesRead: 0, content: '', eof: true });
    // One byte is left after these four, so this isn't the end.
    expect(await read(0, 4)).toMatchObject({ bytesRead: 4, content: 'a界', eof: false });
    expect(await router.stat(call, site, 'file.stat', path)).toEqual({
      ...{ path, name: 'file', type: 'file', sizeBytes: 5, permissions: { user: 6, group: 4, world: 0 } },
      rawModifiedAt: expect.stringMatching(/^\w{3} +\d/),
    });

    // Writes to the file that was just read, so each attempt meets an existing one.
    const write = (text: string, overwrite: boolean) =>
      router.upload(call, site, 'file.write', path, Buffer.from(text), { overwrite });
    await expect(write('new', false)).rejects.toThrow('目标文件已存在；请明确提供 overwrite=true');
    expect(await write('new', true)).toMatchObject({
      bytesWritten: 3,
      overwritten: true,
      changeId: expect.any(String),
    });
    // Read from the disk and not through the router: the new content is there, and the rights 0640
    // have outlived the replacement.
    expect([readFileSync(path, 'utf8'), statSync(path).mode & 0o777]).toEqual(['new', 0o640]);
    const upload = join(server.home, 'upload');
    // A NUL byte makes the content binary. It can be uploaded, but not read as text.
    const binary = Buffer.from('a\0');
    expect(
      await router.upload(call, site, 'artifact.upload', upload, binary, { overwrite: false }),
    ).toMatchObject({ bytesWritten: 2, overwritten: false, sha256: expect.stringMatching(/^[\da-f]{64}$/) });
    await expect(router.read(call, site, 'file.read', upload, 0, 9)).rejects.toThrow(
      'FTP 文件包含二进制内容',
    );
    // The context of the first test came over this login too, as the whole group shares the call.
    expect(server.log().match(/OK LOGIN/g)).toHaveLength(1);
  });

  test('folders and names that no listing shows are there all the same', async () => {
    const at = (name: string) => join(server.home, 'tree', name);
    const hidden = server.write('tree/.hidden', 'secret');
    // Neither `made` nor `deep` exists yet, so both have to be created.
    await router.mkdir(call, site, 'file.write', at('made/deep'));
    const rename = (from: string, to: string, overwrite = false) =>
      router.rename(call, site, 'file.rename', at(from), at(to), overwrite);
    // Both writes below must be refused, so their content doesn't matter.
    const write = (path: string, overwrite: boolean) =>
      router.upload(call, site, 'file.write', path, Buffer.alloc(0), { overwrite });
    await expect(write(hidden, false)).rejects.toThrow('目标文件已存在');
    // Leave to overwrite covers files, not folders.
    await expect(write(at('made'), true)).rejects.toThrow('目标路径不是普通文件');
    await expect(rename('made/deep', '.hidden')).rejects.toThrow('新路径已存在；请明确提供 overwrite=true');
    await expect(rename('gone', 'new')).rejects.toThrow('旧路径不存在');
    await rename('made/deep', 'moved');
    // The match covers the length of the list, so it also proves that `.hidden` isn't listed,
    // though it is still there.
    expect(await router.list(call, site, 'file.list', at(''))).toMatchObject([
      { name: 'made', type: 'directory' },
      { name: 'moved', type: 'directory' },
    ]);
    const remove = (name: string) => router.delete(call, site, 'file.delete', at(name));
    expect(await remove('moved')).toEqual({ path: at('moved'), type: 'directory' });
    // No listing tells whether this is a file or a folder, so the type must be found out in
    // another way.
    expect(await remove('.hidden')).toEqual({ path: hidden, type: 'file' });
    await expect(remove('gone')).rejects.toThrow();
    // Unlike the server's listing, `readdirSync` shows hidden names, so `.hidden` is really gone.
    expect(readdirSync(at(''))).toEqual(['made']);
  });
});

describe('where the server', () => {
  const ends: (() => void)[] = [];
  afterEach(() => {
    // `splice(0)` empties the list while handing out its items, so no server is closed a second
    // time after a later test.
    for (const end of ends.splice(0)) end();
  });
  async function open(script: FtpScript, signal?: AbortSignal) {
    const server = await startScriptedFtp(script);
    ends.push(() => server.close());
    const site = saveSite(server);
    return { server, site, call: await startAgentCall([site], signal) };
  }

  test.each([
    [
      'has no SIZE, what is there is asked for by another way',
      { SIZE: '500 Unknown', RNFR: '350 Ready' },
      '已存在',
    ],
    ['is out of order, nobody guesses', { SIZE: '451 Try later', RNFR: '451 Try later' }, '未能确认'],
    ['keeps it to itself, nobody guesses', { SIZE: '550 Failed', RNFR: '550 Permission denied' }, '未能确认'],
  ])('%s', async (_, replies, refusal) => {
    // The empty listings show nothing, so the replies to SIZE and RNFR must decide. 350 to RNFR
    // means that the name exists. 451 tells nothing about it, and 550 may mean a missing file as
    // well as a forbidden one.
    const { server, site, call } = await open({ listings: {}, replies });
    const writing = router.upload(call, site, 'file.write', '/file', Buffer.from('new'), {
      overwrite: false,
    });
    await expect(writing).rejects.toThrow(refusal);
    // STOR would replace a file of that name, so it mustn't be sent before the question is
    // settled.
    expect(server.commands.join()).not.toContain('STOR');
    await router.endCall(call);
  });

  test('stands still, a stop ends the wait, and the call reaches nothing any more', async () => {
    const stop = new AbortController();
    const { server, site, call } = await open({ listings: {}, replies: { MKD: ' ' } }, stop.signal);
    // The expectation is attached before the stop, so the rejection finds a handler when it comes.
    const making = expect(router.mkdir(call, site, 'file.write', '/new')).rejects.toThrow('资源操作已取消');
    // Without this wait the stop might come during the login, and not while MKD is waiting for its
    // reply.
    await until(() => expect(server.commands).toContain('MKD /new'));
    stop.abort();
    await making;
    // The root is described without asking the server, yet even this is refused once the call has
    // been stopped.
    await expect(router.stat(call, site, 'file.stat', '/')).rejects.toThrow('资源操作已取消');
    await expect(router.context(call, site, 'resource.context')).rejects.toThrow('资源操作已取消');
  });
});
