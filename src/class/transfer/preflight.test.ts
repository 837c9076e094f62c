/*
 * Runs the checks that come before a transfer against real folders, one on this machine and one in
 * the home of a test SSH server. That home can be reached as a plain path here, so the tests lay
 * out both sides with `node:fs`, while the checks see the remote side through the session. Tests
 * for both directions swap the two folders as source and target. All tests share one server and
 * session, and each gets a fresh pair of folders.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { openFileSession } from '../../../test/peers/file_session';
import { shareServer } from '../../../test/peers/shared_server';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { TransferError } from '../../common/transfer_error';
import type { SftpSession } from '../sftp/session';
import { inspectSftpTransferTarget, prepareSftpTransferBatch, validateSftpTransferPaths } from './preflight';
import { walkRemoteTree } from './sftp/remote_tree';
import { sftpConnection } from './sftp/sftp_connection';
import { nodesThere } from './sftp/tree_nodes';
import type { StandingFiles } from './standing_files';
import { agreementOn } from './state';
import { TreeMemory } from './tree_memory';
import type { TransferDirection } from './types';

let server: SshServer;
let session: SftpSession;
let local: string;
let remote: string;
shareServer(startSshServer, async (started) => {
  server = started;
  session = await openFileSession(server);
});
// The session is still undefined where the server or the connection never came up.
afterAll(() => session?.disconnect());
// Both folders have the same random name, so tests can't meet each other's files in the shared
// home. Vitest calls the returned function after each test.
beforeEach(async () => {
  local = mkdtempSync(join(tmpdir(), 'kv-preflight-'));
  remote = join(server.home, basename(local));
  await session.files?.makeDirectory(remote);
  return () => rmSync(local, { recursive: true });
});

// Only the text of the paths counts here, so none of them has to exist. A lone string is no list
// and fails like an empty one. `/one/same` and `/two/same` would both become `/to/same`. In the
// last row an item takes about 8010 bytes, source and target together, so the 8 MiB for a whole
// request run out after some 1046 of the 1100 items.
test.each<[TransferDirection, string, unknown, string]>([
  ['download', '/to', [], 'LIMIT'],
  ['download', '/to', '/a', 'LIMIT'],
  ['download', 'to', ['/a'], 'INVALID'],
  ['download', '/to', ['/'], 'INVALID'],
  ['download', '/to', ['/srv/..'], 'INVALID'],
  ['download', '/to', ['a'], 'INVALID'],
  ['download', '/to', ['/a\0'], 'INVALID'],
  ['download', '/to', ['/one/same', '/two/same'], 'CONFLICT'],
  ['upload', '/to', ['/'], 'INVALID'],
  ['upload', 'to', ['/a'], 'INVALID'],
  ['upload', `/${'x'.repeat(8190)}`, ['/a'], 'INVALID'],
  ['upload', `/${'x'.repeat(8000)}`, Array.from({ length: 1100 }, (_, at) => `/${at}`), 'LIMIT'],
])('%s into %.10s of %.20j is refused: %s', (direction, directory, paths, code) => {
  expect(() => validateSftpTransferPaths(direction, directory, paths)).toThrow(`SFTP_TRANSFER_${code}`);
});

/**
 * `target` may lead through folders, as `into/tree` does, and is the source's own name unless
 * given.
 */
const look = (direction: TransferDirection, name = 'tree', target = name) => {
  const [from, to] = direction === 'upload' ? [local, remote] : [remote, local];
  const item = { sourcePath: join(from, name), targetPath: join(to, target) };
  return inspectSftpTransferTarget(direction, item, sftpConnection(session));
};

test.each<TransferDirection>(['upload', 'download'])(
  '%s: what can not be moved safely is refused',
  async (direction) => {
    // Gives the error's message, or the inspection itself where nothing is refused, which is what
    // the download over a dangling link expects.
    const [from, to] = direction === 'upload' ? [local, remote] : [remote, local];
    const refusal = async (...names: [string, string?]) =>
      (await look(direction, ...names).catch((error) => error.message)) as unknown;
    mkdirSync(join(from, 'tree'));
    writeFileSync(join(from, 'file'), 'text');
    symlinkSync('file', join(from, 'link'));
    mkdirSync(join(to, 'tree'));
    writeFileSync(join(to, 'file'), '');
    symlinkSync('nothing', join(to, 'dangling'));
    // `intoFile` fails because the target's parent is a file, and `intoNothing` because it has no
    // parent at all. For an upload, the dangling link is followed and leads to nothing, which
    // doesn't match the kind of the source.
    expect({
      missing: await refusal('missing'),
      link: await refusal('link'),
      fileOverFolder: await refusal('file', 'tree'),
      folderOverFile: await refusal('tree', 'file'),
      intoFile: await refusal('file', 'file/new'),
      overNothing: await refusal('file', 'dangling'),
      intoNothing: await refusal('file', 'missing/new'),
    }).toEqual({
      missing: 'SFTP_TRANSFER_PATH_MISSING',
      link: 'SFTP_TRANSFER_LINK_ALONE',
      fileOverFolder: 'SFTP_TRANSFER_TYPE_MISMATCH',
      folderOverFile: 'SFTP_TRANSFER_TYPE_MISMATCH',
      intoFile: 'SFTP_TRANSFER_TYPE_MISMATCH',
      // On this machine the link itself is replaced.
      overNothing:
        direction === 'upload' ? 'SFTP_TRANSFER_TYPE_MISMATCH' : expect.objectContaining({ conflict: true }),
      intoNothing: 'SFTP_TRANSFER_PATH_MISSING',
    });
    // The target directory is `to` itself, where `file` and `tree` stand already: a conflict is
    // reported with an item and doesn't refuse it.
    const prepare = (...names: string[]) =>
      prepareSftpTransferBatch(
        direction,
        to,
        names.map((name) => join(from, name)),
        sftpConnection(session),
      );
    // Files that can't go are named, and keep none of the others from it.
    expect(await prepare('link', 'file', 'missing', 'tree')).toMatchObject({
      items: [{ filename: 'file' }, { filename: 'tree' }],
      refused: [
        { path: join(from, 'link'), errorCode: 'SFTP_TRANSFER_LINK_ALONE' },
        { path: join(from, 'missing'), errorCode: 'SFTP_TRANSFER_PATH_MISSING' },
      ],
    });
    // With no item left the whole batch fails, with the code of the first refused path and the
    // last step of that path as `file`.
    await expect(prepare('link')).rejects.toMatchObject({ file: 'link' });
  },
);

