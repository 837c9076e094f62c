/*
 * Runs putFile against real SSH servers and checks what a replaced file keeps, what happens on a
 * full disk, and how a cut-off write ends. Each test gets a fresh numbered folder in the home of
 * the shared server, while the full disk and the crash use servers of their own. The put helper
 * turns bytes into content for a session, and the tests then read the file, its facts and its
 * folder directly from disk. Names that start with a dot are the working copies, so a finished
 * write must leave none.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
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
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { canMount, smallDisk } from '../../../test/peers/bad_disks';
import { addToAccessList, attributesOf } from '../../../test/peers/extended_attributes';
import { openFileSession } from '../../../test/peers/file_session';
import { canHaveOwnUser, ownUser } from '../../../test/peers/own_users';
import { shareServer } from '../../../test/peers/shared_server';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import type { RemoteFiles } from '../server/remote_files';
import { keptFiles } from '../storage/files_beside';
import { contentOf, type PutOptions, putFile } from './put_file';
import type { SftpSession } from './session';

/**
 * The sizes lie on two sides of a choice: a small file is written into the old one, and a large
 * one needs a copy beside it. On the 8m disk one large file fits, but two, with 10,000,000 bytes,
 * do not.
 */
const SMALL = 100_000;
const LARGE = 5_000_000;

let server: SshServer;
let folder: string;
let tests = 0;
shareServer(startSshServer, (started) => {
  server = started;
});
beforeEach(() => {
  tests += 1;
  folder = join(server.home, `${tests}`);
  mkdirSync(folder);
  // The mode is set apart from the creation, since the umask would take the write right from
  // others, and the logins under test are not all the owner.
  chmodSync(folder, 0o777);
});

/**
 * Options that are given replace the default as a whole, so passing {} also takes away the
 * permission to overwrite.
 */
function put(session: SftpSession, path: string, bytes: Buffer, options: PutOptions = { overwrite: true }) {
  if (!session.files) throw new Error('The session has ended.');
  return putFile(session.files, session, path, contentOf(session.files, bytes), options);
}

/** What belongs to a file besides its content. */
const factsOf = (path: string) => {
  // The number of links shows a replacement that cuts a second name off: a new file under the old
  // name would have 1 where there were 2.
  const { mode, uid, gid, nlink } = statSync(path);
  return { mode, uid, gid, nlink, attributes: attributesOf(path) };
};

const OWNER = ownUser.id;
const OTHER = 54_321;

describe.runIf(canHaveOwnUser).each(['root', ownUser.name])('%s', (username) => {
  let session: SftpSession;
  beforeAll(async () => {
    session = await openFileSession(server, server.port, { username });
  });
  afterAll(() => session.disconnect());

  // The columns after the title are owner, group and mode, then a step that runs once the file
  // exists. The rows differ in which right lets the login write, and in what a new file in the old
  // one's place would lose.
  test.each<[string, uid: number, gid: number, mode: number, prepare?: (path: string) => void]>([
    ['is its owner', OWNER, OWNER, 0o640],
    ['may write by its group', OTHER, OWNER, 0o664],
    ['may write as everybody', OTHER, OTHER, 0o666],
    ['owns it, with special rights', OWNER, OWNER, 0o6755],
    ['finds a second name', OWNER, OWNER, 0o644, (path) => linkSync(path, `${path}-2`)],
    ['finds an access list', OWNER, OWNER, 0o644, addToAccessList],
    ['may change nothing else in the folder', OWNER, OWNER, 0o644, () => chmodSync(folder, 0o555)],
  ])('who %s replaces the content and nothing else', async (_, uid, gid, mode, prepare) => {
    // Both ways of writing must keep the same facts, so each row goes through both sizes.
    for (const size of [SMALL, LARGE]) {
      const path = join(folder, `${size}`);
      // The old content is 1000 bytes longer, so a write that does not shorten the file would
      // leave a tail and fail the comparison.
      writeFileSync(path, randomBytes(size + 1000));
      chownSync(path, uid, gid);
      // Must follow the change of owner, because that clears the special bits of a file, and
      // 0o6755 would arrive as 0o755.
      chmodSync(path, mode);
      prepare?.(path);
      const [before, { ino }] = [factsOf(path), statSync(path)];
      const bytes = randomBytes(size);
      await expect(put(session, path, bytes)).resolves.toBe(true);
      expect(readFileSync(path).equals(bytes)).toBe(true);
      // The size is on both sides only to show in a failure which of the two rounds it was.
      expect({ size, ...factsOf(path) }).toEqual({ size, ...before });
      // The same inode proves that a small file was written in place. A large one may get another.
      if (size === SMALL) expect(statSync(path).ino).toBe(ino);
      // Undoes the row that closes the folder, so that the next round starts from an open one.
      chmodSync(folder, 0o777);
    }
    expect(readdirSync(folder).filter((name) => name.startsWith('.'))).toEqual([]);
  });
});

