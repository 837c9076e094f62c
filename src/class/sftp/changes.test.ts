/*
 * Runs moves, deletions, permission changes and pastes over SFTP against real SSH servers and
 * checks the outcome directly on the local disk, since server and test share one file system. One
 * server that allows nothing but SFTP is shared at the top and serves the first test; the other
 * tests start, and at their end stop, a server of their own. Each change goes through a session
 * that is wrapped as an OnServer. Tests that need mounts or foreign owners run only where the
 * machine permits it.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { canMount, smallDisk } from '../../../test/peers/bad_disks';
import { openFileSession } from '../../../test/peers/file_session';
import type { Handles } from '../../../test/peers/handles';
import { canHaveOwnUser } from '../../../test/peers/own_users';
import { shareServer } from '../../../test/peers/shared_server';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { messageOf } from '../../common/errors';
import type { OnServer } from '../server/open_server';
import { changePermissions, readAttributes } from './attributes';
import { deleteEntry, moveEntries } from './changes';
import { executeSftpClipboardTransaction } from './clipboard_transaction';
import type { SftpSession } from './session';
import { transactionAdapter } from './transaction_adapter';

/**
 * These three stay undefined until the callback of shareServer has run. The later tests declare a
 * session of their own that hides this one.
 */
let handles: Handles;
let server: SshServer;
let session: SftpSession;
// ForceCommand puts the SFTP server in the place of whatever command a login asks for, so nothing
// here can fall back on cp, mv or rm.
shareServer(
  () => startSshServer({ config: ['ForceCommand internal-sftp'] }),
  async (started, opened) => {
    server = started;
    handles = opened;
    session = await openFileSession(server);
  },
);
afterAll(() => session.disconnect());

/**
 * Reads session.files anew at each call, so work on a session that has ended fails here instead of
 * reaching a closed connection.
 */
const through =
  (session: SftpSession): OnServer =>
  (work) => {
    if (!session.files) throw new Error('The session has ended.');
    return work(session.files, session);
  };

test('a login that may run no commands moves and deletes folders, and changes rights', async () => {
  const onServer = through(session);
  const at = (path: string) => join(server.home, path);
  await onServer(async (files) => {
    for (const path of ['folder', 'folder/inner', 'into', 'outside']) await files.makeDirectory(at(path));
    await files.withFile(at('folder/inner/file'), 'create', async () => {});
  });
  writeFileSync(at('outside/file'), '');
  // The link's text is relative to its own folder: it leads to outside while the folder stands in
  // the home, and to into/outside, which nobody has made, after the move.
  symlinkSync('../outside', at('folder/link'));
  chmodSync(at('folder/inner'), 0o2755);
  chmodSync(at('folder/inner/file'), 0o604);

  await moveEntries(onServer, [at('folder')], at('into'));
  const { place } = session;
  expect(handles.events('moved_files')).toEqual([{ place, from: at('folder'), to: at('into/folder') }]);
  const { uid, gid, mode, user } = await readAttributes(onServer, at('into/folder'));
  expect([mode, user]).toEqual(['0755', `${uid}`]);
  await changePermissions(onServer, at('into/folder'), { mode: '750', uid, gid }, true);
  // The mode 750 is not copied blindly. The inner folder keeps its set-group-ID bit, 2755 becoming
  // 2750, and the file, which nobody could execute, goes from 604 to 640 instead of 750.
  const rights = ['', 'inner', 'inner/file'].map((path) => statSync(at(`into/folder/${path}`)).mode & 0o7777);
  expect(rights).toEqual([0o750, 0o2750, 0o640]);
  expect(statSync(at('outside')).mode & 0o777).toBe(0o755);

  // Somebody has put the folder in the place of a file since the person was asked about the file.
  const asFile = deleteEntry(onServer, at('into/folder'), { mayBeFolder: false });
  // The refusal comes before anything is removed, so the folder is still whole for the real
  // deletion on the next line.
  await expect(asFile).rejects.toThrow('文件夹');
  await deleteEntry(onServer, at('into/folder'));
  expect([readdirSync(at('into')), existsSync(at('outside/file'))]).toEqual([[], true]);
});

