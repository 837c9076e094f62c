/*
 * Walks a folder tree and gathers the files and folders whose names hold the query, or the lines
 * of text files that do, depending on the request's mode. The searched folder is checked and read
 * first; folders met on the way go on a stack and are read later, newest first. Entries are read
 * in batches, and what a batch yields is held back until the folder's path is confirmed, then
 * given to the report. The report is shared by all steps, and its `isOver` stops the loops. An
 * error that hits the searched folder as a whole rejects the search, while one further down
 * becomes an issue.
 */
import { type BigIntStats, type Dirent, lstatSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { systemPath } from '../../common/byte_names';
import { LocalError } from '../../local/local_error';
import { matchesPattern } from '../../local/name_pattern';
import { realPathSync } from '../../local/real_path';
import { SEARCHED_ENTRIES } from '../../local/search_limits';
import { shownName } from '../../rules/shown_name';
import type { LocalFileSearchProgress, LocalFileSearchResult } from '../../types/local_file_search';
import type { Names } from '../names';
import type { NodeIdentity, PinRequest, Progress, SearchRequest, WorkingRoot } from '../operations';
import type { Pin } from '../pinned_folder';
import { ATTRIBUTE } from '../windows/attribute_bits';
import { type FindText, findLines, textFinder } from './find_lines';
import { SearchReport } from './report';
import { TextFiles } from './text_files';

/** Most folders that wait for their turn, and most text of their paths. */
const MAX_WAITING = 4096;
const MAX_WAITING_UNITS = 4 * 1024 * 1024;
/** Entries after which the folder must still be where it was, for what was found in them to count. */
const ENTRIES_AT_ONCE = 100;
/** This folder holds other people's files, and more of them than all others together. */
const DEPENDENCIES = 'node_modules';

const IS_WINDOWS = process.platform === 'win32';

export interface SearchPlatform {
  pin(request: PinRequest): Pin;
  /** Gives the attribute word of each path, or the code of the error that kept it from being read. */
  readAttributes(paths: string[]): (number | string)[];
}

interface Folder {
  path: string;
  /** 1 for the searched folder itself. */
  level: number;
  /**
   * Taken when the folder was met. It is compared again when the folder is pinned and after each
   * batch, so a folder that was replaced while it waited is noticed.
   */
  info: BigIntStats;
}

type Found = Omit<LocalFileSearchResult, 'id'>;

/**
 * Goes through a folder and those below it, through no link. Each is held while it is read, and what was found
 * in it counts when its path still leads there: a search never tells of anything outside of its folder.
 */
export async function search(
  request: SearchRequest,
  news: Progress<LocalFileSearchProgress>,
  platform: SearchPlatform,
): Promise<LocalFileSearchProgress> {
  const report = new SearchReport(request, news);
  await new Walk(openRoot(request.path), request, report, platform).run();
  return report.progress;
}

class Walk {
  readonly #root: WorkingRoot;
  readonly #waiting: Folder[] = [];
  #waitingUnits = 0;
  readonly #find: FindText;
  readonly #patterns: string[];
  readonly #texts: TextFiles;

  constructor(
    private readonly start: Folder,
    private readonly request: SearchRequest,
    private readonly report: SearchReport,
    private readonly platform: SearchPlatform,
  ) {
    this.#root = { path: start.path, ...identityOf(start.info) };
    this.#find = textFinder(request.query, request.caseSensitive);
    this.#patterns = request.patterns.map((pattern) => this.#comparable(pattern));
    this.#texts = new TextFiles(report, request.language, this.#find);
  }

  async run(): Promise<void> {
    await this.#read(this.start);
    // Taking the newest folder first goes deep before wide, which keeps fewer folders waiting.
    // `isOver` also checks the clock, so a timeout is noted here even between folders.
    for (let folder = this.#waiting.pop(); folder && !this.report.isOver; folder = this.#waiting.pop()) {
      this.#waitingUnits -= folder.path.length;
      try {
        await this.#read(folder);
      } catch (error) {
        // Results of earlier batches have been reported by now and stay; those of the batch that
        // failed are dropped.
        this.report.issue(folder.path, error);
      }
    }
  }

  async #read(folder: Folder): Promise<void> {
    using held = this.platform.pin({ path: folder.path, ...identityOf(folder.info), root: this.#root });
    const names = held.names();
    try {
      let isAtEnd = false;
      while (!isAtEnd && !this.report.isOver) {
        const entries = this.#nextEntries(names);
        // A short batch means the folder's end or the limit on entries. A folder with exactly 100
        // entries takes a second round, which reads none and ends the loop.
        isAtEnd = entries.length < ENTRIES_AT_ONCE;
        const found: Found[] = [];
        for (const entry of this.#visible(folder, entries)) {
          if (this.report.isOver || found.length >= this.report.room) break;
          // `room` counts results already added, not those still in `found`, so these are
          // subtracted. With a limit of 500, 490 added and 4 held back, the next entry may give 6.
          found.push(...this.#lookAt(held, folder, entry, this.report.room - found.length));
          await this.report.keepInTouch();
        }
        // Has to come before the results are added, since `add` may send them out at once. When it
        // throws, the whole batch is lost with it.
        requireInPlace(folder);
        for (const result of found) await this.report.add(result);
      }
    } finally {
      names.closeSync();
    }
  }

  #nextEntries(names: Names): Dirent[] {
    const { progress } = this.report;
    const entries: Dirent[] = [];
    while (entries.length < ENTRIES_AT_ONCE) {
      const entry = names.readSync();
      if (!entry) break;
      // Tested after an entry was read, so a tree with exactly as many entries as allowed isn't
      // marked as cut short. The count runs through all folders of the search.
      if (progress.scanned === SEARCHED_ENTRIES) {
        this.report.truncate('scan');
        break;
      }
      progress.scanned += 1;
      entries.push(entry);
    }
    return entries;
  }

  #visible(folder: Folder, entries: Dirent[]): Dirent[] {
    if (this.request.includeHidden) return entries;
    // Names with a leading dot count as hidden on every platform. Hidden folders drop out here
    // too, so nothing below them is searched.
    const visible = entries.filter(({ name }) => !name.startsWith('.'));
    const shown = IS_WINDOWS ? this.#withoutAttribute(folder, visible) : visible;
    this.report.progress.skipped.hidden += entries.length - shown.length;
    return shown;
  }

  /**
   * Leaves out entries with the attribute "hidden", and those whose attributes can't be read, since they may
   * have it. Untested: this has never run.
   */
  #withoutAttribute(folder: Folder, entries: Dirent[]): Dirent[] {
    const paths = entries.map(({ name }) => join(folder.path, name));
    const words = this.platform.readAttributes(paths);
    // Words belong to entries by their index, so `paths` must keep the order and length of
    // `entries`.
    return entries.filter((_, index) => {
      const word = words[index];
      if (typeof word === 'number') return (word & ATTRIBUTE.hidden) === 0;
      this.report.issue(paths[index] ?? '', new LocalError('LOCAL_FILE_PERMISSION_DENIED'));
      return false;
    });
  }

  #lookAt(held: Pin, folder: Folder, entry: Dirent, room: number): Found[] {
    const { name } = entry;
    const path = join(folder.path, name);
    // Errors are caught for each entry, so that one unreadable file doesn't cost the results of
    // its whole folder.
    try {
      if (entry.isDirectory()) return this.#lookAtFolder(held, folder, path, name);
      if (!entry.isFile()) {
        // A link is neither a directory nor a file to `Dirent`, so it ends here and isn't
        // followed. Sockets, devices and the like are counted as binary.
        this.report.skip(entry.isSymbolicLink() ? 'symlink' : 'binary');
        return [];
      }
      if (!this.#isWanted(name)) return [];
      if (this.request.mode === 'content') return this.#linesIn(held, path, name, room);
      // The file is looked up only once its name matches, which saves a call for all the others.
      return this.#isFound(name) ? [this.#found(path, name, 'file', held.lstat(name))] : [];
    } catch (error) {
      this.report.issue(path, error);
      return [];
    }
  }

  #lookAtFolder(held: Pin, folder: Folder, path: string, name: string): Found[] {
    if (this.#isDependencies(name)) {
      this.report.skip('dependency');
      return [];
    }
    const info = held.lstat(name);
    const level = folder.level + 1;
    // With a `maxDepth` of 1 the entries of the searched folder are looked at, but its subfolders,
    // at level 2, aren't entered. They can still be results by name.
    if (level > this.request.maxDepth) this.report.skip('depth');
    else this.#wait({ path, level, info });
    // Patterns decide only whether the folder is a result. It already waits for its turn, so files
    // below it are found even if its own name fits no pattern.
    const isResult = this.request.mode === 'name' && this.#isWanted(name) && this.#isFound(name);
    return isResult ? [this.#found(path, name, 'directory', info)] : [];
  }

  #wait(folder: Folder): void {
    const units = this.#waitingUnits + folder.path.length;
    if (this.#waiting.length >= MAX_WAITING || units > MAX_WAITING_UNITS) {
      // A full stack ends the whole search, not just this branch, because `isOver` is true from
      // here on. The current batch is still confirmed and reported.
      this.report.truncate('scan');
      return;
    }
    this.#waiting.push(folder);
    this.#waitingUnits = units;
  }

  #linesIn(held: Pin, path: string, name: string, room: number): Found[] {
    const file = this.#texts.read(held, name);
    if (!file) return [];
    const lines = findLines(file.text, this.#find, room);
    // The line's own values are spread last, to replace the nulls that `#found` sets for line,
    // column and preview.
    return lines.map((line) => ({ ...this.#found(path, name, 'file', file.info), ...line }));
  }

  #found(path: string, name: string, kind: Found['kind'], info: BigIntStats): Found {
    return {
      path,
      parentPath: dirname(path),
      relativePath: relative(this.#root.path, path),
      name,
      kind,
      modifiedAt: Number(info.mtimeMs),
      line: null,
      column: null,
      preview: null,
    };
  }

  #isWanted(name: string): boolean {
    const comparable = this.#comparable(this.#shown(name));
    // Without any pattern no name is wanted, so an empty list gives no results.
    return this.#patterns.some((pattern) => matchesPattern(comparable, pattern));
  }

  #isFound(name: string): boolean {
    return this.#find(this.#shown(name), 0) >= 0;
  }

  /** The name as people read it. Names from older systems are stored in another encoding. */
  #shown(name: string): string {
    return shownName(name, this.request.language);
  }

  #isDependencies(name: string): boolean {
    return (IS_WINDOWS ? name.toLowerCase() : name) === DEPENDENCIES;
  }

  /**
   * Names and patterns both have to pass through here, or a pattern with capitals would miss its
   * files when case doesn't count.
   */
  #comparable(name: string): string {
    return this.request.caseSensitive ? name : name.toLowerCase();
  }
}

