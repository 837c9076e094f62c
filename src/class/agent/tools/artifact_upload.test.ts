/*
 * Uploads a stored text to a real server over both ways, SFTP and FTP, and reads the file back
 * from disk to compare it. The server and the artifact are set up once and shared by both tests.
 * Each test builds on the files it wrote before: a refusal for an existing file, for instance,
 * needs the upload ahead of it. The FTP test is skipped where no FTP server can run.
 */
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../test/peers/agent_files';
import { callTool, lookFirst } from '../../../../test/peers/agent_tools';
import { shareServer } from '../../../../test/peers/shared_server';
import { accessToFtp, canRunFtpServer, startFtpServer } from '../../../../test/peers/vsftpd';
import { newId } from '../../../common/common';
import { addFtpConnection } from '../../ftp/connections';
import { DatabaseAgentArtifactStore } from '../records/artifacts';
import { fileUploadArtifactTool, ftpUploadArtifactTool } from './artifact_upload';

// The emoji begins on one page and ends on the next.
const TEXT = `${'a'.repeat(15_999)}😀\r\n`;
/**
 * The hash covers the UTF-8 bytes. These are 15,999 for the letters, 4 for the emoji and 2 for the
 * line ending, 16,005 in all, though the length of the string is 16,003.
 */
const sha256 = createHash('sha256').update(TEXT).digest('hex');

let files: ServerFiles;
let artifactId: string;
shareServer(ServerFiles.start, async (started) => {
  files = started;
  artifactId = (await new DatabaseAgentArtifactStore().storeText('run', 'call', TEXT)).id;
});

test('a text of the run becomes a file of the server, and replaces one only when asked to', async () => {
  // The spaces and quotes in the name would break a path that reaches a shell without proper
  // quoting.
  const path = files.path("a 'new' file");
  const upload = (args: object = {}) => files.call(fileUploadArtifactTool, { artifactId, path, ...args });
  expect(await upload()).toMatchObject({
    ok: true,
    data: { path, bytesWritten: 16_005, overwritten: false, sha256, artifactId, artifactSha256: sha256 },
  });
  expect(readFileSync(path, 'utf8')).toBe(TEXT);
  expect((await upload({ overwrite: true })).data.overwritten).toBe(true);
  // The first case changes nothing in the arguments and fails only because the file exists by now.
  // The string 'true' is refused rather than read as a yes, and an ID with a dot fails by its
  // form, before the store is asked.
  for (const [args, refusal] of [
    [{}, '目标文件已存在；请明确提供 overwrite=true'],
    [{ overwrite: 'true' }, 'overwrite 必须是布尔值'],
    [{ path: '/' }, 'path 不能是根目录'],
    [{ artifactId: 'a.b' }, 'artifactId 不合法'],
    [{ artifactId: 'other' }, 'Agent Artifact 不存在'],
  ] as const)
    await expect(upload(args)).rejects.toThrow(refusal);
  // The result is far longer than the limit of 100, so it is stored as an artifact, with its
  // passwords masked. Uploading that over a file has to fail, even with overwrite set.
  const result = { ok: true, data: { text: 'password=a '.repeat(100) } };
  const { artifact } = await new DatabaseAgentArtifactStore().storeToolResult('run', 'call', result, 100);
  await expect(upload({ artifactId: artifact?.id, overwrite: true })).rejects.toThrow('写入内容含有遮盖标记');
  // After all the refusals the file still has its first content, and no temporary file is left
  // beside it.
  expect(readFileSync(path, 'utf8')).toBe(TEXT);
  expect(readdirSync(files.folder)).toEqual(["a 'new' file"]);
});

test.skipIf(!canRunFtpServer)('the same on an FTP site', async () => {
  const server = await startFtpServer();
  const fields = { ...accessToFtp(server), name: 'Site' };
  // `as const` keeps the kind as the literal 'ftp', which a target's type needs.
  const site = { kind: 'ftp', connectionId: addFtpConnection(fields, newId(), true).id } as const;
  const path = join(server.home, 'new');
  expect(await callTool(ftpUploadArtifactTool, { artifactId, path }, [site])).toMatchObject({
    data: { sha256, artifactSha256: sha256 },
  });
  expect(readFileSync(path, 'utf8')).toBe(TEXT);
  // Files of more than 1 MiB are replaced without a copy, and the card says so.
  for (const [bytes, lostForGood] of [
    [1024 * 1024, undefined],
    [1024 * 1024 + 1, path],
  ] as const) {
    // The two sizes lie on either side of the limit: exactly 1 MiB can still be undone, one byte
    // more can't.
    server.write('new', 'a'.repeat(bytes));
    // What the look found travels with the arguments into the call, as it does when a person is
    // asked in between. The call then checks that the file to be replaced is still the same.
    const asked = await lookFirst(ftpUploadArtifactTool, { artifactId, path, overwrite: true }, [site]);
    expect(asked.found.lostForGood).toBe(lostForGood);
    expect(await callTool(ftpUploadArtifactTool, asked, [site])).toMatchObject({
      data: { overwritten: true, canBeUndone: !lostForGood },
    });
  }
  // The host that the tests share is no FTP target, so the tool refuses it before it uploads.
  await expect(callTool(ftpUploadArtifactTool, { artifactId, path }, [files.host])).rejects.toThrow(
    '工具需要 ftp 目标资源',
  );
  await server.stop();
});
