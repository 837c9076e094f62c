import { posix } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { localTime } from '../../common/local_time';
import type { RemoteEntry } from '../../types/remote_file';
import type { RemoteFiles } from './remote_files';
import { requirePath } from './remote_path';
import type { RemoteFileEntry } from './remote_stats';
import { inSession } from './sessions';

/** So many entries are made up at once; terminals get their turn in between. */
const BATCH = 500;

const names = new Intl.Collator(undefined, { sensitivity: 'base' });

/** Directories first, each kind by name whatever its case. */
export async function listDirectory(termId: string, location: string): Promise<RemoteEntry[]> {
  requirePath(location, '路径不能为空');
  return inSession(termId, async (files) => {
    const found = await files.list(location);
    const entries: RemoteEntry[] = [];
    for (let start = 0; start < found.length; start += BATCH) {
      const batch = found.slice(start, start + BATCH);
      const described = await Promise.all(batch.map((one) => describe(files, location, one)));
      // Batches in order leave the whole little to do.
      entries.push(...described.sort(inOrder));
      await setImmediate();
    }
    return entries.sort(inOrder);
  });
}

function inOrder(a: RemoteEntry, b: RemoteEntry): number {
  if (a.type !== b.type) return a.type === 'directory' ? -1 : 1;
  return names.compare(a.filename, b.filename);
}

async function describe(
  files: RemoteFiles,
  location: string,
  { filename, longname, attrs }: RemoteFileEntry,
): Promise<RemoteEntry> {
  const { size, uid, gid, mode, atime, mtime } = attrs;
  // Where a link leads is asked for only here, since listings give the link itself.
  const target = attrs.isSymbolicLink()
    ? await files.stat(posix.join(location, filename)).catch(() => null)
    : attrs;
  return {
    filename,
    longname,
    attrs: { size, uid, gid, mode, atime, mtime },
    atime: timeText(atime),
    mtime: timeText(mtime),
    type: target?.isDirectory() ? 'directory' : 'file',
    ...parseLongname(longname),
    mode: (mode & 0o777).toString(8),
  };
}

/** Of the server's seconds; empty where it sends none. */
export function timeText(seconds: number | undefined): string {
  return seconds === undefined ? '' : localTime(new Date(seconds * 1000));
}

function parseLongname(longname: string): Pick<RemoteEntry, 'modeStr' | 'user' | 'group'> {
  const columns = longname.trim().split(/\s+/);
  const [modeStr = '', , user = '', group = ''] = columns.length < 4 ? [] : columns;
  return { modeStr, user, group };
}
