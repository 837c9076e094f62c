import { posix } from 'node:path';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { isShortLine, shortLine } from '../../../common/short_line';
import type { RemoteEntry } from '../../../types/remote_file';
import type { RemoteFiles } from '../remote_files';
import { type RemoteFileEntry, timeText } from '../remote_stats';

/**
 * So many requests for entries are under way at once. A server gives a hundred entries at a time, which would
 * make a large directory of a far one slow.
 */
const REQUESTS_AT_ONCE = 8;

/**
 * The memory that a listing may take, in bytes: enough for a million files. A server that goes on and on
 * would otherwise take all there is, and end the program with every session.
 */
const MOST_MEMORY = 700 * 1024 * 1024;
/** The memory that an entry takes beside its names, in bytes. */
const ENTRY_SIZE = 600;

const names = new Intl.Collator(undefined, { sensitivity: 'base' });

/** Lists directories first, each kind by name whatever its case. */
export async function readListing(
  files: RemoteFiles,
  path: string,
  without: string[],
): Promise<RemoteEntry[]> {
  const entries: RemoteEntry[] = [];
  const links: Promise<void>[] = [];
  for await (const found of readEntries(files, path)) {
    for (const one of found) {
      if (without.includes(one.filename)) continue;
      const entry = describe(one);
      entries.push(entry);
      if (one.attrs.isSymbolicLink()) links.push(follow(files, path, entry));
    }
  }
  await Promise.all(links);
  return entries.sort(inOrder);
}

/** Gives the entries in the server's order, some at a time, without names that no disk can hold. */
export async function* readEntries(files: RemoteFiles, path: string): AsyncGenerator<RemoteFileEntry[]> {
  const directory = await files.openDirectory(path);
  // Two requests leave at once, since the end of a small directory comes right behind its entries.
  const asked = [files.readDirectory(directory), files.readDirectory(directory)];
  let memory = 0;
  try {
    for (let found = await asked.shift(); found; found = await asked.shift()) {
      for (const { filename, longname } of found) memory += ENTRY_SIZE + filename.length + longname.length;
      if (memory > MOST_MEMORY) throw new Refusal(say('FOLDER_ENDLESS', { path }));
      while (asked.length < REQUESTS_AT_ONCE) asked.push(files.readDirectory(directory));
      yield found.filter(({ filename, longname }) => isShortLine(filename) && isShortLine(longname));
    }
  } finally {
    // Nobody has to wait for the answers to these requests, and a far server answers late.
    for (const late of [...asked, files.close(directory)]) late.catch(() => {});
  }
}

function inOrder(a: RemoteEntry, b: RemoteEntry): number {
  if (a.type !== b.type) return a.type === 'directory' ? -1 : 1;
  return names.compare(a.filename, b.filename);
}

function describe({ filename, longname, attrs }: RemoteFileEntry): RemoteEntry {
  return {
    filename,
    longname,
    attrs,
    atime: timeText(attrs.atime),
    mtime: timeText(attrs.mtime),
    type: attrs.isDirectory() ? 'directory' : 'file',
    ...parseLongname(longname),
    mode: (attrs.mode & 0o777).toString(8),
  };
}

/** Shows a link as what it leads to, which a listing doesn't tell. */
async function follow(files: RemoteFiles, directory: string, link: RemoteEntry): Promise<void> {
  const path = posix.join(directory, link.filename);
  const [target, text] = await Promise.all([
    files.stat(path).catch(() => null),
    files.readLink(path).catch(() => ''),
  ]);
  if (target?.isDirectory()) link.type = 'directory';
  link.link = shortLine(text);
}

function parseLongname(longname: string): Pick<RemoteEntry, 'modeStr' | 'user' | 'group'> {
  const columns = longname.trim().split(/\s+/);
  const [modeStr = '', , user = '', group = ''] = columns.length < 4 ? [] : columns;
  return { modeStr, user, group };
}
