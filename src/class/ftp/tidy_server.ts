import { join, posix } from 'node:path';
import { type NewFiles, tidyUp } from '../storage/files_beside';
import { localPieces } from '../transfer/watch_source';
import { type FtpCommands, isAccepted } from './commands';
import { timeOf } from './listing';
import { removeFile } from './new_file';
import { whileNobodySends } from './on_their_way';
import type { FtpLine } from './sessions';
import { COPIED_BYTES, inMemory, send } from './store_file';

/** Later than so after the one before it no small file has come, unless somebody has changed it since. */
const LONGEST_GAP_S = 20;

/** Belongs at the beginning of every connection: removes or brings to its end what an earlier one has left. */
export function tidyServer(line: FtpLine): Promise<void> {
  return tidyUp(line.place, {
    exists: (path) => line.inTurn((commands) => commands.exists(path)),
    remove: (path) => line.inTurn((commands) => removeFile(commands, path)),
    rename: (path, newPath) => line.inTurn((commands) => commands.rename(path, newPath)),
    finish: (content) =>
      line.inTurn((commands) => whileNobodySends(content.into, () => finishContent(commands, content))),
    removePart: (sent) => line.inTurn((commands) => removePart(commands, sent)),
  });
}

/** Finishes what `writeOver` has begun. False when somebody else has changed the file since. */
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
    // It may as well be the old text, of which the new one has never got as far as here.
    const [arrived, changed] = [await commands.modifiedAt(path), await commands.modifiedAt(into)];
    if (!arrived || !changed || changed > arrived) return false;
  }
  await removeFile(commands, path);
  return true;
}

/**
 * Removes what was cut off of new files. They are sent one after the other, so it can only be the last one that is
 * there. It stays, and is given, unless it holds nothing but the beginning of what was sent.
 */
async function removePart(commands: FtpCommands, sent: NewFiles): Promise<NewFiles | undefined> {
  const { path: folder, source, files } = sent;
  const pathOf = ({ name }: { name: string }) => posix.join(folder, name);
  const listed = new Map((await commands.list(folder)).map(({ name, size }) => [name, size]));
  // What stands before a whole one was whole, too. Where it is shorter by now, somebody has changed it.
  const lastWhole = files.findLastIndex(({ name, size }) => (listed.get(name) ?? -1) >= size);
  const before = files[lastWhole];
  for (const file of files.slice(lastWhole + 1)) {
    const path = pathOf(file);
    // Many servers list no name that begins with a dot.
    const isThere = listed.has(file.name) || (file.name.startsWith('.') && (await commands.exists(path)));
    if (!isThere) continue;
    const state = await whileNobodySends(path, async () => {
      const found = await compare(commands, path, file.size, source && join(source, file.name));
      // The first one was surely begun. Another may be somebody's who was quicker.
      const isOurs = file === files[0] || (before && (await follows(commands, path, pathOf(before))));
      const isPart = found === 'part' && isOurs;
      return isPart && (await isAccepted(removeFile(commands, path))) ? 'removed' : found;
    });
    if (state === 'whole') continue;
    return state === 'removed' ? undefined : { ...sent, files: [file] };
  }
  return undefined;
}

/** Whether a file has come right after an earlier one. */
async function follows(commands: FtpCommands, path: string, earlier: string): Promise<boolean> {
  const [last, first] = [await commands.modifiedAt(path), await commands.modifiedAt(earlier)];
  const seconds = (timeOf(last ?? '') - timeOf(first ?? '')) / 1000;
  return seconds >= 0 && seconds <= LONGEST_GAP_S;
}

/** `size` is what was to arrive of a file, which may have changed here since. */
async function compare(
  commands: FtpCommands,
  path: string,
  size: number,
  source: string | undefined,
): Promise<'whole' | 'part' | 'other'> {
  const arrived = await commands.size(path);
  if (arrived >= size) return 'whole';
  if (arrived > COPIED_BYTES) return 'other';
  const there = await commands.read(path, COPIED_BYTES, '');
  const here = source ? await localPieces(source)(0, arrived + 1).catch(() => undefined) : undefined;
  // It has become shorter here, and was sent once more.
  if (here?.equals(there)) return 'whole';
  const isBeginning = arrived === 0 || here?.subarray(0, arrived).equals(there);
  // One that has grown since is on its way from somebody else.
  return isBeginning && there.length === arrived ? 'part' : 'other';
}
