/** FTP has no search, so the text files of a site are fetched one by one and searched here. */

import { posix } from 'node:path';
import { type FileInfo, FTPError } from 'basic-ftp';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { inspectLocalPreviewFormat } from '../../../local/preview_format';
import type { FtpCommands } from '../../ftp/commands';
import { isOwnPath, isWithin } from '../policy/own_folders';
import { redactFoundLine } from '../policy/redaction';
import { isSensitiveFilePath } from '../policy/sensitive_paths';
import { MAX_FETCHED_BYTES, readFromSite } from './file_content';
import { headingOf, linesHolding, searchableText } from './found_lines';
import { isPacked, likeliestFirst, tellNotSearched } from './searched_files';

const MAX_TOTAL_BYTES = 64 * 1024 * 1024;
/** The time limit of the whole call. The search itself ends earlier, which leaves time to answer. */
export const SEARCH_TIMEOUT_MS = 120_000;
const MAX_SEARCH_MS = SEARCH_TIMEOUT_MS - 20_000;
/** These folders hold copies of what is found elsewhere, and much that nobody wrote here. */
const SKIPPED_NAMES = ['.git', 'node_modules'];
/**
 * So many characters before and after a match are shown. Scripts for browsers often stand in one long line.
 */
const SHOWN = { before: 100, after: 400 };

export interface SiteMatches {
  /** The found lines, written as `grep -n` does. */
  content: string;
  searchedFiles: number;
  truncated: boolean;
  /** Whether more lines hold the words. */
  hasMore: boolean;
  /** Folders that the search hadn't reached when its time was up, and whatever else was passed over. */
  notSearched?: string[];
}

export async function searchSite(
  commands: FtpCommands,
  path: string,
  query: string,
  maxMatches: number,
): Promise<SiteMatches> {
  const search = new SiteSearch(commands, query, maxMatches);
  if (await commands.isDirectory(path)) await search.lookBelow(path);
  else await search.lookOnlyInto(path);
  return search.result;
}

class SiteSearch {
  private readonly lines: string[] = [];
  private readonly end = performance.now() + MAX_SEARCH_MS;
  private readonly folders: string[] = [];
  /** The paths of long and packed files, and of whatever this login may not see. */
  private readonly passedOver: string[] = [];
  /** The places outside the searched folder that links lead to. */
  private readonly linked: string[] = [];
  private searchedFiles = 0;
  private bytes = 0;

  constructor(
    private readonly commands: FtpCommands,
    private readonly query: string,
    private readonly maxMatches: number,
  ) {}

  get result(): SiteMatches {
    const { lines, searchedFiles, folders, passedOver, linked, maxMatches } = this;
    const told = lines.slice(0, maxMatches);
    const hasMore = lines.length > told.length;
    const content = told.map((line) => `${line}\n`).join('');
    const truncated = hasMore || folders.length > 0;
    const notSearched = tellNotSearched(likeliestFirst([...folders, ...passedOver], linked));
    return { content, searchedFiles, truncated, hasMore, ...notSearched };
  }

  /** One line more than allowed is collected, which tells that there are more. */
  private get isFull(): boolean {
    return this.lines.length > this.maxMatches;
  }

  private get isOver(): boolean {
    return this.isFull || performance.now() > this.end || this.bytes > MAX_TOTAL_BYTES;
  }

  async lookBelow(root: string): Promise<void> {
    this.folders.push(root);
    for (let folder = this.folders[0]; folder !== undefined; folder = this.folders[0]) {
      const entries = await unlessRefused(this.commands.list(folder));
      if (!entries && folder === root) throw new Refusal(say('AGENT_FTP_NO_LISTING', { folder: root }));
      if (!entries) this.passedOver.push(folder);
      for (const entry of entries ?? []) {
        if (this.isOver) return;
        const path = posix.join(folder, entry.name);
        if (entry.isSymbolicLink) this.noteLink(root, path, entry);
        else if (entry.isDirectory && !SKIPPED_NAMES.includes(entry.name)) this.folders.push(path);
        else if (entry.isFile && isOpenText(path)) await this.fetch(path, entry);
      }
      this.folders.shift();
    }
  }

  /** Links aren't followed, because the person's yes is to a path. */
  private noteLink(root: string, path: string, { link }: FileInfo): void {
    const place = link ? posix.resolve(posix.dirname(path), link) : path;
    const isOutside = !link || !isWithin(place, root);
    if (isOutside && [path, place].every(isOpenText)) this.linked.push(place);
  }

  /** Searches a single file, for which somebody has asked by its path. */
  async lookOnlyInto(path: string): Promise<void> {
    await this.lookInto(path, await readFromSite(this.commands, path));
    if (this.lines.length === 0 && isPacked(posix.basename(path))) this.passedOver.push(path);
  }

  private async fetch(path: string, { name, size }: FileInfo): Promise<void> {
    const isWanted = size <= MAX_FETCHED_BYTES && !isPacked(name);
    const bytes = isWanted && (await unlessRefused(readFromSite(this.commands, path)));
    if (bytes) await this.lookInto(path, bytes);
    else this.passedOver.push(path);
  }

  private async lookInto(path: string, bytes: Buffer): Promise<void> {
    this.searchedFiles += 1;
    this.bytes += bytes.length;
    const text = searchableText(posix.basename(path), bytes);
    if (!text) return;
    const heading = headingOf(text);
    for await (const { line, content, found } of linesHolding(this.query, text)) {
      const shown = redactFoundLine(content, this.query, { found, heading });
      if (!shown) continue;
      const from = Math.max(0, shown.found - SHOWN.before);
      this.lines.push(`${path}:${line}:${shown.text.slice(from, shown.found + SHOWN.after).trimEnd()}`);
      if (this.isFull) return;
    }
  }
}

/**
 * Whether a search looks into a file, or at least names it. Files that may hold secrets or belong to this
 * program are left out: the model must ask for each of them by its path.
 */
function isOpenText(path: string): boolean {
  const name = posix.basename(path);
  const isText = inspectLocalPreviewFormat(Buffer.alloc(0), name).kind === 'text';
  return (isText || isPacked(name)) && !isSensitiveFilePath(path) && !isOwnPath(path);
}

/** Undefined if this login may not see something, so that the search goes on with the rest. */
async function unlessRefused<T>(answer: Promise<T>): Promise<T | undefined> {
  try {
    return await answer;
  } catch (error) {
    if (error instanceof FTPError || error instanceof Refusal) return undefined;
    throw error;
  }
}
