import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openFileSession } from '../../../test/peers/file_session';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import type { SftpSession } from '../sftp/session';
import { SftpChunkDownloader } from './chunk_downloader';
import { SftpChunkUploader } from './chunk_uploader';
import { SftpTransferError } from './errors';
import type { TransferOrder, TransferReport } from './execution';
import { inspectSftpTransferTarget } from './preflight';
import type { TransferDirection, TransferTask } from './types';

let handles: Handles;
let server: SshServer;
let session: SftpSession;
let local: string;
let remote: string;
beforeAll(async () => {
  handles = openHandles();
  server = await startSshServer();
  session = await openFileSession(server);
});
afterAll(async () => {
  session?.disconnect();
  await server?.stop();
  handles.close();
});
beforeEach(async () => {
  local = mkdtempSync(join(tmpdir(), 'kv-transfer-'));
  remote = join(server.home, basename(local));
  await session.files?.makeDirectory(remote);
  return () => rmSync(local, { recursive: true });
});

/** A transfer as the queue starts it, with the target's state confirmed by the person. */
async function order(direction: TransferDirection, sourcePath: string, targetPath: string, changes = {}) {
  const reports: TransferReport[] = [];
  const { stamp, conflict } = await inspectSftpTransferTarget(direction, { sourcePath, targetPath }, session);
  const given: TransferOrder = {
    task: { direction, sourcePath, targetPath, filename: basename(sourcePath) } as TransferTask,
    session,
    allowOverwrite: conflict,
    report: (change) => void reports.push(change),
    async checkTarget() {
      const now = await inspectSftpTransferTarget(direction, { sourcePath, targetPath }, session);
      if (now.stamp !== stamp) throw new SftpTransferError('SFTP_TRANSFER_TARGET_CHANGED');
    },
    settled() {},
    ...changes,
  };
  const run = new (direction === 'upload' ? SftpChunkUploader : SftpChunkDownloader)(given);
  return { run, reports };
}

async function transfer(...request: Parameters<typeof order>) {
  const { run } = await order(...request);
  await run.start();
  const { state, errorCode } = run.task;
  return { state, errorCode, holds: run.holds };
}

const DONE = { state: 'completed', errorCode: null, holds: 'nothing' };

/** Names, kinds, rights, link texts and contents. */
const contentOf = (folder: string) =>
  execFileSync('sh', [
    '-c',
    'cd "$0" && find . -printf "%P %y %m %l\\n" | sort && find . -type f -print0 | sort -z | xargs -0 sha256sum',
    folder,
  ]).toString();

function makeDifficultFolder(name: string): string {
  const folder = join(local, name);
  mkdirSync(join(folder, '-rf', "it's $(touch x) `a`"), { recursive: true });
  mkdirSync(join(folder, 'private'), { mode: 0o700 });
  const write = (path: string, text: string) => writeFileSync(join(folder, path), text, { mode: 0o640 });
  write('@at', 'at');
  write('空 文件', '');
  write('back\\slash "quoted"', 'text');
  write('-rf/first', 'shared');
  linkSync(join(folder, '-rf/first'), join(folder, 'second'));
  symlinkSync('@at', join(folder, 'link'));
  symlinkSync('link', join(folder, '-rf/../link to a link'));
  symlinkSync("-rf/it's $(touch x) `a`", join(folder, 'folder link'));
  return folder;
}

test.each(["-it's 中文 $(reboot) ", '@folder'])(
  'a folder with difficult names comes back as it was: %s',
  async (name) => {
    const folder = makeDifficultFolder(name);
    const back = join(local, 'back');
    mkdirSync(back);
    expect(await transfer('upload', folder, join(remote, name))).toEqual(DONE);
    expect(contentOf(join(remote, name))).toBe(contentOf(folder));
    expect(await transfer('download', join(remote, name), join(back, name))).toEqual(DONE);
    chmodSync(join(back, name), statSync(folder).mode);
    expect(contentOf(join(back, name))).toBe(contentOf(folder));
    expect(statSync(join(back, name, 'second')).nlink).toBe(2);
    expect([readdirSync(remote), readdirSync(back)]).toEqual([[name], [name]]);
  },
);
