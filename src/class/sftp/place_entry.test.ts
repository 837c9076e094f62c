import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openFileSession } from '../../../test/peers/file_session';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { canHaveOwnUser } from '../../../test/peers/own_users';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import type { RemoteFiles } from '../server/remote_files';
import { placeEntry } from './place_entry';
import type { SftpSession } from './session';

let handles: Handles;
let server: SshServer;
let session: SftpSession;
beforeAll(async () => {
  handles = openHandles();
  server = await startSshServer();
  session = await openFileSession(server);
});
afterAll(async () => {
  session.disconnect();
  await server.stop();
  handles.close();
});

function make(root: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(join(root, name, '..'), { recursive: true });
    writeFileSync(join(root, name), text, { mode: 0o640 });
  }
}

test.each(['copy', 'cut'] as const)(
  '%s: a folder merges into the one that has its name',
  async (operation) => {
    const [sourcePath, targetPath] = [
      join(server.home, operation, 'site'),
      join(server.home, operation, 'to/site'),
    ];
    make(sourcePath, { index: 'new', 'inner/file': 'new', 'fresh/file': 'new' });
    make(targetPath, { index: 'old', 'inner/theirs': 'kept', 'uploads/picture': 'kept', log: '' });
    execFileSync('chown', ['-R', '--reference', server.home, join(server.home, operation)]);
    const place = () =>
      placeEntry(session.files as RemoteFiles, session, {
        operation,
        sourcePath,
        targetPath,
        allowOverwrite: true,
      });
    const whileWriting = async (name: string, work: () => Promise<void>) => {
      const writing = setInterval(() => appendFileSync(join(targetPath, name), 'more'), 2);
      await work().finally(() => clearInterval(writing));
    };
    if (operation === 'copy') {
      // Somebody works on what would be replaced.
      await whileWriting('index', () =>
        expect(place()).rejects.toMatchObject({ code: 'target-changed', targetCommitted: false }),
      );
      expect(readFileSync(join(targetPath, 'index'), 'utf8')).toMatch(/^old/);
    }
    await whileWriting('log', place);
    const textOf = (name: string) => readFileSync(join(targetPath, name), 'utf8');
    expect(['index', 'inner/file', 'fresh/file'].map(textOf)).toEqual(['new', 'new', 'new']);
    expect(['inner/theirs', 'uploads/picture'].map(textOf)).toEqual(['kept', 'kept']);
    expect(textOf('log')).toMatch(/^more/);
    expect(statSync(join(targetPath, 'index')).mode & 0o777).toBe(0o640);
    expect(existsSync(sourcePath)).toBe(operation === 'copy');
    const left = [join(targetPath, '..'), targetPath].flatMap((path) => readdirSync(path));
    expect(left.filter((name) => name.startsWith('.kv-'))).toEqual([]);
  },
);

test('a move into a folder that ends in the middle leaves each file in one of the two, and can go on', async () => {
  const [sourcePath, targetPath] = [join(server.home, 'half/site'), join(server.home, 'half/to/site')];
  make(sourcePath, { index: 'new', 'closed/file': 'new', 'fresh/file': 'new' });
  make(targetPath, { index: 'old', 'closed/theirs': 'kept' });
  execFileSync('chown', ['-R', '--reference', server.home, join(server.home, 'half')]);
  const place = () => {
    const item = { operation: 'cut' as const, sourcePath, targetPath, allowOverwrite: true };
    return placeEntry(session.files as RemoteFiles, session, item);
  };
  const textsOf = (name: string) =>
    [sourcePath, targetPath]
      .map((path) => join(path, name))
      .filter((path) => existsSync(path))
      .map((path) => readFileSync(path, 'utf8'));
  chmodSync(join(targetPath, 'closed'), 0o500);
  await expect(place()).rejects.toMatchObject({ targetCommitted: false });
  expect(textsOf('closed/file')).toEqual(['new']);
  for (const name of ['index', 'fresh/file']) expect(textsOf(name)).toContain('new');
  chmodSync(join(targetPath, 'closed'), 0o700);
  await place();
  expect(existsSync(sourcePath)).toBe(false);
  expect(['index', 'closed/file', 'fresh/file', 'closed/theirs'].flatMap(textsOf)).toEqual([
    'new',
    'new',
    'new',
    'kept',
  ]);
});

test('a copy that fails leaves nothing behind, also of folders that are protected from their owner', async () => {
  const [sourcePath, targetPath] = [join(server.home, 'shut/site'), join(server.home, 'shut/to/site')];
  for (const path of [sourcePath, targetPath]) make(path, { 'closed/file': path });
  execFileSync('chown', ['-R', '--reference', server.home, join(server.home, 'shut')]);
  for (const path of [sourcePath, targetPath]) chmodSync(join(path, 'closed'), 0o500);
  const item = { operation: 'copy' as const, sourcePath, targetPath, allowOverwrite: true };
  await expect(placeEntry(session.files as RemoteFiles, session, item)).rejects.toThrow('没有权限');
  expect(readdirSync(join(targetPath, '..'))).toEqual(['site']);
  expect(readFileSync(join(targetPath, 'closed/file'), 'utf8')).toBe(targetPath);
});

test.runIf(canHaveOwnUser)(
  'what root copies keeps its owners, rights and times, also merged into a folder with a group of its own',
  async () => {
    const root = await openFileSession(server, server.port, { username: 'root' });
    const [sourcePath, shared] = [join(server.home, 'whole/site'), join(server.home, 'shared/site')];
    make(sourcePath, { 'config.php': 'secret', 'inner/config.php': 'secret' });
    execFileSync('chown', ['-R', '54321:54322', sourcePath]);
    for (const path of ['config.php', 'inner/config.php']) {
      chmodSync(join(sourcePath, path), 0o600);
      utimesSync(join(sourcePath, path), 1000, 1000);
    }
    symlinkSync('nowhere', join(sourcePath, 'link'));
    mkdirSync(shared, { recursive: true });
    chownSync(shared, 0, 54_323);
    chmodSync(shared, 0o2775);
    for (const [targetPath, group] of [
      [join(server.home, 'copy'), 54_322],
      [shared, 54_323],
    ] as const) {
      const item = { operation: 'copy' as const, sourcePath, targetPath, allowOverwrite: true };
      await placeEntry(root.files as RemoteFiles, root, item);
      for (const path of ['config.php', 'inner/config.php']) {
        const { uid, gid, mode, mtimeMs } = statSync(join(targetPath, path));
        expect([uid, gid, mode & 0o777, mtimeMs]).toEqual([54_321, group, 0o600, 1_000_000]);
      }
      expect(readlinkSync(join(targetPath, 'link'))).toBe('nowhere');
    }
    root.disconnect();
  },
);
