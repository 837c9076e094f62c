import { join, posix } from 'node:path';
import { type NewFiles, tidyUp } from '../storage/files_beside';
import { type FtpCommands, isAccepted } from './commands';
import { compareArrived } from './compare_arrived';
import { timeOf } from './listing';
import { removeFile } from './new_file';
import { whileNobodySends } from './on_their_way';
import type { FtpLine } from './sessions';
import { COPIED_BYTES, inMemory, send } from './store_file';

/**
 * In seconds. Small files of one upload arrive no further apart. If the times of two differ more, somebody
 * has changed one since.
 */
const LONGEST_GAP_S = 20;

/**
 * Removes or completes what an earlier connection has left on the server. Call this at the beginning of every
 * connection.
 */
export function tidyServer(line: FtpLine): Promise<void> {
  return tidyUp(line.place, {
    exists: (path) => line.inTurn((commands) => commands.exists(path)),
    remove: (path) => line.inTurn((commands) => removeFile(commands, path)),
    rename: (path, newPath) => line.inTurn((commands) => commands.rename(path, newPath)),
    finish: (content) =>
      line.inTurn((commands) => whileNobodySends(content.into, () => finishContent(commands, content))),
    removeParts: (sent) => line.inTurn((commands) => removeParts(commands, sent)),
  });
}

/**
 * Completes a file that was cut off while it was written over. The file's new content lies beside it. Gives
 * false when somebody else has changed the file since.
 */
async function finishContent(
  commands: FtpCommands,
  { path, into }: { path: string; into: string },
): Promise<boolean> {
  if (!(await commands.exists(into))) return false;
  const content = await commands.read(path, COPIED_BYTES, '');
  const isLonger = (await commands.size(into)) > content.length;
  const part = isLonger ? undefined : await commands.read(into, COPIED_BYTES, '');
  if (part && content.subarray(0, part.length).equals(part)) {
    if (part.length < content.length) await send(commands, inMemory(content), into, {});
  } else {
    // The file may also hold the old text still, if the connection was lost before any of the new one got there.
    const [arrived, changed] = [await commands.modifiedAt(path), await commands.modifiedAt(into)];
    if (!arrived || !changed || changed > arrived) return false;
  }
  await removeFile(commands, path);
  return true;
}

/**
 * Removes the parts that are left of new files, several of which were on their way at once. Gives the files
 * that stay, because they hold something else than the beginning of what was sent.
 */
async function removeParts(commands: FtpCommands, sent: NewFiles): Promise<NewFiles | undefined> {
  const { path: folder, source, files } = sent;
  const pathOf = ({ name }: { name: string }) => posix.join(folder, name);
  const listed = new Map((await commands.list(folder)).map(({ name, size }) => [name, size]));
  const isWhole = ({ name, size }: { name: string; size: number }) => (listed.get(name) ?? -1) >= size;
  const lastWhole = files.findLastIndex(isWhole);
  const kept: NewFiles['files'] = [];
  for (const [at, file] of files.entries()) {
    if (isWhole(file)) continue;
    const path = pathOf(file);
    // Many servers list no name that begins with a dot.
    const isThere = listed.has(file.name) || (file.name.startsWith('.') && (await commands.exists(path)));
    if (!isThere) continue;
    // The first file had surely been begun. Files at other paths may be somebody else's.
    const other = files.slice(0, at).findLast(isWhole) ?? files.slice(at).find(isWhole) ?? files[0];
    const state = await whileNobodySends(path, async () => {
      const found = await compareArrived(commands, path, file.size, source && join(source, file.name));
      if (found === 'whole') return found;
      const isOurs = !other || other === file || (await cameWith(commands, path, pathOf(other)));
      if (found === 'part' && isOurs && (await isAccepted(removeFile(commands, path)))) return 'removed';
      // If later files are whole, this one was too, and has been changed since.
      return !isOurs && at < lastWhole ? 'changed' : found;
    });
    if (state === 'part' || state === 'other') kept.push(file);
  }
  return kept.length > 0 ? { ...sent, files: kept } : undefined;
}

/** Tells whether two files have arrived at about the same time. */
async function cameWith(commands: FtpCommands, path: string, other: string): Promise<boolean> {
  const [one, another] = [await commands.modifiedAt(path), await commands.modifiedAt(other)];
  return Math.abs(timeOf(one ?? '') - timeOf(another ?? '')) <= LONGEST_GAP_S * 1000;
}
