/** Who owns a remote file, and who may do what with it. */
import { posix } from 'node:path';
import { Refusal } from '../../common/errors';
import { ORDINARY_RIGHTS } from '../../common/file_rights';
import { say } from '../../common/say';
import type { RemoteAttributes, RemoteUser } from '../../types/remote_file';
import { CommandFailure, isNotRun } from '../server/command';
import type { OnServer, OpenServer } from '../server/open_server';
import type { RemoteFiles } from '../server/remote_files';
import { type RemoteStats, timeText } from '../server/remote_stats';
import { escapePath, isSftpRemoteRootPath, requirePath } from './remote_path';
import { eachInTree } from './trees';

const SPECIAL_BITS = 0o7000;

export async function readAttributes(onServer: OnServer, path: string): Promise<RemoteAttributes> {
  requirePath(path, say('FILE_PATH_MISSING'));
  return onServer(async (files, server) => {
    const found = await files.find(path);
    if (!found) throw new Refusal(say('FILE_GONE'));
    const { size, uid, gid, mode, atime, mtime } = found;
    const [user, group] = await Promise.all([userName(server, uid), groupName(server, gid)]);
    return {
      name: posix.basename(path),
      path,
      size,
      type: typeOf(found),
      mode: (mode & 0o7777).toString(8).padStart(4, '0'),
      atime: timeText(atime),
      mtime: timeText(mtime),
      user,
      group,
      uid,
      gid,
    };
  });
}

function typeOf(found: RemoteStats): RemoteAttributes['type'] {
  if (found.isFile()) return 'file';
  if (found.isDirectory()) return 'directory';
  if (found.isSymbolicLink()) return 'symbolicLink';
  if (found.isSocket()) return 'socket';
  return found.isFIFO() ? 'fifo' : 'other';
}

async function userName(server: OpenServer, uid: number): Promise<string> {
  return (await ask(server, `id -nu ${uid}`, say('USERS_UNREADABLE'))) || String(uid);
}

/** Not every server has the program that also knows groups from elsewhere. */
async function groupName(server: OpenServer, gid: number): Promise<string> {
  const groups = await ask(server, `getent group ${gid} || cat /etc/group`, say('USER_GROUPS_UNREADABLE'));
  const found = groups.split('\n').map((line) => line.split(':'));
  return found.find(([, , id]) => id === String(gid))?.[0] ?? String(gid);
}

/** The empty text when the server knows no answer. */
async function ask(server: OpenServer, command: string, failure: string): Promise<string> {
  try {
    return await server.run(command);
  } catch (error) {
    if (error instanceof CommandFailure || isNotRun(error)) return '';
    throw new Refusal(failure);
  }
}

/** Those that the server itself keeps. */
export async function listUsers(onServer: OnServer): Promise<RemoteUser[]> {
  const accounts = await onServer((_, server) => server.run('cat /etc/passwd'));
  return accounts
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '' && !line.startsWith('#'))
    .map((line) => {
      const [user = '', , uid, gid, gecos = '', home = '', shell = ''] = line.split(':');
      return { user, uid: Number(uid), gid: Number(gid), gecos, home, shell };
    });
}

export async function changePermissions(
  onServer: OnServer,
  path: string,
  mode: string,
  uid: number,
  gid: number,
  recursive: boolean,
): Promise<void> {
  requirePath(path, say('FILE_PATH_MISSING'));
  refuseRoot(path);
  if (!/^[0-7]{3,4}$/.test(mode)) throw new Refusal(say('RIGHTS_INVALID', { mode }));
  if (![uid, gid].every((id) => Number.isSafeInteger(id) && id >= 0)) throw new Refusal(say('OWNER_INVALID'));
  await onServer(async (files, server) => {
    if (!(await files.find(path))) throw new Refusal(say('FILE_OR_FOLDER_GONE'));
    const target = await files.realPath(path);
    refuseRoot(target);
    const owned = await files.stat(target);
    try {
      await changeByCommands(server, target, owned, { mode, uid, gid }, recursive);
    } catch (error) {
      if (!isNotRun(error)) throw error;
      await changeByRequests(files, target, owned, { mode, uid, gid }, recursive);
    }
  });
}

interface Permissions {
  /** Three or four octal digits. */
  mode: string;
  uid: number;
  gid: number;
}

async function changeByCommands(
  server: OpenServer,
  target: string,
  owned: RemoteStats,
  { mode, uid, gid }: Permissions,
  recursive: boolean,
): Promise<void> {
  const change = (program: string, value: string, all = recursive) =>
    server.run([program, ...(all ? ['-R'] : []), '--', value, escapePath(target)].join(' '));
  // It also takes special bits away, which the mode then brings back.
  if (owned.uid !== uid || owned.gid !== gid) await change('chown', `${uid}:${gid}`);
  if (recursive) await change('chmod', rightsChange(mode));
  // A directory keeps its special bits unless the mode has five digits.
  await change('chmod', mode.length === 4 ? `0${mode}` : mode, false);
}

/** The same for a login that may run no commands. */
async function changeByRequests(
  files: RemoteFiles,
  target: string,
  owned: RemoteStats,
  { mode, uid, gid }: Permissions,
  recursive: boolean,
): Promise<void> {
  const isOther = owned.uid !== uid || owned.gid !== gid;
  const rights = Number.parseInt(mode, 8);
  const change = async (path: string, newRights: number) => {
    if (isOther) await files.setOwner(path, uid, gid);
    await files.setRights(path, newRights);
  };
  if (recursive) {
    await eachInTree(files, target, async ({ attrs }, path) => {
      if (!attrs.isSymbolicLink())
        await change(path, (attrs.mode & SPECIAL_BITS) | (rights & ORDINARY_RIGHTS));
    });
  }
  const kept = mode.length === 3 && owned.isDirectory() ? owned.mode & SPECIAL_BITS : 0;
  await change(target, kept | rights);
}

/**
 * "750" as "u+rwx,g+rx-w,o-rwx", which leaves special bits alone: meant for one directory, they would make
 * every program below it run as its owner.
 */
function rightsChange(mode: string): string {
  const changes = [...mode.slice(-3)].map((digit, place) => {
    const given = ['r', 'w', 'x'].filter((_, bit) => Number(digit) & (4 >> bit)).join('');
    const taken = ['r', 'w', 'x'].filter((right) => !given.includes(right)).join('');
    return `${'ugo'[place]}${given && `+${given}`}${taken && `-${taken}`}`;
  });
  return changes.join(',');
}

function refuseRoot(path: string): void {
  if (isSftpRemoteRootPath(path)) throw new Refusal(say('ROOT_RIGHTS_FIXED'));
}
