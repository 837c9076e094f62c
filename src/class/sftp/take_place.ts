/** How a file that has arrived on a server takes the place of an old one. */
import { posix } from 'node:path';
import { newBesideName } from '../../common/beside_name';
import { ALL_RIGHTS } from '../../common/file_rights';
import { escapePath } from '../remote_path';
import { isNotRun } from '../server/command';
import type { OpenServer } from '../server/open_server';
import { isRefused, type RemoteFiles } from '../server/remote_files';
import type { RemoteStats } from '../server/remote_stats';
import { noteBeside } from '../storage/files_beside';
import { PutError } from './put_error';

/** The bits of a mode that can be changed. */
const SPECIAL_RIGHTS = 0o6000;

/**
 * Copies the file $1 into the file $3; the new size is $4. Begins with what needs new room, so that a full
 * disk costs nothing of the old content. Meanwhile the new file has the name $2, under which nobody tidies it
 * away, and a copy that was cut off is found again; its time tells when the copy began. Ends with 1 when the
 * old content stands, and with 2 when only a part of the new one does.
 */
export const COPY = `[ -f "$3" ] && [ -r "$3" ] && [ -w "$3" ] || exit 1
[ -f "$2" ] || mv "$1" "$2" || exit 1
touch "$2"
old=$(($(wc -c <"$3")))
[ $old -ge $4 ] || tail -c +$((old + 1)) "$2" >>"$3" || { dd if=/dev/null of="$3" bs=1 seek=$old; mv "$2" "$1"; exit 1; }
dd if="$2" of="$3" conv=notrunc,fsync bs=65536 || dd if="$2" of="$3" conv=notrunc bs=65536 || exit 2
[ $old -le $4 ] || dd if=/dev/null of="$3" bs=1 seek=$4 || exit 2
rm "$2"`;

const REFUSED = 1;

export type CopyEnd = 'done' | 'refused' | 'not run';

export const besidePath = (folder: string) => posix.join(folder, newBesideName());

/**
 * Has the server copy the new content into the old file, which stays the same file with all that belongs to
 * it.
 */
export async function copyInto(
  files: RemoteFiles,
  server: OpenServer,
  arrived: { path: string; size: number },
  target: string,
  { mode }: Rights,
  /**
   * A folder on the same disk, in which the new content lies during the copy. It must last longer than the
   * folder in which the content has arrived.
   */
  folder = posix.dirname(arrived.path),
): Promise<CopyEnd> {
  const path = besidePath(folder);
  using noted = noteBeside(server.place, { kind: 'content', path, into: target, size: arrived.size });
  let exitCode: number;
  try {
    exitCode = await server.runToEnd(copyScript(arrived.path, path, target, arrived.size));
  } catch (error) {
    if (!isNotRun(error)) throw error;
    noted.forget();
    return 'not run';
  }
  // The next connection with the server copies the rest.
  if (exitCode > REFUSED) throw new PutError('FILE_INCOMPLETE');
  noted.forget();
  if (exitCode === REFUSED) return 'refused';
  // The system takes the special rights from a file that is written to. Only its owner can give them back.
  if (mode & SPECIAL_RIGHTS) await files.setRights(target, mode & ALL_RIGHTS).catch(() => {});
  return 'done';
}

export const copyScript = (arrived: string, path: string, target: string, size: number) =>
  `set -- ${[arrived, path, target].map(escapePath).join(' ')} ${size}\n${COPY}`;

/**
 * Tells whether a file has a second name or an access list, which a file that only takes its name would lose.
 * Where no command runs, nobody knows.
 */
export async function hasMoreThanRights(server: OpenServer, path: string): Promise<boolean> {
  return isMore(await server.run(`ls -ldn -- ${escapePath(path)}`).catch(() => ''));
}

/** Finds all such files in a folder. */
export async function findMoreThanRights(server: OpenServer, folder: string): Promise<Set<string>> {
  const list = `find ${escapePath(folder)} -type f -exec ls -ldn {} + | grep -E '${MORE}'`;
  const listed = await server.run(list).catch(() => '');
  const lines = listed.split('\n').filter(isMore);
  return new Set(lines.map((line) => line.slice(line.indexOf(`${folder}/`))));
}

/** The files in a folder that this login can't write into, and the folders in which it can change no name. */
export async function findClosed(server: OpenServer, folder: string): Promise<Set<string>> {
  const list = `find ${escapePath(folder)} \\( -type f -o -type d \\) -exec sh -c 'for path; do
if [ -d "$path" ]; then [ -w "$path" ] && [ -x "$path" ]; else [ -w "$path" ] && [ -r "$path" ]; fi ||
printf "%s\\n" "$path"; done' sh {} + || true`;
  const listed = await server.run(list).catch(() => '');
  return new Set(listed.split('\n'));
}

/** Begins the line of such a file in a long listing. */
const MORE = '^[^ ]{10}([+]|[^ ]? +([2-9]|[1-9][0-9]+) )';
const isMore = (line: string) => new RegExp(MORE).test(line);

/**
 * Gives the new file the old one's name, with its owner and its rights. Gives false where that is refused,
 * and the old file stands as it was.
 */
export async function takeName(
  files: RemoteFiles,
  server: OpenServer,
  { path, ...own }: { path: string } & Rights,
  target: string,
  old: Rights,
): Promise<boolean> {
  try {
    const isOurs = own.uid === old.uid && own.gid === old.gid;
    if (!isOurs) await files.setOwner(path, old.uid, old.gid);
    // The rights come last: a file that changes hands loses the special ones.
    if (!isOurs || own.mode !== old.mode) await files.setRights(path, old.mode & ALL_RIGHTS);
  } catch (error) {
    if (isRefused(error)) return false;
    throw error;
  }
  return replaceName(files, server, path, target);
}

/**
 * Gives a file or a link the name of another one, without a look at owner and rights: a link has none, and a
 * request for them would reach what it leads to.
 */
export async function replaceName(
  files: RemoteFiles,
  server: OpenServer,
  path: string,
  target: string,
): Promise<boolean> {
  try {
    return (await files.renameOver(path, target)) || (await swap(files, server, path, target));
  } catch (error) {
    if (isRefused(error)) return false;
    throw error;
  }
}

type Rights = Pick<RemoteStats, 'mode' | 'uid' | 'gid'>;

/**
 * Gives a file another one's name on servers that don't rename over a file: the old one is set aside first.
 * Both requests are sent at once, so that a line is hardly ever lost between them.
 */
export async function swap(
  files: RemoteFiles,
  server: OpenServer,
  arrived: string,
  target: string,
): Promise<boolean> {
  const aside = besidePath(posix.dirname(target));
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
