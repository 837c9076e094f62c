/**
 * Work on a folder with all that is in it. For logins that may run no commands, it is done by requests alone.
 */
import { posix } from 'node:path';
import pLimit from 'p-limit';
import { isBesideName } from '../../common/beside_name';
import { Refusal } from '../../common/errors';
import { say, sayAll } from '../../common/say';
import { escapePath } from '../remote_path';
import { CommandFailure, isNotRun } from '../server/command';
import type { OpenServer } from '../server/open_server';
import type { RemoteFiles } from '../server/remote_files';
import type { RemoteFileEntry, RemoteStats } from '../server/remote_stats';
import { findWithItsFolder } from '../storage/with_its_folder';

/** So many requests are under way at once, since a far server's answers take their time. */
const REQUESTS_AT_ONCE = 64;
const MOUNTED = 'mounted';

/**
 * Removes a folder with all that is in it, a file, or a link itself. When the signal ends this, the rest
 * stays.
 */
export async function removeTree(
  files: RemoteFiles,
  server: OpenServer,
  path: string,
  signal?: AbortSignal,
): Promise<void> {
  const found = await files.findItself(path);
  if (!found?.isDirectory()) return files.removeIfThere(path);
  try {
    refuseMount(path, await server.run(unlessMounted(path, `rm -rf -- ${escapePath(path)}`), { signal }));
  } catch (error) {
    if (!isNotRun(error)) throw error;
    await eachInTree(files, path, async (entry, inner) => {
      signal?.throwIfAborted();
      await (entry.attrs.isDirectory() ? files.removeDirectory(inner) : files.remove(inner));
    });
    await files.removeDirectory(path);
  }
}

/** Removes something that was to lie there for a time only, also where its folder has another name by now. */
export async function removeBeside(files: RemoteFiles, server: OpenServer, path: string): Promise<void> {
  const isThere = async (each: string) => (await files.findItself(each)) !== null;
  const found = await findWithItsFolder(path, {
    exists: isThere,
    async foldersIn(folder) {
      const entries = await entriesOf(files, folder);
      return entries.filter(({ attrs }) => attrs.isDirectory()).map(({ filename }) => filename);
    },
    atOnce: REQUESTS_AT_ONCE,
  });
  if (found !== undefined) await removeTree(files, server, found);
}

/**
 * Removes a copy that this program has made. Its folders may be ones that nobody may change, so they are
 * opened first.
 */
export async function removeCopy(files: RemoteFiles, server: OpenServer, path: string): Promise<void> {
  try {
    await removeTree(files, server, path);
  } catch (error) {
    if (!(error instanceof CommandFailure)) throw error;
    await server.run(`find ${escapePath(path)} -type d -exec chmod u+rwx {} \\;`).catch(() => {});
    await removeTree(files, server, path);
  }
}

/**
 * Fails where another disk is mounted in a folder, such as the home folders of a jail: what that holds is no part of the
 * folder, and doesn't go with it.
 */
export async function refuseMounts(server: OpenServer, path: string): Promise<void> {
  refuseMount(path, await server.run(unlessMounted(path, 'true')));
}

/**
 * Copies a file or a folder with its owners, its rights and its times. Where the disk can't keep them, or
 * takes no owners from this login, the copy is made without.
 */
export const copyWhole = (path: string, newPath: string) => `${fromTo(path, newPath)}
said=$(LC_ALL=C cp -a -- "$1" "$2" 2>&1) && exit
printf '%s\\n' "$said" | grep -v preserv >&2 && exit 1
rm -rf -- "$2"
${copyAnew(path, newPath)}`;

/**
 * Like `copyWhole`, but without what this login may not read, of which it prints some. Any other failure ends
 * the copy.
 */
export const copyReadable = (path: string, newPath: string) => `${fromTo(path, newPath)}
[ -r "$1" ] || [ -L "$1" ] || { echo "$1: Permission denied" >&2; exit 1; }
for how in -a '-r --preserve=timestamps,links' -r; do
said=$(LC_ALL=C cp $how -- "$1" "$2" 2>&1) && exit
said=$(printf '%s\\n' "$said" | grep -v '^[^ ]*cp: can[^ ]* \\(open\\|access\\|stat\\) .*: Permission denied$')
[ "$said" ] || break
printf '%s\\n' "$said" | grep -v preserv >&2 && exit 1
rm -rf -- "$2"
done
[ -z "$said" ] || exit 1
find "$1" ! -type l -exec sh -c 'for path; do
[ -r "$path" ] && { [ ! -d "$path" ] || [ -x "$path" ]; } || printf "%s\\n" "$path"; done' sh {} + 2>/dev/null | head -n 100`;

