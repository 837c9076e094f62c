import { accessSync, constants, lstatSync, readFileSync, type Stats, statSync } from 'node:fs';
import { access, lstat, readlink, stat } from 'node:fs/promises';
import { basename, dirname, sep } from 'node:path';
import { systemPath } from '../common/byte_names';
import { LocalError } from '../local/local_error';
import { MOUNT_TABLE, mountPointsIn } from '../local/mount_points';
import { localFileErrorCode } from '../local/path';
import { realPathSync } from '../local/real_path';
import type { LocalFileEntry, LocalFileKind, LocalFileWarning } from '../types/local_file';
import { kindOf, lookAtFolder, lookAtNode, type ReadAttributes } from './look';
import { type Names, openNames } from './names';
import type { ListingOperations, ListingPart, ListingRequest } from './operations';
import { ATTRIBUTE } from './windows/attribute_bits';

/** Entries in one answer, so that the first ones are seen at once. */
const MAX_ENTRIES = 200;
/** Names looked at for one answer, so that a filter that fits nothing still shows its progress. */
const MAX_READS = 400;
/** A listing ends after this many entries: nobody reads on, and the page keeps them all. */
const MAX_SHOWN = 10_000;
const MAX_SCANNED = 100_000;
/** After this time, a slow drive shows what it has. */
const ANSWER_AFTER_MS = 1000;
/**
 * Time limit for entries on other file systems, which may hang and must not keep the others from being shown.
 */
const ELSEWHERE_LIMIT_MS = 2000;

const IS_WINDOWS = process.platform === 'win32';

export function listingOperations(readAttributes: ReadAttributes): ListingOperations {
  let listing: Listing | null = null;

  function closeListing(): boolean {
    listing?.[Symbol.dispose]();
    listing = null;
    return away === 0;
  }

  return {
    async openListing(request) {
      closeListing();
      listing = new Listing(request, readAttributes);
      return listing.next();
    },
    readListing() {
      if (!listing) throw new LocalError('LOCAL_LIST_EXPIRED');
      return listing.next();
    },
    closeListing,
    async describeNode(path) {
      const entry = await lookElsewhere(path, basename(path) || path);
      noteAttributes([entry], readAttributes);
      return entry;
    },
    checkFolder(path) {
      identityOf(path);
    },
    lookAtFolder,
    lookAtNode: (path) => lookAtNode(path, readAttributes),
  };
}

/** One folder, read through one handle from answer to answer. Its path must lead to it all the time. */
class Listing implements Disposable {
  readonly #identity: string;
  readonly #names: Names;
  readonly #prefix: string;
  readonly #filter: string;
  /** Names in the folder at which other file systems begin. */
  readonly #mounts: Set<string>;
  #ahead: Promise<ListingPart> | null = null;
  #isClosed = false;
  #scanned = 0;
  #shown = 0;

  constructor(
    private readonly request: ListingRequest,
    private readonly readAttributes: ReadAttributes,
  ) {
    const { path, filter } = request;
    this.#identity = identityOf(path);
    this.#names = openNames(systemPath(path), MAX_ENTRIES);
    this.#prefix = path.endsWith(sep) ? path : path + sep;
    this.#filter = filter.toLocaleLowerCase();
    this.#mounts = mountsIn(path);
  }

