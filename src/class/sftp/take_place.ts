/** How a file that has arrived on a server takes the place of an old one. */
import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import { CommandError } from '../ssh/command';
import { noteBeside } from '../storage/files_beside';
import type { OpenServer } from './open_server';
import { isRefused, type RemoteFiles } from './remote_files';
import { escapePath } from './remote_path';
import type { RemoteStats } from './remote_stats';

/** The bits of a mode that can be changed. */
const RIGHTS = 0o7777;

/**
 * Copies the file $1 into the file $3; the new size is $4. Begins with what needs new room, so that a full disk costs
 * nothing of the old content. Under the name $2 nobody tidies the new one away meanwhile, and one that was cut off is
 * found again. Gives 1 when the old content stands, and 2 when only a part of the new one does.
 */
const COPY = `[ -f "$3" ] || exit 1
[ -f "$2" ] || mv "$1" "$2" || exit 1
old=$(($(wc -c <"$3")))
tail -c +$((old + 1)) "$2" >>"$3" || { dd if=/dev/null of="$3" bs=1 seek=$old; mv "$2" "$1"; exit 1; }
dd if="$2" of="$3" conv=notrunc bs=65536 || exit 2
[ $(($(wc -c <"$3"))) = $4 ] || dd if=/dev/null of="$3" bs=1 seek=$4 || exit 2
rm "$2"`;

const REFUSED = 1;

export type CopyEnd = 'done' | 'refused' | 'not run';

export const besideName = (folder: string) => posix.join(folder, `.kv-${randomUUID()}`);

/** Has the server copy the new content into the old file, which then is the same one with all that belongs to it. */
export async function copyInto(
  server: OpenServer,
  arrived: string,
  target: string,
  size: number,
  /** On the disk of what has arrived. */
  folder = posix.dirname(arrived),
): Promise<CopyEnd> {
  const path = besideName(folder);
  using noted = noteBeside(server.place, { kind: 'content', path, into: target });
  let exitCode: number;
  try {
    exitCode = await server.runToEnd(copyScript(arrived, path, target, size));
  } catch (error) {
    if (!(error instanceof CommandError) || error.code !== 'COMMAND_NOT_RUN') throw error;
    noted.forget();
    return 'not run';
  }
  if (exitCode > REFUSED) throw new PartlyCopied();
  noted.forget();
  return exitCode === 0 ? 'done' : 'refused';
}

/** Until the next connection copies the rest. */
export class PartlyCopied extends Error {}

export const copyScript = (arrived: string, path: string, target: string, size: number) =>
  `set -- ${[arrived, path, target].map(escapePath).join(' ')} ${size}\n${COPY}`;

/** Gives the new file the old one's name. False where that is refused, or would take something from the old one. */
export async function takeName(
  files: RemoteFiles,
  server: OpenServer,
  arrived: string,
  target: string,
  old: RemoteStats,
): Promise<boolean> {
  if (await hasMoreThanRights(server, target)) return false;
  try {
    if (!(await becomeLike(files, arrived, old))) return false;
    return (await files.renameOver(arrived, target)) || (await swap(files, server, arrived, target));
  } catch (error) {
    if (isRefused(error)) return false;
    throw error;
  }
}

/** A second name, or an access list. Where no command runs, nobody knows. */
async function hasMoreThanRights(server: OpenServer, path: string): Promise<boolean> {
  const listed = await server.run(`ls -ldn -- ${escapePath(path)}`).catch(() => '');
  const [, accessList, names] = /^\S{10}(\+?)\S*\s+(\d+)/.exec(listed) ?? [];
  return accessList === '+' || Number(names) > 1;
}

/** The rights come last: a file that changes hands loses the special ones. */
async function becomeLike(
  files: RemoteFiles,
  path: string,
  { uid, gid, mode }: RemoteStats,
): Promise<boolean> {
  const own = await files.lstat(path);
  if (own.uid !== uid || own.gid !== gid) await files.setOwner(path, uid, gid);
  await files.setRights(path, mode & RIGHTS);
  const now = await files.lstat(path);
  return now.uid === uid && now.gid === gid && now.mode === mode;
}

/**
 * For servers that put no file in another one's place: the old one is set aside first. Both requests are sent at once,
 * so that a line is hardly ever lost between them.
 */
export async function swap(
  files: RemoteFiles,
  server: OpenServer,
  arrived: string,
  target: string,
): Promise<boolean> {
  const aside = besideName(posix.dirname(target));
  using noted = noteBeside(server.place, { kind: 'original', path: aside, name: target });
  const [away, here] = await Promise.allSettled([files.rename(target, aside), files.rename(arrived, target)]);
  if (away.status === 'rejected') {
    if (!isRefused(away.reason)) throw away.reason;
    noted.forget();
    return false;
  }
  if (here.status === 'rejected') {
    await files.rename(aside, target);
    noted.forget();
    return false;
  }
  noted.turnInto({ kind: 'copy', path: aside });
  await files.remove(aside);
  noted.forget();
  return true;
}
