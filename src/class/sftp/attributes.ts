/** Who owns a remote file, and who may do what with it. */
import { posix } from 'node:path';
import { Refusal } from '../../common/errors';
import { ORDINARY_RIGHTS } from '../../common/file_rights';
import { say } from '../../common/say';
import type { RemoteAttributes, RemoteUser } from '../../types/remote_file';
import { escapePath, isSftpRemoteRootPath, requirePath } from '../remote_path';
import { CommandFailure, isNotRun } from '../server/command';
import type { OnServer, OpenServer } from '../server/open_server';
import type { RemoteFiles } from '../server/remote_files';
import { type RemoteStats, timeText } from '../server/remote_stats';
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

/** Not every server has `getent`, which also knows groups from elsewhere. */
async function groupName(server: OpenServer, gid: number): Promise<string> {
  const groups = await ask(server, `getent group ${gid} || cat /etc/group`, say('USER_GROUPS_UNREADABLE'));
  const found = groups.split('\n').map((line) => line.split(':'));
  return found.find(([, , id]) => id === String(gid))?.[0] ?? String(gid);
}

/** Gives what a command prints; the empty text when the server knows no answer. */
async function ask(server: OpenServer, command: string, failure: string): Promise<string> {
  try {
    return await server.run(command);
  } catch (error) {
    if (error instanceof CommandFailure || isNotRun(error)) return '';
    throw new Refusal(failure);
  }
}

/** Lists the accounts that the server itself keeps. */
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

/** What the person has chosen. Null was left alone, so that each file keeps its own. */
export interface NewPermissions {
  /** Three or four octal digits. */
  mode: string | null;
  uid: number | null;
  gid: number | null;
}

/** With `recursive`, all below a folder gets what was chosen, also where the folder itself has it already. */
export async function changePermissions(
  onServer: OnServer,
  path: string,
  chosen: NewPermissions,
  recursive: boolean,
): Promise<void> {
  requirePath(path, say('FILE_PATH_MISSING'));
  refuseRoot(path);
  const { mode, uid, gid } = chosen;
  if (mode !== null && !/^[0-7]{3,4}$/.test(mode)) throw new Refusal(say('RIGHTS_INVALID', { mode }));
  if (![uid, gid].every((id) => id === null || (Number.isSafeInteger(id) && id >= 0)))
    throw new Refusal(say('OWNER_INVALID'));
  await onServer(async (files, server) => {
    if (!(await files.find(path))) throw new Refusal(say('FILE_OR_FOLDER_GONE'));
    const target = await files.realPath(path);
    refuseRoot(target);
    const owned = await files.stat(target);
    // A new owner takes special bits away, so they are set again with the mode.
    const keepsBits = isOwnedByOthers(owned, chosen) && (owned.mode & SPECIAL_BITS) !== 0;
    const own = { ...chosen, mode: mode ?? (keepsBits ? (owned.mode & 0o7777).toString(8) : null) };
    const below = recursive && owned.isDirectory() ? chosen : undefined;
    try {
      await changeByCommands(server, target, own, below);
    } catch (error) {
      if (!isNotRun(error)) throw error;
      await changeByRequests(files, target, owned, own, below);
    }
  });
}

const isOwnedByOthers = (own: Pick<RemoteStats, 'uid' | 'gid'>, { uid, gid }: NewPermissions): boolean =>
  own.uid !== (uid ?? own.uid) || own.gid !== (gid ?? own.gid);

async function changeByCommands(
  server: OpenServer,
  target: string,
  { mode, uid, gid }: NewPermissions,
  below: NewPermissions | undefined,
): Promise<void> {
  const path = escapePath(target);
  if (uid !== null || gid !== null) {
    const owner = `${uid ?? ''}${gid === null ? '' : `:${gid}`}`;
    const differs = [
      ...(uid === null ? [] : [`! -user ${uid}`]),
      ...(gid === null ? [] : [`! -group ${gid}`]),
    ];
    // Changes only files that have another owner: a program that changes hands loses its special bits.
    const others = `\\( ${differs.join(' -o ')} \\) -exec chown -h ${owner} {} +`;
    await server.run(`find ${path} ${below ? '' : '-prune '}${others}`);
  }
  if (below && below.mode !== null) await server.run(`chmod -R -- ${rightsChange(below.mode)} ${path}`);
  // A directory keeps its special bits unless the mode has five digits.
  if (mode !== null) await server.run(`chmod -- ${mode.length === 4 ? `0${mode}` : mode} ${path}`);
}

/** Like `changeByCommands`, for a login that may run no commands. */
async function changeByRequests(
  files: RemoteFiles,
  target: string,
  owned: RemoteStats,
  own: NewPermissions,
  below: NewPermissions | undefined,
): Promise<void> {
  const change = async (path: string, attrs: RemoteStats, chosen: NewPermissions, rights: number | null) => {
    const { uid, gid } = attrs;
    if (isOwnedByOthers(attrs, chosen)) await files.setOwner(path, chosen.uid ?? uid, chosen.gid ?? gid);
    if (rights !== null) await files.setRights(path, rights);
  };
  if (below) {
    await eachInTree(files, target, async ({ attrs }, path) => {
      if (attrs.isSymbolicLink()) return;
      const { mode } = below;
      await change(path, attrs, below, mode === null ? null : rightsBelow(attrs, Number.parseInt(mode, 8)));
    });
  }
  const { mode } = own;
  const kept = mode?.length === 3 && owned.isDirectory() ? owned.mode & SPECIAL_BITS : 0;
  await change(target, owned, own, mode === null ? null : kept | Number.parseInt(mode, 8));
}

const MAY_RUN = 0o111;

/** Gives the rights that `rightsChange` would lead to. */
function rightsBelow(attrs: RemoteStats, rights: number): number {
  const mayRun = attrs.isDirectory() || (attrs.mode & MAY_RUN) !== 0;
  return (attrs.mode & SPECIAL_BITS) | (rights & ORDINARY_RIGHTS & (mayRun ? ORDINARY_RIGHTS : ~MAY_RUN));
}

/**
 * Turns "750" into "u+rwX,g+rX-w,o-rwx". That leaves special bits alone: meant for one directory, they would
 * make every program below it run as its owner. Only folders, and files that could be run before, can be run.
 */
function rightsChange(mode: string): string {
  const changes = [...mode.slice(-3)].map((digit, place) => {
    const given = ['r', 'w', 'X'].filter((_, bit) => Number(digit) & (4 >> bit)).join('');
    const taken = ['r', 'w', 'x'].filter((_, bit) => !(Number(digit) & (4 >> bit))).join('');
    return `${'ugo'[place]}${given && `+${given}`}${taken && `-${taken}`}`;
  });
  return changes.join(',');
}

function refuseRoot(path: string): void {
  if (isSftpRemoteRootPath(path)) throw new Refusal(say('ROOT_RIGHTS_FIXED'));
}