const fromTo = (path: string, newPath: string) => `set -- ${[path, newPath].map(escapePath).join(' ')}`;

/**
 * The copy belongs to the login that makes it. Its times and links are kept where the system can do so
 * without keeping more.
 */
export const copyAnew = (path: string, newPath: string) => `${fromTo(path, newPath)}
cp -r --preserve=timestamps,links -- "$1" "$2" 2>/dev/null || { rm -rf -- "$2"; cp -r -- "$1" "$2"; }`;

/**
 * Fails where this login could delete only a part of the source, so that a move that copies is refused before
 * it begins.
 */
export async function refuseLasting(server: OpenServer, path: string): Promise<void> {
  const lasting = await server.run(FIND_LASTING.replace('$1', () => escapePath(path)));
  if (lasting) throw new Refusal(say('SOURCE_NOT_REMOVABLE', { paths: sayAll(lasting.split('\n')) }));
}

/**
 * Prints some of what this login may not delete. In a folder such as `/tmp` it may delete only what is its
 * own; an empty folder can be deleted whoever owns it.
 */
const FIND_LASTING = `set -- $1
export me=$(id -u)
above=$(dirname -- "$1")
if [ ! -w "$above" ] || [ ! -x "$above" ]; then printf '%s\\n' "$1"
elif [ -k "$above" ] && [ $me != 0 ] && [ ! -O "$above" ] && [ ! -O "$1" ]; then printf '%s\\n' "$1"
else find "$1" -type d -exec sh -c 'for folder; do
if [ ! -w "$folder" ] || [ ! -x "$folder" ]; then [ -z "$(ls -A "$folder")" ] || printf "%s\\n" "$folder"
elif [ -k "$folder" ] && [ $me != 0 ] && [ ! -O "$folder" ]; then find "$folder/." ! -name . -prune ! -user $me
fi
done' sh {} + | head -n 3
fi`;

function unlessMounted(path: string, command: string): string {
  // In the list of mounts, the folder's path is followed by "type" on Linux, and by a bracket on other
  // systems.
  const mounts = ['/', ' type ', ' ('].map((next) => `-e " on $place${next}"`).join(' ');
  const enter = `cd -- ${escapePath(path)} 2>/dev/null`;
  const isMounted = `(${enter} && place=$(pwd -P) && mount | grep -F ${mounts} >/dev/null)`;
  return `if ${isMounted}; then echo ${MOUNTED}; else ${command}; fi`;
}

function refuseMount(path: string, printed: string): void {
  if (printed === MOUNTED) throw new Refusal(say('FOLDER_HOLDS_MOUNT', { path }));
}

/**
 * Describes all that is below a folder, by its path from there on. Files that lie there for a time only are
 * left out.
 */
export async function statsInTree(files: RemoteFiles, folder: string): Promise<Map<string, RemoteStats>> {
  const found = new Map<string, RemoteStats>();
  const see = async ({ attrs }: RemoteFileEntry, path: string) =>
    found.set(path.slice(folder.length + 1), attrs);
  await eachInTree(files, folder, see, (name) => !isBesideName(name));
  return found;
}

/** Does something with all that is below a folder. Each folder comes after all that is in it. */
export async function eachInTree(
  files: RemoteFiles,
  folder: string,
  act: (entry: RemoteFileEntry, path: string) => Promise<unknown>,
  isMeant = (_name: string) => true,
): Promise<void> {
  const inTurn = pLimit(REQUESTS_AT_ONCE);
  const visit = async (path: string): Promise<void> => {
    const found = await inTurn(() => entriesOf(files, path));
    const entries = found.filter(({ filename }) => isMeant(filename));
    await Promise.all(
      entries.map(async (entry) => {
        const inner = posix.join(path, entry.filename);
        if (entry.attrs.isDirectory()) await visit(inner);
        await inTurn(() => act(entry, inner));
      }),
    );
  };
  await visit(folder);
}

/** Lists a folder. Links aren't followed. */
async function entriesOf(files: RemoteFiles, folder: string): Promise<RemoteFileEntry[]> {
  const directory = await files.openDirectory(folder);
  try {
    const entries: RemoteFileEntry[] = [];
    for (let page = await files.readDirectory(directory); page; page = await files.readDirectory(directory)) {
      entries.push(...page.filter(({ filename }) => !/^\.{0,2}$|\//.test(filename)));
    }
    return entries;
  } finally {
    await files.close(directory);
  }
}