  async next(): Promise<ListingPart> {
    this.#requireSame(identityOf(this.request.path));
    const part = await (this.#ahead ?? this.#read());
    this.#ahead = null;
    // While the page shows this part, the next one is read.
    if (!part.done) setImmediate(() => this.#readAhead());
    return part;
  }

  #readAhead(): void {
    if (this.#isClosed) return;
    this.#ahead = this.#read();
    // The failure reaches the call that asks for this part.
    this.#ahead.catch(() => undefined);
  }

  async #read(): Promise<ListingPart> {
    const { path, showHidden } = this.request;
    const { found, warnings, isAtEnd } = this.#gather();
    const entries = await Promise.all(found);
    noteAttributes(entries, this.readAttributes);
    for (const { path: of, errorCode } of entries)
      if (errorCode) warnings.push({ path: of, code: errorCode });
    const shown = showHidden ? entries : entries.filter(({ hidden }) => hidden !== true);
    this.#shown += shown.length;
    const isFull = !isAtEnd && this.#shown >= MAX_SHOWN;
    if (isFull && this.#names.readSync()) warnings.push(CUT_SHORT);
    this.#requireSame(folderIdentity(path));
    return { entries: shown, warnings, done: isAtEnd || isFull };
  }

  [Symbol.dispose](): void {
    this.#isClosed = true;
    this.#names.closeSync();
  }

  #gather() {
    const found: (LocalFileEntry | Promise<LocalFileEntry>)[] = [];
    const warnings: LocalFileWarning[] = [];
    const room = Math.min(MAX_ENTRIES, MAX_SHOWN - this.#shown);
    const end = Date.now() + ANSWER_AFTER_MS;
    for (let reads = 0; reads < MAX_READS && found.length < room && Date.now() < end; reads++) {
      const entry = this.#names.readSync();
      if (!entry) return { found, warnings, isAtEnd: true };
      this.#scanned += 1;
      if (this.#scanned === MAX_SCANNED) {
        warnings.push(CUT_SHORT);
        return { found, warnings, isAtEnd: true };
      }
      if (this.#isWanted(entry.name)) found.push(this.#describe(entry.name, kindOf(entry)));
    }
    return { found, warnings, isAtEnd: false };
  }

  #isWanted(name: string): boolean {
    if (!this.request.showHidden && isHiddenName(name)) return false;
    return this.#filter === '' || name.toLocaleLowerCase().includes(this.#filter);
  }

  #describe(name: string, kind: LocalFileKind): LocalFileEntry | Promise<LocalFileEntry> {
    const path = this.#prefix + name;
    const failed = (error: unknown) => unreadable(path, name, kind, error);
    if (this.#mounts.has(name)) return lookElsewhere(path, name).catch(failed);
    try {
      const info = lstatSync(systemPath(path));
      if (info.isSymbolicLink()) return lookElsewhere(path, name).catch(failed);
      return look(path, name, info);
    } catch (error) {
      return failed(error);
    }
  }

  #requireSame(identity: string): void {
    if (identity !== this.#identity) throw new LocalError('LOCAL_FILE_CHANGED');
  }
}

const CUT_SHORT: LocalFileWarning = { path: null, code: 'LOCAL_RESOURCE_LIMIT' };

/** The identity of a folder. Fails unless the folder can be read. */
function identityOf(path: string): string {
  // Some paths lead to one that no other call of the program would take.
  realPathSync(path);
  const identity = folderIdentity(path);
  accessSync(systemPath(path), rightTo('directory'));
  return identity;
}

function folderIdentity(path: string): string {
  const info = statSync(systemPath(path), { bigint: true });
  if (!info.isDirectory()) throw new LocalError('LOCAL_FILE_NOT_DIRECTORY');
  return `${info.dev}:${info.ino}`;
}

function mountsIn(path: string): Set<string> {
  if (process.platform !== 'linux') return new Set();
  const folder = realPathSync(path);
  const mounts = [...mountPointsIn(readFileSync(MOUNT_TABLE, 'utf8'))];
  return new Set(mounts.filter((mount) => dirname(mount) === folder).map((mount) => basename(mount)));
}

/** Describes a file or folder of the listed file system, which answers or hangs as a whole. */
function look(path: string, name: string, info: Stats): LocalFileEntry {
  const entry = entryOf(path, name, info);
  try {
    if (!isOwnAndReadable(info)) accessSync(systemPath(path), rightTo(entry.kind));
    entry.readable = true;
  } catch (error) {
    noteFailure(entry, error);
  }
  return entry;
}

const USER = process.getuid?.();
/** Permission bits of the owner: to read a file, and to read and enter a folder. */
const OWNER_RIGHTS = { file: 0o400, folder: 0o500 };

/**
 * Whether the node is this user's own, and readable by its mode. The rights of everybody else can also stand
 * in lists, so the system is asked about these.
 */
function isOwnAndReadable(info: Stats): boolean {
  const rights = info.isDirectory() ? OWNER_RIGHTS.folder : OWNER_RIGHTS.file;
  return info.uid === USER && (info.mode & rights) === rights;
}

/**
 * Describes a node that may lead to another file system, where each call can hang. These calls don't hold up
 * the process.
 */
async function lookElsewhere(path: string, name: string): Promise<LocalFileEntry> {
  const place = systemPath(path);
  const entry = entryOf(path, name, await soon(lstat(place)));
  try {
    if (entry.kind === 'symlink') {
      entry.linkTarget = await soon(readlink(place));
      const target = kindOf(await soon(stat(place)));
      entry.targetKind = target === 'symlink' ? 'other' : target;
    }
    await soon(access(place, rightTo(entry.targetKind ?? entry.kind)));
    entry.readable = true;
  } catch (error) {
    noteFailure(entry, error);
  }
  return entry;
}

/** Calls on other file systems that haven't come back; a process that has one serves nobody else. */
let away = 0;

async function soon<T>(call: Promise<T>): Promise<T> {
  away += 1;
  const returned = () => {
    away -= 1;
  };
  call.then(returned, returned);
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new LocalError('LOCAL_OPERATION_TIMEOUT')), ELSEWHERE_LIMIT_MS);
  });
  try {
    return await Promise.race([call, limit]);
  } finally {
    clearTimeout(timer);
  }
}

