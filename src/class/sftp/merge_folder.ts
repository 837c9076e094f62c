import { posix } from 'node:path';
import { eachAtOnce } from '../../common/each_at_once';
import type { OpenServer } from '../server/open_server';
import type { RemoteFiles } from '../server/remote_files';
import type { RemoteStats } from '../server/remote_stats';
import { type NewNode, placeNew } from './place_new';
import { PutError, type PutErrorCode } from './put_error';
import { copyInto, findClosed, findMoreThanRights, replaceName, takeName } from './take_place';
import { statsInTree } from './trees';

/** So many files are placed at once, since a far server's answers take their time. */
const AT_ONCE = 64;
const OWNER_MAY_WRITE = 0o200;
/** The bit of a folder's mode by which all that is made in it gets the folder's group. */
const GIVES_GROUP = 0o2000;

interface Step extends NewNode {
  /** The file or folder that has the name already. */
  old: RemoteStats | undefined;
}

interface MergeOptions {
  /** Called before each step; throws when the work must stop. */
  assertCurrent(): void;
  /**
   * Called for each file that can't take its name, with its path in the folder. Without it, the first such
   * file ends the work.
   */
  leaveOut?(path: string, error: PutError): void;
  /**
   * Tells whether the file at a path in the folder may be replaced; without it, all may. A file that may not
   * be stays as it is, which is no error.
   */
  mayReplace?(path: string): boolean;
  /** Called for each file or folder that has got its place. */
  onPlaced?(): void;
}

/**
 * Gives a folder that has arrived on a server its name. Where a folder has the name already, the new files
 * replace the old ones name by name, each whole or not at all. The owners, rights, second names and access
 * lists of the old files stay.
 */
export async function mergeFolder(
  files: RemoteFiles,
  server: OpenServer,
  arrived: string,
  target: string,
  { assertCurrent, leaveOut, mayReplace = () => true, onPlaced }: MergeOptions,
): Promise<void> {
  const refuse = (path: string, code: PutErrorCode) => {
    const error = new PutError(code, {}, `${posix.basename(target)}/${path}`);
    if (!leaveOut) throw error;
    leaveOut(path, error);
  };
  // Everything is looked at before anything changes.
  const [found, special, closed] = await Promise.all([
    findSteps(files, arrived, target, (path) => refuse(path, 'OTHER_KIND')),
    findMoreThanRights(server, target),
    findClosed(server, target),
  ]);
  const isClosed = ({ to, attrs, old }: Step) =>
    closed.has(attrs.isFile() && old?.isFile() ? to : posix.dirname(to));
  const isKept = ({ to, old }: Step) => old !== undefined && !mayReplace(posix.relative(target, to));
  const steps = found.filter((step) => !isClosed(step) && !isKept(step));
  for (const { to } of found.filter(isClosed)) refuse(posix.relative(target, to), 'FILE_REFUSED');
  const take = async (step: Step): Promise<boolean> => {
    assertCurrent();
    const { from, to, attrs, old } = step;
    if (!old) {
      await placeNew(files, server, step);
      return true;
    }
    // A file that its owner may not write to isn't replaced by a rename. Where no command has told that it is
    // protected, the attempt to write to it below is refused.
    const isProtected = attrs.uid !== 0 && (old.mode & OWNER_MAY_WRITE) === 0;
    const areFiles = attrs.isFile() && old.isFile();
    const mayRename = !isProtected && !(areFiles && special.has(to));
    const rename = () =>
      areFiles
        ? takeName(files, server, { ...attrs, path: from }, to, old)
        : replaceName(files, server, from, to);
    if (mayRename && (await rename())) return true;
    const content = { path: from, size: attrs.size };
    const copied = areFiles && (await copyInto(files, server, content, to, old, target));
    if (copied === 'done') return true;
    refuse(posix.relative(target, to), 'FILE_REFUSED');
    return false;
  };
  await eachAtOnce(steps, AT_ONCE, async (step) => {
    if (await take(step)) onPlaced?.();
  });
}

/** Lists what is to be placed. A folder that is new is one step, with all that is in it. */
async function findSteps(
  files: RemoteFiles,
  arrived: string,
  target: string,
  refuseKind: (path: string) => void,
): Promise<Step[]> {
  const [fresh, present, top] = await Promise.all([
    statsInTree(files, arrived),
    statsInTree(files, target),
    files.stat(target),
  ]);
  const steps: Step[] = [];
  const isBelowNew = (path: string) => {
    const parent = path.slice(0, path.lastIndexOf('/'));
    return path.includes('/') && !present.has(parent);
  };
  const groupFor = (path: string, { gid }: RemoteStats) => {
    const folder = path.includes('/') ? present.get(posix.dirname(path)) : top;
    return folder && (folder.mode & GIVES_GROUP) !== 0 && folder.gid !== gid ? folder.gid : undefined;
  };
  const isOtherKind = (path: string) => {
    const [attrs, old] = [fresh.get(path), present.get(path)];
    return attrs !== undefined && old !== undefined && old.isDirectory() !== attrs.isDirectory();
  };
  const others = [...fresh.keys()].filter(isOtherKind);
  for (const path of others) refuseKind(path);
  for (const [path, attrs] of fresh) {
    const old = present.get(path);
    if ((old && attrs.isDirectory()) || isBelowNew(path)) continue;
    if (others.some((other) => path === other || path.startsWith(`${other}/`))) continue;
    steps.push({
      from: `${arrived}/${path}`,
      to: `${target}/${path}`,
      attrs,
      old,
      group: groupFor(path, attrs),
    });
  }
  return steps;
}