describe.runIf(canMount())('a full disk', () => {
  let disk: ReturnType<typeof smallDisk>;
  let session: SftpSession;
  let end: () => Promise<void>;
  beforeAll(async () => {
    disk = smallDisk('8m');
    chmodSync(disk.path, 0o777);
    // A server sees the disks that were there when it started.
    const witness = await startSshServer();
    session = await openFileSession(witness);
    end = () => witness.stop();
  });
  // The disk goes last, when neither the session nor the server can still have a file open on it.
  afterAll(async () => {
    session.disconnect();
    await end();
    disk.end();
  });

  // The disk is full in each row, so the space of the old file is all there is. 100,000 bytes fit
  // into 100,000, but 200,000 do not. The large file fits too, but a failure midway would lose the
  // old content, so that needs mayRiskOld.
  test.each<[string, old: number, next: number, options: PutOptions, code?: string]>([
    ['has room for a small file in the place of the old one', SMALL, SMALL, {}],
    ['has no room for a longer one', SMALL, 2 * SMALL, {}, 'FILE_NO_SPACE'],
    ['asks before it risks a large one', LARGE, LARGE, {}, 'FILE_NO_ROOM_BESIDE'],
    ['writes over that when it may', LARGE, LARGE, { mayRiskOld: true }],
    ['has no room for a much larger one', LARGE, 2 * LARGE, { mayRiskOld: true }, 'FILE_NO_SPACE'],
  ])('%s', async (_, oldSize, size, options, code) => {
    const path = join(disk.path, 'file');
    const [old, next] = [randomBytes(oldSize), randomBytes(size)];
    writeFileSync(path, old);
    chmodSync(path, 0o666);
    // Writes zeros until the disk has no room left. That always ends in an error, which is
    // expected here and so is ignored.
    execFileSync('sh', ['-c', `cat /dev/zero >${disk.path}/rest 2>/dev/null || true`]);
    const putting = put(session, path, next, { overwrite: true, ...options });
    if (code) await expect(putting).rejects.toMatchObject({ code });
    else await putting;
    // After a refusal the old bytes must be whole, which also shows that the lack of room was
    // found before the file was touched.
    expect(readFileSync(path).equals(code ? old : next)).toBe(true);
    expect(readdirSync(disk.path)).toEqual(['file', 'rest']);
    rmSync(join(disk.path, 'rest'));
    rmSync(path);
  });
});

test('a server that puts no file in the place of another one is helped by setting the old one aside', async () => {
  const session = await openFileSession(server);
  const path = join(folder, 'file');
  // The file does not exist yet, so no permission to overwrite is needed.
  await put(session, path, randomBytes(LARGE), {});
  // Makes this session answer as one whose server cannot replace a file by a rename. The first
  // write is done by then and is not affected.
  vi.spyOn(session.files as RemoteFiles, 'renameOver').mockResolvedValue(false);
  const { ino } = statSync(path);
  const next = randomBytes(LARGE);
  expect(await put(session, path, next)).toBe(true);
  // Another inode shows that the new file took the name and the old one was not written into.
  expect([statSync(path).ino === ino, readFileSync(path).equals(next)]).toEqual([false, true]);
  expect(readdirSync(folder)).toEqual(['file']);
  session.disconnect();
});

test.runIf(canHaveOwnUser).each(['is brought to its end', 'leaves alone what somebody has written since'])(
  'a copy that a crash of the server has cut off %s',
  async (what) => {
    const crashing = await startSshServer();
    const at = (name: string) => join(crashing.home, name);
    mkdirSync(at('tools'));
    const half = `#!/bin/sh\n/bin/dd "$@" count=3; touch ~/half; sleep 99\n`;
    writeFileSync(at('tools/dd'), half, { mode: 0o755 });
    // The shell that runs the commands of the session reads this file, so it finds the script
    // before the real dd.
    writeFileSync(at('.bashrc'), `PATH=${at('tools')}:$PATH`);
    const path = join(folder, 'file');
    const [old, next] = [randomBytes(SMALL * 10), randomBytes(SMALL * 10)];
    writeFileSync(path, old);
    chmodSync(path, 0o666);
    const session = await openFileSession(crashing);
    // The expectation is attached before the crash, so that the rejection has a handler at the
    // moment it comes.
    const ended = expect(put(session, path, next)).rejects.toThrow();
    await until(() => expect(existsSync(at('half'))).toBe(true));
    await crashing.stop();
    await ended;
    const isOurs = what === 'is brought to its end';
    if (!isOurs) {
      writeFileSync(path, 'theirs');
      // Ten seconds ahead is a clear difference from the time of the cut-off write, even where
      // times are kept in whole seconds.
      utimesSync(path, Date.now() / 1000 + 10, Date.now() / 1000 + 10);
    }

    // The server returns on the same port, and the test opens a session and nothing more. What
    // follows has to start by itself, without another put.
    const restarted = await startSshServer({ port: crashing.port });
    const again = await openFileSession(restarted);
    const beside = () => readdirSync(folder).filter((name) => name.startsWith('.'));
    // Finishing runs in the background after the login, so the test waits for its result. In the
    // other case the working copy is kept and listed with the path it was meant for.
    if (isOurs) await until(() => expect(beside()).toEqual([]));
    else
      await until(() =>
        expect(keptFiles()).toMatchObject([{ name: path, path: join(folder, beside()[0] ?? '') }]),
      );
    expect(readFileSync(path).equals(isOurs ? next : Buffer.from('theirs'))).toBe(true);
    again.disconnect();
    await restarted.stop();
  },
);
