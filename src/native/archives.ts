/** Folders travel between machines as archives. The library loads with the first one. */
import { closeSync, linkSync, openSync, rmSync, type Stats, symlinkSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import {
  ArchiveIndex,
  type ArchiveLink,
  type ArchiveManifest,
  type ArchiveRules,
} from '../class/transfer/archive_index';
import { SftpTransferError } from '../class/transfer/errors';
import type { ReplacedEntries } from '../class/transfer/replaced_entries';
import { refuseUnsafe } from '../class/transfer/tree_stamp';
import { systemPath } from '../common/byte_names';
import { withAllBytesOfNames } from './archive_names';
import { entriesIn } from './names';

/** Packing must keep up with the line; more effort saves a tenth of the size and costs three times as long. */
const GZIP_LEVEL = 1;

export interface PackRequest {
  folder: string;
  /** Must not exist yet; only this user can read it. */
  archive: string;
  /** What is there already and gets new content keeps its owner and its rights. */
  replaced?: ReplacedEntries | undefined;
}

export interface UnpackRequest {
  archive: string;
  /** The folder that gets the archived one. */
  into: string;
  /** Without it everything that exists stays, and the unpacking fails. */
  allowOverwrite: boolean;
  /** How many the archive holds. */
  files: number;
}

export const archiveOperations = { packFolder, checkArchive, unpackArchive };

/** Links are packed as links. Fails when something in the folder couldn't be unpacked safely. */
async function packFolder({ folder, archive, replaced }: PackRequest): Promise<void> {
  const { PackSync } = await import('tar');
  const filename = basename(folder);
  const parent = dirname(folder);
  const isThere = new Set(replaced?.folders);
  const index = new ArchiveIndex({ filename, localNames: false, platform: process.platform });
  const file = openSync(archive, 'wx', 0o600);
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
        // A server that unpacks as root would give everything to whoever has this user's number there.
        const [mode, uid, gid] = replaced?.files[entry.path] ?? [entry.stat.mode, 0, 0];
        Object.assign(entry.stat, { mode, uid, gid });
      },
    });
    pack.on('data', (block: Buffer) => writeFileSync(file, block));
    const add = (path: string, isFolder: boolean) => {
      // Unpacking would take it away from its owner, or fail where only that one may change it.
      if (isThere.has(path)) index.add({ path, type: 'Directory' });
      else pack.add(path);
      if (!isFolder) return;
      for (const { name, isDirectory } of entriesIn(join(parent, path))) add(`${path}/${name}`, isDirectory);
    };
    withAllBytesOfNames(() => {
      add(filename, true);
      pack.end();
    });
  } finally {
    closeSync(file);
  }
  index.finish();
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

/**
 * Of an archive that was found safe. The links come last, so that nothing is ever written through one. What
 * somebody else has put into the folder meanwhile stays, and fails the unpacking.
 */
async function unpackArchive({ archive, into, allowOverwrite, files }: UnpackRequest): Promise<void> {
  const { extract } = await import('tar');
  const links: ArchiveLink[] = [];
  let written = 0;
  withAllBytesOfNames(() =>
    extract({
      ...readingOf(archive),
      cwd: into,
      preserveOwner: false,
      keep: !allowOverwrite,
      unlink: allowOverwrite,
      filter(_, entry) {
        const { path, type, linkpath = '' } = entry as { path: string; type: string; linkpath?: string };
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
  if (written !== files) refuseChanged();
  for (const link of links) makeLink(into, link, allowOverwrite);
}

function makeLink(into: string, { path, type, target }: ArchiveLink, allowOverwrite: boolean): void {
  const link = systemPath(join(into, path));
  if (allowOverwrite) rmSync(link, { force: true });
  try {
    if (type === 'SymbolicLink') symlinkSync(systemPath(target), link);
    else linkSync(systemPath(join(into, target)), link);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') refuseChanged();
    throw error;
  }
}

function refuseChanged(): never {
  throw new SftpTransferError('SFTP_TRANSFER_TARGET_CHANGED');
}

/** Any doubt about an archive is a failure, but for its size: a file of zeros shrinks a thousandfold. */
const readingOf = (file: string) =>
  ({ file, sync: true, strict: true, maxDecompressionRatio: Number.POSITIVE_INFINITY }) as const;
