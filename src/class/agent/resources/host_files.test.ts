/*
 * Drives the SFTP operations through the router against SSH servers started for the tests, and
 * checks both what they report and what the local file system then holds. A test gets a host from
 * `saveHost`, opens a call on it with `startAgentCall`, passes both to the router and closes the
 * call with `endCall`. Most tests share one server and tell their files apart by a numbered
 * folder. The last two start servers of their own, because they need a limit on sessions or a
 * server that doesn't answer.
 */
import {
  chmodSync,
  chownSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { saveHost, startAgentCall } from '../../../../test/peers/agent_call';
import { trustedOptions } from '../../../../test/peers/file_session';
import { canHaveOwnUser, ownUser } from '../../../../test/peers/own_users';
import { startScriptedServer } from '../../../../test/peers/scripted_ssh';
import { shareServer } from '../../../../test/peers/shared_server';
import { accessTo, type SshServer, startSshServer } from '../../../../test/peers/sshd';
import { until } from '../../../../test/peers/until';
import { AGENT_CAPABILITIES } from '../../../rules/agent_capabilities';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { knownHosts } from '../../trust/known_hosts';
import { remoteLinuxSftp } from './host_files';
import type { ResourceScope } from './operations';
import { AgentExecutionRouter } from './router';

/** In these tests SFTP carries out all that it can, though the tools use commands for some of it. */
const router = new AgentExecutionRouter([
  { ...remoteLinuxSftp, id: 'remote-linux-ssh', capabilities: AGENT_CAPABILITIES },
]);

/**
 * `server` is set once the shared server has started, and `folder` anew before each test, so both
 * may be read only inside hooks and tests, not while a `describe` block is being set up.
 */
let server: SshServer;
let folder: string;
let tests = 0;
shareServer(startSshServer, (started) => {
  server = started;
  trustedOptions(server);
});
// The counter gives each test an empty folder, `1` for the first, so the exact directory listings
// below can't be upset by files of earlier tests.
beforeEach(() => {
  tests += 1;
  folder = join(server.home, `${tests}`);
  mkdirSync(folder);
  own(folder, 0o755);
});

/**
 * Hands a path to the user of the login where the machine allows it; otherwise the login has to
 * work with files of the user who runs the tests. The rights are set by `chmodSync`, as the mode
 * given when a file is created would be narrowed by the umask.
 */
function own(path: string, mode: number): void {
  if (canHaveOwnUser) chownSync(path, ownUser.id, ownUser.id);
  chmodSync(path, mode);
}

/**
 * By default a file contains its own name, so after a move its content tells which file it was.
 */
function make(name: string, content: string | Buffer = name, mode = 0o640): string {
  const path = join(folder, name);
  writeFileSync(path, content);
  own(path, mode);
  return path;
}

const write = (call: ResourceScope, host: AgentResourceRef, path: string) =>
  router.upload(call, host, 'file.write', path, Buffer.from('new'), { overwrite: true });

// Where a second user is possible, the group runs once as the owner of the files and once as root.
// Otherwise it runs once, and the empty name leaves the login as `saveHost` sets it.
describe.each(canHaveOwnUser ? [ownUser.name, 'root'] : [''])('over a login as %s', (user) => {
  let host: AgentResourceRef;
  let call: ResourceScope;
  beforeAll(async () => {
    host = saveHost(server, user ? { user } : {});
    call = await startAgentCall([host]);
  });
  // The tests of this group share one call, so it ends only after the last of them.
  afterAll(() => router.endCall(call));

  test('what is replaced keeps its rights, owner and group, and nothing is left beside it', async () => {
    const [text, bytes] = [make('text'), make('bytes', 'old', 0o604)];
    // Under the root login this shows the most: a file newly made by root would belong to root, so
    // equal facts mean that the owner was carried over. The modes 0640 and 0604 differ so that one
    // fixed default couldn't satisfy both.
    const facts = () =>
      [text, bytes].map((path) => (({ mode, uid, gid }) => ({ mode, uid, gid }))(statSync(path)));
    const before = facts();
    const upload = (path: string, content: Buffer, overwrite: boolean) =>
      router.upload(call, host, 'file.write', path, content, { overwrite });
    expect(await upload(text, Buffer.from('新'), true)).toMatchObject({ path: text, overwritten: true });
    // More than the server would copy into the old file.
    const content = Buffer.alloc(5_000_000, 'x');
    await expect(upload(bytes, content, false)).rejects.toThrow('目标文件已存在；请明确提供 overwrite=true');
    await upload(bytes, content, true);
    expect(readFileSync(text, 'utf8')).toBe('新');
    expect(readFileSync(bytes).equals(content)).toBe(true);
    expect(facts()).toEqual(before);
    await expect(upload(folder, content, true)).rejects.toThrow('目标路径不是普通文件');

    const path = join(folder, 'new');
    expect(await upload(path, Buffer.from('a'), false)).toEqual({
      ...{ path, bytesWritten: 1, overwritten: false },
      sha256: 'ca978112ca1bbdcafac231b39a23dc4da786eff8147c4e72b9807785afee48bb',
    });
    // The exact list would also show a temporary file left over from one of the uploads, the
    // refused ones included.
    expect(readdirSync(folder)).toEqual(['bytes', 'new', 'text']);
  });

  test('a name that is taken is given away only on demand', async () => {
    const [oldPath, newPath] = [make('old'), make('new')];
    const rename = (overwrite: boolean, from = oldPath) =>
      router.rename(call, host, 'file.rename', from, newPath, overwrite);
    await expect(rename(false)).rejects.toThrow('新路径已存在；请明确提供 overwrite=true');
    expect(await rename(true)).toEqual({ oldPath, newPath, overwritten: true });
    expect(readFileSync(newPath, 'utf8')).toBe('old');
    await expect(rename(true)).rejects.toThrow('旧路径不存在');
    // `/dev/shm` is a file system in memory, and a rename can't cross from one file system to
    // another. The server gives no such reason, so the message checked here has to come from
    // comparing the two folders.
    const inMemory = `/dev/shm/${basename(folder)}`;
    const moving = router.rename(call, host, 'file.rename', newPath, inMemory, false);
    await expect(moving).rejects.toThrow('另一块磁盘');
    mkdirSync(join(folder, 'directory'));
    own(join(folder, 'directory'), 0o755);
    // A folder can't take the place of a file even with `overwrite`, and the file must survive the
    // attempt.
    await expect(rename(true, join(folder, 'directory'))).rejects.toThrow();
    expect(readFileSync(newPath, 'utf8')).toBe('old');
  });

  test('folders and links are listed, made, changed and deleted as what they are', async () => {
    const made = join(folder, 'made');
    await router.mkdir(call, host, 'file.write', made);
    await expect(router.mkdir(call, host, 'file.write', made)).rejects.toThrow();
    const link = join(folder, 'link');
    symlinkSync(made, link);
    await router.mkdir(call, host, 'file.write', join(made, 'a/b'));
    // `link` exists but `link/c` doesn't, so `c` would be the first folder to be made. Its real
    // path is `made/c`, which differs from the path given, so the refusal comes before anything is
    // made; the next line confirms that.
    await expect(router.mkdir(call, host, 'file.write', join(link, 'c/d'))).rejects.toThrow('符号链接');
    expect(readdirSync(made)).toEqual(['a']);
    rmSync(join(made, 'a'), { recursive: true });
    expect(await router.chmod(call, host, 'file.chmod', made, 0o700)).toMatchObject({
      path: made,
      mode: '0700',
    });
    // Sorted here because a server may list entries in any order. The mode in a listing includes
    // the bits for the file type, hence 0o040700 for a folder with the rights 0700.
    const entries = (await router.list(call, host, 'file.list', folder)) as { name: string }[];
    expect(entries.sort((one, other) => one.name.localeCompare(other.name))).toMatchObject([
      { name: 'link', isSymbolicLink: true, isDirectory: false },
      { name: 'made', isDirectory: true, mode: 0o040700, longname: expect.stringMatching(/^drwx------/) },
    ]);
    // With a file inside, the folder can't be deleted, as deletion doesn't descend into it.
    // Deleting `link` removes just the link and reports a `file`, though it leads to a folder;
    // `made` is still there for the steps after it.
    make('made/file');
    await expect(router.delete(call, host, 'file.delete', made)).rejects.toThrow();
    expect(await router.delete(call, host, 'file.delete', link)).toEqual({ path: link, type: 'file' });
    await router.delete(call, host, 'file.delete', join(made, 'file'));
    expect(await router.delete(call, host, 'file.delete', made)).toEqual({ path: made, type: 'directory' });
    await expect(router.delete(call, host, 'file.delete', made)).rejects.toThrow('目标路径不存在');
    expect(readdirSync(folder)).toEqual([]);
  });
});

describe('over one login', () => {
  let host: AgentResourceRef;
  beforeAll(() => {
    host = saveHost(server);
  });

  test('a text is read page by page, and no character is ever cut', async () => {
    const call = await startAgentCall([host]);
    const path = make('text', 'a界b');
    const read = (offset: number, limit: number, from = path) =>
      router.read(call, host, 'file.read', from, offset, limit);
    // The five bytes are one for `a`, three for `界` and one for `b`. A limit of 3 ends inside `界`,
    // so the page stops after `a` and `nextOffset` is 1, where the next read finds the character
    // whole.
    expect(await read(0, 3)).toEqual({
      ...{ path, offset: 0, limit: 3, bytesRead: 1, nextOffset: 1, sizeBytes: 5, eof: false },
      ...{ content: 'a', encoding: 'utf8' },
    });
    expect(await read(1, 16_000)).toMatchObject({ bytesRead: 4, content: '界b', eof: true });
    expect(await read(5, 1)).toMatchObject({ bytesRead: 0, content: '', eof: true });
    // The heading takes 13 bytes and each row 10, so offset 8003 is the start of row 800 (13 + 799
    // × 10) and 20 bytes are two rows. The page doesn't contain the heading, yet the password
    // column must still be hidden.
    const table = make('table', `url,password\n${'a,hunter2\n'.repeat(900)}`);
    expect(await read(8003, 20, table)).toMatchObject({ content: 'a,[redacted]\na,[redacted]\n' });
    await expect(read(0, 9, make('binary', 'a\0'))).rejects.toThrow('SFTP 文件包含二进制内容');
    // In UTF-8, 0xe4 opens a character of three bytes and a space can't continue it, so the text
    // is read as windows-1252 instead.
    const latin = make('latin', Buffer.from([0xe4, 0x20]));
    expect(await read(0, 9, latin)).toMatchObject({ content: 'ä ', encoding: 'windows-1252' });
    await expect(read(0, 9, folder)).rejects.toThrow('SFTP 只能读取普通文件');
    expect(await router.stat(call, host, 'file.stat', path)).toMatchObject({ sizeBytes: 5, isFile: true });
    await router.endCall(call);
  });

  test('a stop ends whatever a server that stands still was asked for, and the file stays whole', async () => {
    const [path, other] = [make('text', 'old'), make('other')];
    for (const change of [
      (call: ResourceScope) => router.rename(call, host, 'file.rename', other, join(folder, 'new'), false),
      (call: ResourceScope) => write(call, host, path),
    ]) {
      const stop = new AbortController();
      const call = await startAgentCall([host], stop.signal);
      // This listing completes the login before the server freezes, so the stop meets the change
      // itself and not a login still under way.
      await router.list(call, host, 'file.list', folder);
      server.freeze();
      // The expectation is attached before the stop, so the rejection has a handler by the time it
      // comes.
      const changing = expect(change(call)).rejects.toMatchObject({
        name: 'AbortError',
        message: '资源操作已取消',
      });
      stop.abort();
      await changing;
      await router.endCall(call);
      server.thaw();
    }
    expect(readFileSync(path, 'utf8')).toBe('old');
  });
});

test('where a login does one thing at a time, commands beside the files get a login of their own', async () => {
  // With one session per connection, the SFTP session leaves no room for a command on the same
  // login.
  const narrow = await startSshServer({ config: ['MaxSessions 1'] });
  trustedOptions(narrow);
  const host = saveHost(narrow);
  const call = await startAgentCall([host]);
  const path = join(narrow.home, 'file');
  writeFileSync(path, 'old');
  own(path, 0o640);
  const { ino } = statSync(path);
  await write(call, host, path);
  // The file is still the same one: only a command writes into it.
  expect([readFileSync(path, 'utf8'), statSync(path).ino]).toEqual(['new', ino]);
  // Two occurrences of the phrase split the log into three pieces: one connection for the files
  // and one for the command.
  expect(narrow.log().split('Connection from')).toHaveLength(3);
  await router.endCall(call);
  await narrow.stop();
});

test('a server that never opens its files is not waited for', async () => {
  const asked = vi.fn();
  // The request for SFTP is noted but neither accepted nor refused, so the client is left waiting.
  const stalled = await startScriptedServer({ session: (session) => session.on('sftp', asked) });
  knownHosts().add(stalled, stalled.hostKey);
  const host = saveHost(server, accessTo(stalled));
  const call = await startAgentCall([host]);
  // The clock is replaced before the listing starts, so that the timeout is set on the fake one.
  // It may be moved on only once the server has been asked for SFTP; before that, the timer might
  // not exist yet.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const listing = expect(router.list(call, host, 'file.list', '/')).rejects.toThrow('SFTP 连接超时');
  await until(() => expect(asked).toHaveBeenCalled());
  vi.advanceTimersByTime(15_000);
  await listing;
  vi.useRealTimers();
  await router.endCall(call);
  await stalled.close();
});