test.runIf(canMount())(
  'no other disk is emptied, and nothing goes that a move has not taken along',
  async () => {
    // Two disks are needed because a rename can't cross from one to the other: such a move has to
    // copy first and delete the source afterwards.
    const [disk, other] = [smallDisk('1m'), smallDisk('1m')];
    const at = (path: string) => join(disk.path, path);
    for (const path of ['a jail', 'a jail/home', 'folder', 'tools']) mkdirSync(at(path));
    // The root of the second disk now also shows inside the jail, so the file written there next
    // is the same one that is read back from other.path below.
    execFileSync('mount', ['--bind', other.path, at('a jail/home')]);
    writeFileSync(at('a jail/home/file'), 'kept');
    writeFileSync(at('folder/file'), 'old');
    // Somebody works in the folder until the very end of the copy.
    writeFileSync(at('tools/cp'), `#!/bin/sh\n/bin/cp "$@"; . '${at('tools/change')}'\n`, { mode: 0o755 });
    const open = await startSshServer();
    // Bash reads this file for commands that come over SSH too. Once a file named quiet is in the
    // home, the plain cp is used again.
    writeFileSync(join(open.home, '.bashrc'), `[ -e ~/quiet ] || PATH=${at('tools')}:$PATH`);
    chmodSync(disk.path, 0o777);
    chmodSync(other.path, 0o777);
    execFileSync('chown', ['-R', '--reference', open.home, at('folder')]);
    const session = await openFileSession(open);
    const onServer = through(session);

    for (const path of ['a jail', 'a jail/home'])
      await expect(deleteEntry(onServer, at(path))).rejects.toThrow('挂载了其他磁盘');
    const away = join(other.path, 'away');
    await expect(moveEntries(onServer, [at('a jail')], away)).rejects.toThrow('挂载了其他磁盘');
    expect(readFileSync(join(other.path, 'file'), 'utf8')).toBe('kept');

    const into = join(other.path, 'moved');
    // Has the source changed right after it was copied, and expects the move to keep it. Since rm
    // without -f fails on a missing path, it also shows that the copy was left at the target; it
    // has to go, or the next move would find its name taken.
    const refuse = async (path: string, change: string) => {
      writeFileSync(at('tools/change'), `cd '${at('folder')}'; ${change}`);
      await expect(moveEntries(onServer, [at(path)], into)).rejects.toThrow('来源在移动期间有变化，已保留');
      execFileSync('rm', ['-r', into]);
    };
    // A file may have an old time although it has just changed.
    await refuse('folder', 'echo odd >file; touch -d @1000 file');
    // The file already holds this text and this time from the call before, so size, content and
    // modification time are the same after the write. What still differs is the change time, which
    // touch can't set back.
    await refuse('folder/file', 'echo odd >file; touch -d @1000 file');
    await refuse('folder', 'echo new >file; echo new >added');
    // The source has kept both the new text and the file that came too late to be copied.
    expect([readdirSync(at('folder')), readFileSync(at('folder/file'), 'utf8')]).toEqual([
      ['added', 'file'],
      'new\n',
    ]);
    // From here on nothing interferes with the copy, so the same move goes through and the folder
    // leaves the first disk.
    writeFileSync(join(open.home, 'quiet'), '');
    await moveEntries(onServer, [at('folder')], `${into} again`);
    expect([readdirSync(disk.path), readdirSync(`${into} again`)]).toEqual([
      ['a jail', 'tools'],
      ['added', 'file'],
    ]);
    // A folder that is pasted over another one merges into it.
    execFileSync('chown', ['--reference', open.home, at('a jail')]);
    // The folder home, which the source lacks, must survive the paste; a replacement instead of a
    // merge would lose it.
    expect(await pasteOver(session, 'copy', `${into} again`, at('a jail'))).toBe('');
    expect([readdirSync(at('a jail')), readdirSync(other.path)]).toEqual([
      ['added', 'file', 'home'],
      ['file', 'moved again'],
    ]);
    session.disconnect();
    await open.stop();
    // This mount lies inside the first disk and shows the second, so it has to go before either
    // disk is ended.
    execFileSync('umount', [at('a jail/home')]);
    disk.end();
    other.end();
  },
);

