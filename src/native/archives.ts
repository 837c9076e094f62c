/** Small files travel between machines in archives. The library loads with the first one. */
import fs, {
  closeSync,
  linkSync,
  lstatSync,
  openSync,
  rmSync,
  type Stats,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join, posix, relative } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { systemPath } from '../common/byte_names';
import { localMetadata, type NodeMetadata } from '../local/tree_stamp';
import { withAllBytesOfNames } from './archive_names';

/** Packing must keep up with the line; more effort saves a tenth of the size and costs three times as long. */
const GZIP_LEVEL = 1;

/** A program with these bits runs as whoever owns it, which is somebody else on the other side. */
const RUNS_AS_OWNER = 0o6000;

export interface PackRequest {
  folder: string;
  /** Paths from the folder on, with slashes. */
  files: string[];
  /** Path of the archive. It must not exist yet, and only this user can read it. */
  archive: string;
}

export interface UnpackRequest {
  archive: string;
  /** This folder must have the folders that the files belong in, and no links. */
  into: string;
  /** All that may be in the archive. */
  files: string[];
  /** How many bytes have arrived of an archive that was cut off. */
  bytes?: number;
}

export const archiveOperations = { packFiles, unpackFiles };

/**
 * Gives the files that were written to meanwhile. What the archive holds of them, if anything, is of no use.
 */
async function packFiles({ folder, files, archive }: PackRequest): Promise<string[]> {
  const { PackSync } = await import('tar');
  const changed = new Set<string>();

  /** Gives a file that got shorter while the library read it, which ends the archive; else null. */
  function pack(): string | null {
    const packed = new Map<string, NodeMetadata>();
    const otherNames = new Map<string, string>();
    const file = openSync(archive, 'wx', 0o600);
    let size = 0;
    const all = new PackSync({
      cwd: folder,
      gzip: { level: GZIP_LEVEL },
      noDirRecurse: true,
      // Else a file that can't be read would be left out with a warning.
      strict: true,
      filter: (_, found) => (found as Stats).isFile(),
      onWriteEntry({ path, type, linkpath, stat }) {
        if (type === 'Link' && linkpath !== undefined) otherNames.set(path, linkpath);
        if (!stat) return;
        size = stat.size;
        if (type === 'File') packed.set(path, localMetadata(stat));
        // A server that unpacks as root would give everything to whoever has this user's number there.
        Object.assign(stat, { uid: 0, gid: 0, mode: stat.mode & ~RUNS_AS_OWNER });
      },
    });
    all.on('data', (block: Buffer) => writeFileSync(file, block));
    try {
      withAllBytesOfNames(() =>
        readingNoFurther(
          () => size,
          () => {
            // In a folder that is in use, files come and go.
            for (const name of files) if (!changed.has(name) && look(join(folder, name))) all.add(name);
            all.end();
          },
        ),
      );
    } catch (error) {
      const { code, path } = error as NodeJS.ErrnoException;
      if (code !== 'EOF' || path === undefined) throw error;
      return relative(folder, path).replaceAll('\\', '/');
    } finally {
      closeSync(file);
    }
    for (const [name, before] of packed) {
      const now = look(join(folder, name));
      if (now && !isDeepStrictEqual(before, localMetadata(now))) changed.add(name);
    }
    for (const [name, first] of otherNames) if (changed.has(first)) changed.add(name);
    return null;
  }

  for (let shorter = pack(); shorter !== null; shorter = pack()) {
    changed.add(shorter);
    rmSync(archive);
  }
  return [...changed];
}

const look = (path: string) => lstatSync(systemPath(path), { throwIfNoEntry: false });

/**
 * The library reads whole blocks, and refuses a file that has become longer since it looked. So reading ends
 * where the file did then.
 */
function readingNoFurther(end: () => number, work: () => void): void {
  const { readSync } = fs;
  const limited = (file: number, into: Buffer, offset: number, length: number, position: number) =>
    readSync(file, into, offset, Math.min(length, end() - position), position);
  Object.assign(fs, { readSync: limited });
  try {
    work();
  } finally {
    Object.assign(fs, { readSync });
  }
}

/**
 * Unpacks the expected files, as far as the archive has them, and removes it. Nothing else is written, and
 * nothing that is there is written over. The caller has to look what has arrived.
 */
async function unpackFiles({ archive, into, files, bytes }: UnpackRequest): Promise<void> {
  const { extract } = await import('tar');
  const expected = new Set(files);
  const links: { path: string; to: string }[] = [];
  if (bytes !== undefined) truncateSync(systemPath(archive), bytes);
  try {
    withAllBytesOfNames(() =>
      extract({
        file: archive,
        sync: true,
        strict: bytes === undefined,
        // There is no limit, since a file of zeros shrinks a thousandfold.
        maxDecompressionRatio: Number.POSITIVE_INFINITY,
        cwd: into,
        preserveOwner: false,
        filter(_, entry) {
          if ('mode' in entry && typeof entry.mode === 'number') entry.mode &= ~RUNS_AS_OWNER;
          const { path, type, linkpath = '' } = entry as { path: string; type: string; linkpath?: string };
          const name = posix.normalize(path);
          // A memory stick takes "README" for "readme", but a server can have both.
          if (!expected.has(name) || look(join(into, name))) return false;
          if (type === 'Link') links.push({ path: name, to: posix.normalize(linkpath) });
          return type === 'File';
        },
      }),
    );
    for (const { path, to } of links)
      if (expected.has(to) && look(join(into, to))?.isFile())
        linkSync(systemPath(join(into, to)), systemPath(join(into, path)));
  } finally {
    rmSync(systemPath(archive), { force: true });
  }
}