/** A link is refused: it would lead somewhere else tomorrow. */
function openRoot(requested: string): Folder {
  // The path is examined as requested, before it is resolved: the real path would already have
  // followed a link and hidden it.
  const info = lstatSync(systemPath(requested), { bigint: true });
  if (info.isSymbolicLink()) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
  if (!info.isDirectory()) throw new LocalError('LOCAL_FILE_NOT_DIRECTORY');
  const root = { path: realPathSync(requested), level: 1, info };
  // Resolving was a separate step, so the real path must be shown to lead to the folder examined
  // above.
  requireInPlace(root);
  return root;
}

function requireInPlace({ path, info }: Folder): void {
  // `bigint` keeps inode numbers beyond 2^53 exact; rounded ones could make two folders look the
  // same. Times aren't compared, so files may come and go in the folder meanwhile.
  const { dev, ino, mode } = lstatSync(systemPath(path), { bigint: true });
  const isSame = dev === info.dev && ino === info.ino && mode === info.mode;
  // The identity alone isn't enough. If `/a/b` is moved to `/x/b` and a link is left in its place,
  // `/a/b/c` still shows the same inode, but its real path is now `/x/b/c`.
  if (!isSame || realPathSync(path) !== path) throw new LocalError('LOCAL_FILE_CHANGED');
}

/** The mode is left out on Windows, which has none. */
function identityOf({ dev, ino, mode }: BigIntStats): NodeIdentity {
  const identity = { device: String(dev), inode: String(ino) };
  return IS_WINDOWS ? identity : { ...identity, mode: String(mode) };
}
