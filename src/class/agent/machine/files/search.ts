import { setImmediate } from 'node:timers/promises';
import { hostPlatform, pathsOf } from '../../../../local/host';
import { LocalError } from '../../../../local/local_error';
import { localFileErrorCode } from '../../../../local/path';
import type { LocalErrorCode } from '../../../../types/local_error_code';
import type {
  LocalDirectoryIdentity,
  LocalSearchDirectoryAccess,
  LocalSearchNodeInfo,
} from '../../../../types/local_pinned_directory';
import { isOwnPath, knowOwnFolders, ownFolders } from '../../policy/own_folders';
import { holdsOnlySecrets, isSensitiveNativeFilePath } from '../../policy/sensitive_paths';
import { decodeWith } from '../../resources/file_text';
import { inFolder, unlessGone } from './browsing';
import { nativeFileErrorCode } from './error_codes';
import type { FileTool } from './file_work';
import { readUnchanged } from './reading';
import { type SearchRequest, searchRequest } from './requests';
import { previewOf } from './shown_text';

const MAX_SCANNED = 10_000;
const MAX_FAILURES = 20;
const MAX_FILE_BYTES = 2 * 1024 * 1024;
const MAX_READ_BYTES = 32 * 1024 * 1024;
/** They hold copies of everything that is found elsewhere, and much that nobody wrote here. */
const SKIPPED_NAMES = ['.git', 'node_modules'];
/** Others get their turn after so many. */
const LINES_AT_ONCE = 256;

interface Match {
  path: string;
  line: number | null;
  preview: string | null;
}

export const searchTool: FileTool = {
  ...searchRequest,
  takes: 'folder',
  async prepare({ node }, given) {
    const request = searchRequest.read(given);
    const { query, mode } = request;
    return {
      arguments: { ...request },
      async run({ signal }) {
        const search = new FolderSearch(request, signal, ({ path, info }, read) =>
          inFolder(path, info, signal, read),
        );
        await search.run(node.path, node.present);
        const { matches, scanned, skipped, truncated, failures } = search;
        const { path, version } = node;
        const partial = failures.length > 0;
        const data = { path, version, mode, query, matches, scanned, skipped, truncated, partial, failures };
        const [first] = failures;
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

export class FolderSearch {
  readonly matches: Match[] = [];
  readonly failures: { path: string; code: LocalErrorCode }[] = [];
  scanned = 0;
  skipped = 0;
  /** Once it is, nothing more is looked for. */
  truncated = false;
  private readonly folders: Folder[] = [];
  private bytesRead = 0;
  /** This program's, which no search looks into. */
  private readonly own = ownFolders();
  private readonly isOwnFolder = knowOwnFolders();

  constructor(
    private readonly request: SearchRequest,
    private readonly signal: AbortSignal,
    private readonly hold: HoldFolder,
    /** Else what can't be searched is told of, and keeps nothing else from being found. */
    private readonly endsWithFailure = false,
  ) {}

  async run(path: string, info: LocalDirectoryIdentity): Promise<void> {
    this.folders.push({ path, info, depth: 0 });
    for (let next = this.folders.pop(); next && !this.truncated; next = this.folders.pop()) {
      const folder = next;
      await this.unlessFailed(folder.path, () =>
        this.hold(folder, (access) => this.searchFolder(access, folder)),
      );
    }
  }

  private async searchFolder(access: LocalSearchDirectoryAccess, folder: Folder): Promise<void> {
    const names = await access.opendir();
    for (let entry = await names.read(); entry && !this.truncated; entry = await names.read()) {
      const { name } = entry;
      if (this.scanned === MAX_SCANNED) {
        this.truncated = true;
        break;
      }
      this.scanned++;
      const path = pathsOf(hostPlatform()).join(folder.path, name);
      await this.unlessFailed(path, () => this.searchEntry(access, { ...folder, path }, name));
    }
    await names.close();
  }

  /** `folder` names the entry, and how deep the folder around it lies. */
  private async searchEntry(
    access: LocalSearchDirectoryAccess,
    { path, depth }: Folder,
    name: string,
  ): Promise<void> {
    const info = await unlessGone(access.lstat(name));
    if (!info) return;
    const isOwn = isOwnPath(path, this.own) || this.isOwnFolder(info);
    const isSecret = isSensitiveNativeFilePath(path, process.platform);
    const isClosed = info.isDirectory() ? holdsOnlySecrets(path) : isSecret;
    if (info.isSymbolicLink() || isOwn || isClosed || SKIPPED_NAMES.includes(name)) {
      this.skipped++;
      return;
    }
    const { mode, query, maxDepth } = this.request;
    if (mode === 'name' && !isSecret && name.includes(query)) this.add({ path, line: null, preview: null });
    if (info.isDirectory()) {
      if (depth + 1 < maxDepth) this.folders.push({ path, info, depth: depth + 1 });
      else this.skipped++;
    } else if (mode === 'content') await this.searchFile(access, path, name, info);
  }

  private async searchFile(
    access: LocalSearchDirectoryAccess,
    path: string,
    name: string,
    info: LocalSearchNodeInfo,
  ): Promise<void> {
    const size = Number(info.size);
    if (!info.isFile() || size > MAX_FILE_BYTES) {
      this.skipped++;
      return;
    }
    if (this.bytesRead + size > MAX_READ_BYTES) {
      this.truncated = true;
      return;
    }
    this.bytesRead += size;
    const bytes = await readUnchanged(access, name, info, { offset: 0, length: size });
    const read = await decodeWith(bytes, [this.request.query]);
    if (!read) this.skipped++;
    else if (read.text.includes(this.request.query)) await this.searchLines(path, read.text);
  }

  private async searchLines(path: string, text: string): Promise<void> {
    const { query } = this.request;
    for await (const { line, content, found } of linesWith(query, text, this.signal)) {
      this.add({ path, line, preview: previewOf(content, found, query) });
      if (this.truncated) return;
    }
  }

  private add(match: Match): void {
    this.matches.push(match);
    this.truncated = this.matches.length === this.request.limit;
  }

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

/** `found` is where the line holds the query first. Lines count from 1. */
export async function* linesWith(query: string, text: string, signal: AbortSignal) {
  const lineEnd = /\r\n|\r|\n/g;
  let start = 0;
  for (let line = 1; start <= text.length; line++) {
    const end = lineEnd.exec(text);
    const content = text.slice(start, end?.index);
    const found = content.indexOf(query);
    if (found >= 0) yield { line, content, found };
    start = end ? lineEnd.lastIndex : text.length + 1;
    if (line % LINES_AT_ONCE === 0) {
      await setImmediate();
      if (signal.aborted) throw new LocalError('LOCAL_OPERATION_CANCELED');
    }
  }
}
