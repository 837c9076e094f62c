/*
 * Searches a file or a folder tree for a text, in names or in contents, and reports the matches
 * together with what was left out. Preparing a call only checks the request; each run makes its
 * own `FolderSearch`, which takes folders from a queue, looks at their entries, appends subfolders
 * and reads files line by line. These steps share the result lists, the counters and the
 * `truncated` flag, which stops the loops once a limit is reached. The answer is put together
 * after the search has ended, because it needs the finished lists of links and unsearched places.
 */
import { languageInForce } from '../../../../common/say';
import { hostPlatform, pathsOf } from '../../../../local/host';
import { LocalError } from '../../../../local/local_error';
import { localFileErrorCode } from '../../../../local/path';
import { shownName } from '../../../../rules/shown_name';
import type { LocalErrorCode } from '../../../../types/local_error_code';
import type {
  LocalDirectoryIdentity,
  LocalSearchDirectoryAccess,
  LocalSearchNodeInfo,
} from '../../../../types/local_pinned_directory';
import { isOwnPath, knowOwnFolders, ownFolders } from '../../policy/own_folders';
import { holdsOnlySecrets, isSensitiveNativeFilePath } from '../../policy/sensitive_paths';
import { headingOf, linesHolding, searchableText } from '../../resources/found_lines';
import {
  isPacked,
  likeliestFirst,
  MAX_SEARCHED_MIB,
  patternHint,
  tellNotSearched,
} from '../../resources/searched_files';
import type { BoundNode } from './bound_node';
import { inFolder, unlessGone } from './browsing';
import { nativeFileErrorCode } from './error_codes';
import type { FileTool } from './file_work';
import { placesBehind } from './linked_places';
import { readUnchanged } from './reading';
import { type SearchRequest, searchRequest } from './requests';
import { previewOf } from './shown_text';

/**
 * Counts entries across all folders of one search, not for each folder.
 */
const MAX_SCANNED = 10_000;
const MAX_FAILURES = 20;
const MAX_FILE_BYTES = MAX_SEARCHED_MIB * 1024 * 1024;
/**
 * The sum over one search. With 255 MiB counted, a file of 2 MiB is passed over, while a later one
 * of 1 MiB still fits this limit.
 */
const MAX_READ_BYTES = 256 * 1024 * 1024;
/** Folders with copies of what is found elsewhere, and with much that nobody here wrote. */
const SKIPPED_NAMES = ['.git', 'node_modules'];

interface Match {
  path: string;
  line: number | null;
  preview: string | null;
}

export const searchTool: FileTool = {
  ...searchRequest,
  takes: 'file or folder',
  async prepare({ node }, given) {
    const request = searchRequest.read(given);
    const { query, mode } = request;
    return {
      arguments: { ...request },
      async run({ signal }) {
        const search = new FolderSearch(request, signal, ({ path, info }, read) =>
          inFolder(path, info, signal, read),
        );
        // A single file has no entries to list, so it is looked up by name in the folder around
        // it.
        if (node.present.isFile()) await search.runOn(node);
        else await search.run(node.path, node.present);
        const { matches, scanned, skipped, truncated, failures, notSearched, links } = search;
        const { path, version } = node;
        const partial = failures.length > 0;
        const found = { path, version, mode, query, matches, scanned, skipped, truncated, partial, failures };
        const linked = await placesBehind(links, path, signal);
        const passedOver = tellNotSearched(likeliestFirst(notSearched, linked));
        const data = { ...found, ...passedOver, ...patternHint(query, matches.length > 0) };
        const [first] = failures;
        // One unreadable entry is enough for `ok: false`, but the matches found elsewhere are
        // still returned. The error code comes from the first failure; the others are only in
        // `failures`.
        return first
          ? { ok: false, data, error: nativeFileErrorCode(new LocalError(first.code)) }
          : { ok: true, data };
      },
    };
  },
};

interface Folder {
  path: string;
  info: LocalDirectoryIdentity;
  depth: number;
}

/** Holds a folder until it has been read. */
type HoldFolder = (
  folder: Folder,
  read: (access: LocalSearchDirectoryAccess) => Promise<void>,
) => Promise<void>;

/**
 * Holds the state of one search, so an instance serves for one run: nothing resets the lists and
 * counters. How a folder is opened is left to `hold`, which keeps the walk independent of it.
 */
export class FolderSearch {
  readonly matches: Match[] = [];
  readonly failures: { path: string; code: LocalErrorCode }[] = [];
  /**
   * Folders that lie too deep, files that are too long, packed files, and folders that the search didn't get
   * to.
   */
  readonly notSearched: string[] = [];
  /** Links aren't followed, because the person's yes is to a path. */
  readonly links: string[] = [];
  scanned = 0;
  /** Number of entries that were passed over: links, secrets and files that aren't text. */
  skipped = 0;
  /** True once a limit has ended the search. */
  truncated = false;
  private readonly folders: Folder[] = [];
  private bytesRead = 0;
  /** This program's own folders, which no search looks into. */
  private readonly own = ownFolders();
  private readonly isOwnFolder = knowOwnFolders();

  constructor(
    private readonly request: SearchRequest,
    private readonly signal: AbortSignal,
    private readonly hold: HoldFolder,
    /** When false, a folder that can't be searched is listed in `failures` and the search goes on. */
    private readonly endsWithFailure = false,
  ) {}