test('the folder in which archives are made is not archived itself', async () => {
  // The temporary folder counts as lying within itself. This refusal concerns one item, but it is
  // the only one, so the batch rejects.
  const up = prepareSftpTransferBatch('upload', remote, [tmpdir()], sftpConnection(session));
  await expect(up).rejects.toThrow('SFTP_TRANSFER_UNSUPPORTED');
  const down = prepareSftpTransferBatch('download', local, ['/tmp'], sftpConnection(session));
  await expect(down).rejects.toThrow('SFTP_TRANSFER_UNSUPPORTED');
});

test.each<TransferDirection>(['upload', 'download'])(
  '%s: every change of what would be written over is noticed, and no other',
  async (direction) => {
    const [from, to] = direction === 'upload' ? [local, remote] : [remote, local];
    mkdirSync(join(from, 'tree/deep'), { recursive: true });
    const file = join(from, 'tree/deep/file');
    writeFileSync(file, 'text');
    mkdirSync(join(to, 'into'));
    // The order matters: each change stays in place for the next ones and is compared with the
    // look just before it. The first four must go unnoticed and the last three noticed, which
    // `slice(4)` below relies on.
    const changes: [what: string, change: () => void][] = [
      ['nothing', () => {}],
      ['a neighbour of the target', () => writeFileSync(join(to, 'into/other'), '')],
      ['the content', () => writeFileSync(file, 'longer text')],
      ['a file that merely lies in the target', () => writeFileSync(join(to, 'into/tree/log'), 'more')],
      ['a file that would be replaced', () => writeFileSync(join(to, 'into/tree/deep/file'), 'theirs')],
      ['its content', () => writeFileSync(join(to, 'into/tree/deep/file'), 'theirs, changed')],
      ['the rights of its parent', () => chmodSync(join(to, 'into'), 0o751)],
    ];
    const noticed: string[] = [];
    const newer: string[][] = [];
    // `into/tree` doesn't exist yet, so there is no conflict, but its parent has to be there or
    // the look would be refused.
    expect(await look(direction, 'tree', 'into/tree')).toMatchObject({ conflict: false, isDirectory: true });
    // Folders that stand on both sides are only walked through, so making these first leaves the
    // files as the sole thing that can be in the way.
    mkdirSync(join(to, 'into/tree/deep'), { recursive: true });
    let last = await look(direction, 'tree', 'into/tree');
    for (const [what, change] of changes) {
      change();
      const next = await look(direction, 'tree', 'into/tree');
      if (agreementOn(next).agreement !== agreementOn(last).agreement) noticed.push(what);
      // Files are compared one by one only while the stamp is the same. New rights of the parent
      // change the stamp, so the seventh change adds no entry.
      if (next.stamp === last.stamp)
        newer.push(next.standing?.newerThan(last.standing as StandingFiles) ?? []);
      last = next;
    }
    expect(noticed).toEqual(changes.slice(4).map(([what]) => what));
    // Six entries for the first six changes: four looks without a newer file, then `deep/file`
    // when it appears and again when it is rewritten.
    expect(newer).toEqual([[], [], [], [], ['deep/file'], ['deep/file']]);
    expect(last.conflict).toBe(true);
  },
);

test('a scan that is called off, or goes too deep, ends as such', async () => {
  mkdirSync(join(remote, 'tree'));
  for (let at = 0; at < 300; at++) writeFileSync(join(remote, 'tree', `${at}`), '');
  let steps = 0;
  // With a limit of 3, the fourth call throws. The scan has to end with that very error and not
  // with one of its own.
  const stopAfter = (limit: number) => () => {
    steps += 1;
    if (steps > limit) throw new TransferError('SFTP_TRANSFER_CANCELED');
  };
  const { files } = session;
  if (!files) throw new Error('The session has ended.');
  await expect(nodesThere(files, join(remote, 'tree'), stopAfter(3), new TreeMemory())).rejects.toThrow(
    'SFTP_TRANSFER_CANCELED',
  );
  // The folder holds files and no folders, so with `mostLevels` at 0 even what lies directly in it
  // is too deep.
  const walk = walkRemoteTree(
    files,
    join(remote, 'tree'),
    () => {},
    () => {},
    { mostLevels: 0 },
  );
  await expect(walk).rejects.toThrow('SFTP_TRANSFER_LIMIT');
});
