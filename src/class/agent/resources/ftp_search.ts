/** FTP has no search, so that the texts of a site are fetched one by one, and looked through here. */

import { posix } from 'node:path';
import { type FileInfo, FTPError } from 'basic-ftp';
import { Refusal } from '../../../common/errors';
import { olderForms, textToSearch } from '../../../common/older_text';
import { languageInForce, say } from '../../../common/say';
import { inspectLocalPreviewFormat } from '../../../local/preview_format';
import type { FtpCommands } from '../../ftp/commands';
import { isOwnPath } from '../policy/own_folders';
import { isSensitiveFilePath } from '../policy/sensitive_paths';
import { readFromSite } from './file_content';

/** Larger files are hardly pages or programs. */
const MAX_FILE_BYTES = 2 * 1024 * 1024;
const MAX_TOTAL_BYTES = 64 * 1024 * 1024;
/** Of that, there is some left to answer in. */
export const SEARCH_TIMEOUT_MS = 120_000;
const MAX_SEARCH_MS = SEARCH_TIMEOUT_MS - 20_000;
/** They hold copies of what is found elsewhere, and much that nobody wrote here. */
const SKIPPED_NAMES = ['.git', 'node_modules'];
/** Programs for browsers often stand in one line. */
const SHOWN = { before: 100, after: 400 };

export interface SiteMatches {
  /** As `grep -n` has them. */
  content: string;
  searchedFiles: number;
  truncated: boolean;
  /** Where it hasn't come to, when its time was up. */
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
  else search.lookInto(path, await readFromSite(commands, path));
  return search.result;
}

const MAX_TOLD_FOLDERS = 20;

class SiteSearch {
  private readonly lines: string[] = [];
  private readonly forms: Buffer[];
  private readonly end = performance.now() + MAX_SEARCH_MS;
  private readonly folders: string[] = [];
  private searchedFiles = 0;
  private bytes = 0;

  constructor(
    private readonly commands: FtpCommands,
    private readonly query: string,
    private readonly maxMatches: number,
  ) {
    this.forms = [Buffer.from(query), ...olderForms(query).map(({ bytes }) => bytes)];
  }

  get result(): SiteMatches {
    const { lines, searchedFiles, folders, isFull } = this;
    const content = lines.map((line) => `${line}\n`).join('');
    const notSearched = folders.slice(0, MAX_TOLD_FOLDERS);
    const truncated = isFull || folders.length > 0;
    return { content, searchedFiles, truncated, ...(notSearched.length > 0 && { notSearched }) };
  }

  private get isFull(): boolean {
    return this.lines.length >= this.maxMatches;
  }

  private get isOver(): boolean {
    return this.isFull || performance.now() > this.end || this.bytes > MAX_TOTAL_BYTES;
  }

  async lookBelow(root: string): Promise<void> {
    this.folders.push(root);
    for (let folder = this.folders[0]; folder !== undefined; folder = this.folders[0]) {
      const entries = await unlessRefused(this.commands.list(folder));
      if (!entries && folder === root) throw new Refusal(say('AGENT_FTP_NO_LISTING', { folder: root }));
      for (const entry of entries ?? []) {
        if (this.isOver) return;
        const path = posix.join(folder, entry.name);
        if (entry.isDirectory && !SKIPPED_NAMES.includes(entry.name)) this.folders.push(path);
        else if (mayHoldText(path, entry)) {
          const bytes = await unlessRefused(this.commands.read(path, MAX_FILE_BYTES, ''));
          if (bytes) this.lookInto(path, bytes);
        }
      }
      this.folders.shift();
    }
  }

  lookInto(path: string, bytes: Buffer): void {
    this.searchedFiles += 1;
    this.bytes += bytes.length;
    if (!bytes.includes(0)) this.findLines(path, bytes);
  }

  /** Only lines that may hold it are read as text. */
  private findLines(path: string, bytes: Buffer): void {
    const next = (from: number) => {
      const places = this.forms.map((form) => bytes.indexOf(form, from)).filter((place) => place >= 0);
      return places.length > 0 ? Math.min(...places) : -1;
    };
    let line = 1;
    let start = 0;
    for (let place = next(0); place >= 0 && !this.isFull; place = next(start)) {
      for (let end = bytes.indexOf(10, start); end >= 0 && end < place; end = bytes.indexOf(10, start)) {
        line += 1;
        start = end + 1;
      }
      const end = bytes.indexOf(10, place);
      const text = this.read(bytes.subarray(start, end < 0 ? bytes.length : end));
      const found = text.indexOf(this.query);
      const from = Math.max(0, found - SHOWN.before);
      if (found >= 0) this.lines.push(`${path}:${line}:${text.slice(from, found + SHOWN.after).trimEnd()}`);
      if (end < 0) return;
      line += 1;
      start = end + 1;
    }
  }

  private read(line: Buffer): string {
    return textToSearch(line, languageInForce(), (text) => text.includes(this.query));
  }
}

/** Of files that hold secrets, or are this program's own, each is asked about by its own path. */
function mayHoldText(path: string, { name, size, isFile }: FileInfo): boolean {
  const isOpen = !isSensitiveFilePath(path) && !isOwnPath(path);
  const isText = inspectLocalPreviewFormat(Buffer.alloc(0), name).kind === 'text';
  return isFile && size <= MAX_FILE_BYTES && isText && isOpen;
}

/** What this login may not see is passed over, as in every search. */
async function unlessRefused<T>(answer: Promise<T>): Promise<T | undefined> {
  try {
    return await answer;
  } catch (error) {
    if (error instanceof FTPError || error instanceof Refusal) return undefined;
    throw error;
  }
}