  async run(path: string, info: LocalDirectoryIdentity): Promise<void> {
    this.folders.push({ path, info, depth: 0 });
    // Folders near the top come first, since what people have made themselves lies there.
    for (let next = this.folders.shift(); next && !this.truncated; next = this.folders.shift()) {
      const folder = next;
      await this.unlessFailed(folder.path, () =>
        this.hold(folder, (access) => this.searchFolder(access, folder)),
      );
    }
  }

  /**
   * Holds the parent folder but passes the file's own path, so a match or failure names the file.
   * `scanned` stays 0, as no listing is read.
   */
  async runOn({ path, parentPath, parent, name }: BoundNode): Promise<void> {
    const folder = { path: parentPath, info: parent, depth: 0 };
    await this.unlessFailed(path, () =>
      this.hold(folder, (access) => this.searchEntry(access, { ...folder, path }, name)),
    );
  }

  private async searchFolder(access: LocalSearchDirectoryAccess, folder: Folder): Promise<void> {
    const names = await access.opendir();
    for (let entry = await names.read(); entry && !this.truncated; entry = await names.read()) {
      const { name } = entry;
      // Checked before counting, so exactly 10,000 entries pass and only one more ends the search.
      // The current folder is listed too, since it was read only in part.
      if (this.scanned === MAX_SCANNED) {
        this.truncated = true;
        this.notSearched.push(folder.path, ...this.folders.map(({ path }) => path));
        break;
      }
      this.scanned++;
      const path = pathsOf(hostPlatform()).join(folder.path, name);
      await this.unlessFailed(path, () => this.searchEntry(access, { ...folder, path }, name));
    }
    await names.close();
  }

  /** `path` is that of the entry, `depth` that of the folder around it. */
  private async searchEntry(
    access: LocalSearchDirectoryAccess,
    { path, depth }: Folder,
    name: string,
  ): Promise<void> {
    // An entry may vanish between the listing and this look. It is then left out without counting
    // as a failure.
    const info = await unlessGone(access.lstat(name));
    if (!info) return;
    const isOwn = isOwnPath(path, this.own) || this.isOwnFolder(info);
    const isSecret = isSensitiveNativeFilePath(path, process.platform);
    // A folder is closed only when it holds nothing but secrets. One whose path is merely
    // sensitive is still entered, but its own name isn't reported as a match below.
    const isClosed = info.isDirectory() ? holdsOnlySecrets(path) : isSecret;
    if (isOwn || isClosed || SKIPPED_NAMES.includes(name)) {
      this.skipped++;
      return;
    }
    const { mode, query, maxDepth } = this.request;
    // Names are compared as people read them: those from older systems are stored in another encoding.
    const isNamedSo = mode === 'name' && shownName(name, languageInForce()).includes(query);
    // Comes before the kinds are told apart, so links and folders can match by name, even a folder
    // too deep to be entered.
    if (isNamedSo && !isSecret) this.add({ path, line: null, preview: null });
    if (info.isSymbolicLink()) {
      this.skipped++;
      this.links.push(path);
    } else if (info.isDirectory()) {
      // The starting folder has depth 0. With `maxDepth` 1, 0 + 1 < 1 is false and no subfolder is
      // entered; with 8, folders down to depth 7 are read.
      if (depth + 1 < maxDepth) this.folders.push({ path, info, depth: depth + 1 });
      else this.notSearched.push(path);
    } else if (mode === 'content') await this.searchFile(access, path, name, info);
  }

  private async searchFile(
    access: LocalSearchDirectoryAccess,
    path: string,
    name: string,
    info: LocalSearchNodeInfo,
  ): Promise<void> {
    const size = Number(info.size);
    if (!info.isFile()) {
      this.skipped++;
      return;
    }
    if (size > MAX_FILE_BYTES || this.bytesRead + size > MAX_READ_BYTES || isPacked(name)) {
      this.notSearched.push(path);
      return;
    }
    // Added before reading, so a file whose reading fails uses up the allowance as well.
    this.bytesRead += size;
    // Only the bytes present at the first look are read. A log that grows meanwhile is accepted; a
    // file changed in another way throws and ends up in `failures`.
    const bytes = await readUnchanged(access, name, info, { offset: 0, length: size, mayGrow: true });
    const text = searchableText(name, bytes);
    if (!text) {
      this.skipped++;
      return;
    }
    const { query } = this.request;
    const heading = headingOf(text);
    for await (const { line, content, found } of linesHolding(query, text, this.signal)) {
      const preview = previewOf(content, query, { found, heading });
      if (preview !== undefined) this.add({ path, line, preview });
      // Leaves the file as soon as the limit is reached, or a file with many hits would add
      // matches beyond it.
      if (this.truncated) return;
    }
  }

  private add(match: Match): void {
    this.matches.push(match);
    // The match that reaches the limit already sets the flag: with a limit of 100, a search with
    // exactly 100 matches counts as truncated.
    this.truncated = this.matches.length === this.request.limit;
  }

  /**
   * Wraps both folders and single entries, so a bad entry costs only itself and the rest of its
   * folder is still searched. Cancellation passes through both layers and ends the run. The 21st
   * failure isn't listed but ends the search.
   */
  private async unlessFailed(path: string, work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      if (this.signal.aborted || this.endsWithFailure) throw error;
      if (this.failures.length < MAX_FAILURES) this.failures.push({ path, code: localFileErrorCode(error) });
      else this.truncated = true;
    }
  }
}