// Each row is a list of arguments, hence the extra brackets: one run with a server that takes
// commands, one with SFTP alone.
test.runIf(canHaveOwnUser).each([[[]], [['ForceCommand internal-sftp']]])(
  'owner and rights go down a folder each for itself, and open nothing that was closed: %j',
  async (config) => {
    const open = await startSshServer({ config });
    const session = await openFileSession(open, open.port, { username: 'root' });
    const site = join(open.home, 'site');
    mkdirSync(join(site, 'ssh'), { recursive: true });
    // The order counts: the folder ssh comes before what is in it, and the results of change are
    // listed in this order after the site itself.
    const modes = { ssh: 0o700, 'ssh/id': 0o600, 'run.sh': 0o700, sudo: 0o4755 };
    for (const [path, mode] of Object.entries(modes)) {
      if (path !== 'ssh') writeFileSync(join(site, path), '');
      chmodSync(join(site, path), mode);
    }
    chownSync(site, 54_321, 0);
    // Null leaves that part as it is. The result has one text for each entry, such as "0:0 4755"
    // for owner, group and octal mode.
    const change = async (mode: string | null, uid: number | null, gid: number | null = null) => {
      await changePermissions(through(session), site, { mode, uid, gid }, true);
      return ['', ...Object.keys(modes)].map((path) => {
        const found = statSync(join(site, path));
        return `${found.uid}:${found.gid} ${(found.mode & 0o7777).toString(8)}`;
      });
    };
    const own = ['54321:0 755', '0:0 700', '0:0 600', '0:0 700', '0:0 4755'];
    expect(await change(null, null)).toEqual(own);
    // Every entry has group 0 already, so nothing may be touched. Linux drops the set-user-ID bit
    // of an executable when its owner is set, and 4755 shows that this did not happen.
    expect(await change(null, null, 0)).toEqual(own);
    // The folder itself has this owner already.
    const given = ['755', '700', '600', '700', '755'];
    expect(await change(null, 54_321)).toEqual(given.map((mode) => `54321:0 ${mode}`));
    // Only ssh/id had no execute bit, so 0750 becomes 640 there and 750 elsewhere.
    const opened = ['750', '750', '640', '750', '750'];
    expect(await change('0750', null, 54_322)).toEqual(opened.map((mode) => `54321:54322 ${mode}`));
    session.disconnect();
    await open.stop();
  },
);

test.runIf(canHaveOwnUser)(
  'what is pasted over a file leaves it its owner, its rights and its names',
  async () => {
    const open = await startSshServer();
    const session = await openFileSession(open, open.port, { username: 'root' });
    const at = (path: string) => join(open.home, path);
    for (const operation of ['copy', 'cut'] as const)
      for (const names of [1, 2]) {
        writeFileSync(at('new'), operation);
        writeFileSync(at('config'), 'old');
        chownSync(at('config'), 54_321, 54_322);
        chmodSync(at('config'), 0o640);
        // A second hard link shows how the paste writes: renaming a new file over config would cut
        // it off from second and leave a link count of 1.
        if (names === 2) linkSync(at('config'), at('second'));
        expect(await pasteOver(session, operation, at('new'), at('config'))).toBe('');
        const { uid, gid, mode, nlink } = statSync(at('config'));
        expect([uid, gid, mode & 0o777, nlink]).toEqual([54_321, 54_322, 0o640, names]);
        expect([readFileSync(at('config'), 'utf8'), existsSync(at('new'))]).toEqual([
          operation,
          operation === 'copy',
        ]);
        // With force, names that this round did not have, such as second or a source that was cut,
        // are no failure.
        for (const name of ['config', 'second', 'new']) rmSync(at(name), { force: true });
      }
    expect(readdirSync(open.home).filter((name) => name.startsWith('.kv'))).toEqual([]);
    session.disconnect();
    await open.stop();
  },
);

/** Pastes over a path, and gives the failure, or the empty text. */
async function pasteOver(
  session: SftpSession,
  operation: 'copy' | 'cut',
  sourcePath: string,
  targetPath: string,
): Promise<string> {
  // Overwriting is allowed because the targets exist already, whereas moveEntries refuses a name
  // that is taken. A failed transaction becomes its message, so callers compare with the empty
  // text.
  return through(session)(async (files, server) => {
    await using adapter = transactionAdapter(files, server, operation);
    const item = { operation, sourcePath, targetPath, allowOverwrite: true };
    return executeSftpClipboardTransaction(item, adapter).then(() => '', messageOf);
  });
}
