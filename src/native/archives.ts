/** Folders travel between machines as archives. The library loads with the first one. */
import fs, {
  closeSync,
  linkSync,
  lstatSync,
  openSync,
  rmSync,
  type Stats,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import {
  type ArchiveEntry,
  ArchiveIndex,
  type ArchiveLink,
  type ArchiveManifest,
  type ArchiveRules,
} from '../class/transfer/archive_index';
import { SftpTransferError } from '../class/transfer/errors';
import { isRewritten, localMetadata, type NodeMetadata, refuseUnsafe } from '../class/transfer/tree_stamp';
import { systemPath } from '../common/byte_names';
import { withAllBytesOfNames } from './archive_names';
import { entriesIn } from './names';

/** Packing must keep up with the line; more effort saves a tenth of the size and costs three times as long. */
const GZIP_LEVEL = 1;

/** A program with these bits runs as whoever owns it, which is somebody else on the other side. */
const RUNS_AS_OWNER = 0o6000;

export interface PackRequest {
  folder: string;
  /** Must not exist yet; only this user can read it. */
  archive: string;
}

export interface PackEnd {
  /** A file that was rewritten meanwhile, from the folder on. */
  changed: string | null;
  /** See `ArchiveManifest`. */
  lines: number;
}

export interface UnpackRequest {
  archive: string;
  /** A folder that holds nothing of the archived one's name. */
  into: string;
  /** How many the archive holds. */
  files: number;
}

export interface PartRequest {
  archive: string;
  into: string;
  /** The only name at its top. */
  filename: string;
  bytes: number;
}

export const archiveOperations = { packFolder, checkArchive, unpackArchive, unpackPart };

/**
 * Links are packed as links. Fails when something in the folder couldn't be unpacked safely.
 */
async function packFolder({ folder, archive }: PackRequest): Promise<PackEnd> {
  const { PackSync } = await import('tar');
  const filename = basename(folder);
  const parent = dirname(folder);
  const index = new ArchiveIndex({ filename, localNames: false, platform: process.platform });
  const packed = new Map<string, NodeMetadata>();
  const file = openSync(archive, 'wx', 0o600);
  let size = 0;
  try {
    const pack = new PackSync({
      cwd: parent,
      gzip: { level: GZIP_LEVEL },
      noDirRecurse: true,
      // What can't be read would be left out with a warning.
      strict: true,
      filter: (_, found) => isPackable(found as Stats) || refuseUnsafe(),
      onWriteEntry(entry) {
        index.add({ path: entry.path, type: String(entry.type), linkpath: entry.linkpath });
        if (!entry.stat) return;
        entry.stat.mode &= ~RUNS_AS_OWNER;
        size = entry.stat.size;
        if (entry.stat.isFile()) packed.set(entry.path, localMetadata(entry.stat));
        // A server that unpacks as root would give everything to whoever has this user's number there.
        Object.assign(entry.stat, { uid: 0, gid: 0 });
      },
    });
    pack.on('data', (block: Buffer) => writeFileSync(file, block));
    const add = (path: string, isFolder: boolean) => {
      // In a folder that is in use, files come and go.
      if (!lstatSync(systemPath(join(parent, path)), { throwIfNoEntry: false })) return;
      pack.add(path);
      if (!isFolder) return;
      for (const { name, isDirectory } of entriesIn(join(parent, path))) add(`${path}/${name}`, isDirectory);
    };
    withAllBytesOfNames(() =>
      readingNoFurther(
        () => size,
        () => {
          add(filename, true);
          pack.end();
        },
      ),
    );
  } catch (error) {
    const { code, path } = error as NodeJS.ErrnoException;
    // It got shorter under the library's hands.
    if (code === 'EOF' && path !== undefined) return { changed: relative(parent, path), lines: 0 };
    throw error;
  } finally {
    closeSync(file);
  }
  const { lines } = index.finish();
  for (const [path, before] of packed) {
    const now = lstatSync(systemPath(join(parent, path)), { throwIfNoEntry: false });
    if (now && isRewritten(before, localMetadata(now))) return { changed: path, lines };
  }
  return { changed: null, lines };
}

/** The library reads whole blocks, and refuses a file that has become longer than it was a moment before. */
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

const isPackable = (found: Stats) => found.isFile() || found.isDirectory() || found.isSymbolicLink();

/** Reads the archive through and writes nothing. Fails when unpacking it wouldn't be safe. */
export async function validateSftpTransferArchive(
  archive: string,
  rules: ArchiveRules,
): Promise<ArchiveManifest> {
  const { list } = await import('tar');
  const index = new ArchiveIndex(rules);
  withAllBytesOfNames(() =>
    list({
      ...readingOf(archive),
      onReadEntry: ({ path, type, linkpath }) => index.add({ path, type, linkpath }),
    }),
  );
  return index.finish();
}

/** Answers the number of files. */
async function checkArchive({ archive, filename }: { archive: string; filename: string }): Promise<number> {
  const rules = { filename, localNames: true, platform: process.platform };
  return (await validateSftpTransferArchive(archive, rules)).files;
}

function withoutOwnersRights(entry: object): void {
  if ('mode' in entry && typeof entry.mode === 'number') entry.mode &= ~RUNS_AS_OWNER;
}

/** Of an archive that was found safe. The links come last, so that nothing is ever written through one. */
async function unpackArchive({ archive, into, files }: UnpackRequest): Promise<void> {
  const { extract } = await import('tar');
  const links: ArchiveLink[] = [];
  let written = 0;
  withAllBytesOfNames(() =>
    extract({
      ...readingOf(archive),
      cwd: into,
      preserveOwner: false,
      filter(_, entry) {
        withoutOwnersRights(entry);
        const { path, type, linkpath = '' } = entry as { path: string; type: string; linkpath?: string };
        // A memory stick takes "README" for "readme", which a server can hold both.
        if (type !== 'Directory' && lstatSync(systemPath(join(into, path)), { throwIfNoEntry: false }))
          refuseUnsafe();
        if (type !== 'SymbolicLink' && type !== 'Link') return true;
        links.push({ path, type, target: linkpath });
        return false;
      },
      transform(entry) {
        written += 1;
        return entry;
      },
    }),
  );
  if (written !== files) throw new SftpTransferError('SFTP_TRANSFER_FAILED');
  for (const { path, type, target } of links) {
    const link = systemPath(join(into, path));
    if (type === 'SymbolicLink') symlinkSync(systemPath(target), link);
    else linkSync(systemPath(join(into, target)), link);
  }
}

/**
 * Takes from an archive that was cut off after so many bytes what it still gives, and removes it. Its last file may be a
 * part of itself, and links are left out, so that nothing is written through one.
 */
async function unpackPart({ archive, into, filename, bytes }: PartRequest): Promise<void> {
  const { extract } = await import('tar');
  const index = new ArchiveIndex({ filename, localNames: true, platform: process.platform });
  truncateSync(archive, bytes);
  try {
    withAllBytesOfNames(() =>
      extract({
        ...readingOf(archive),
        strict: false,
        cwd: into,
        preserveOwner: false,
        filter(_, entry) {
          withoutOwnersRights(entry);
          const { path, type, linkpath } = entry as ArchiveEntry;
          index.add({ path, type, linkpath });
          return type === 'File' || type === 'Directory';
        },
      }),
    );
  } catch {
    // That is how a part ends.
  }
  rmSync(archive);
}

/** Any doubt about an archive is a failure, but for its size: a file of zeros shrinks a thousandfold. */
const readingOf = (file: string) =>
  ({ file, sync: true, strict: true, maxDecompressionRatio: Number.POSITIVE_INFINITY }) as const;