/** The right to read. A folder needs to be entered as well, for which Windows has no right of its own. */
function rightTo(kind: LocalFileKind): number {
  return kind === 'directory' && !IS_WINDOWS ? constants.R_OK | constants.X_OK : constants.R_OK;
}

const isHiddenName = (name: string) => !IS_WINDOWS && name.startsWith('.');

function entryOf(path: string, name: string, info: Stats): LocalFileEntry {
  return {
    ...blank(path, name, kindOf(info)),
    size: info.size,
    modifiedAt: info.mtimeMs,
    createdAt: info.birthtimeMs,
    accessedAt: info.atimeMs,
    mode: IS_WINDOWS ? null : info.mode & 0o7777,
    uid: IS_WINDOWS ? null : info.uid,
    gid: IS_WINDOWS ? null : info.gid,
  };
}

/** An entry that can't be read is shown all the same, since its name is there. */
function unreadable(path: string, name: string, kind: LocalFileKind, error: unknown): LocalFileEntry {
  const entry = blank(path, name, kind);
  noteFailure(entry, error);
  return entry;
}

function blank(path: string, name: string, kind: LocalFileKind): LocalFileEntry {
  return {
    path,
    name,
    kind,
    targetKind: null,
    linkTarget: null,
    size: null,
    modifiedAt: null,
    createdAt: null,
    accessedAt: null,
    mode: null,
    uid: null,
    gid: null,
    hidden: IS_WINDOWS ? null : isHiddenName(name),
    system: null,
    readable: null,
    errorCode: null,
  };
}

function noteFailure(entry: LocalFileEntry, error: unknown): void {
  entry.errorCode = localFileErrorCode(error);
  entry.readable = entry.errorCode === 'LOCAL_FILE_PERMISSION_DENIED' ? false : null;
}

/** Only Windows keeps these attributes apart from the name. Untested: this has never run there. */
function noteAttributes(entries: LocalFileEntry[], readAttributes: ReadAttributes): void {
  if (!IS_WINDOWS) return;
  const words = readAttributes(entries.map(({ path }) => path));
  entries.forEach((entry, index) => {
    const word = words[index];
    if (typeof word === 'number') {
      entry.hidden = (word & ATTRIBUTE.hidden) !== 0;
      entry.system = (word & ATTRIBUTE.system) !== 0;
    } else {
      entry.errorCode ??= 'LOCAL_INTERNAL_ERROR';
    }
  });
}
