import type { BigIntStats } from 'node:fs';
import { basename, dirname } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { sha256 } from '../../../../common/digest';
import { LocalError } from '../../../../local/local_error';
import type { AgentCapability } from '../../../../rules/agent_capabilities';
import type {
  LocalSearchDirectoryAccess,
  LocalSearchNodeInfo,
} from '../../../../types/local_pinned_directory';
import { withLocalSearchDirectory } from '../../../local_file/pinned_directory';
import { redactAgentText } from '../../policy/redaction';
import { isSensitiveNativeFilePath } from '../../policy/sensitive_paths';
import { requireInteger } from '../calls/request';
import { BoundNode } from '../files/bound_node';
import { readEntries } from '../files/browsing';
import { readUnchanged, readWhole, type WholeFile } from '../files/reading';
import { searchRequest } from '../files/requests';
import { FolderSearch } from '../files/search';
import { decodeText, pageOf } from '../files/shown_text';
import { CallPlaces } from './calls';
import { LocalAgentError, orRefuse } from './errors';
import type { LocalAgentWorkspaceRoot, LocalAgentWorkspaces } from './workspaces';

const LIMIT_MS = 20_000;
const MAX_ACTIVE = 4;
/** One more than a listing shows, so that its reader sees that there are more. */
const MAX_ENTRIES = 501;
const MAX_FILE_BYTES = 2 ** 40;
/** Longer files can't be changed here. */
export const MAX_WHOLE_BYTES = 64 * 1024;
const MAX_PAGE_BYTES = 16_000;
const SEARCHED = { queryChars: 512, bytes: 2 * 1024 * 1024, lineChars: 1000, outputChars: 16_000 };

const FILE_CAPABILITIES: readonly AgentCapability[] = [
  'resource.context',
  'file.list',
  'file.stat',
  'file.read',
  'file.search',
  'file.write.atomic',
  'file.delete',
];
export const WORKSPACE_CAPABILITIES: readonly AgentCapability[] = [...FILE_CAPABILITIES, 'command.exec'];

export interface WorkspaceSearch {
  query: string;
  mode: 'name' | 'content';
  maxDepth?: number;
  limit?: number;
}

interface Scope {
  root: LocalAgentWorkspaceRoot;
  /** The root's file information when the call began. */
  info: BigIntStats;
  signal: AbortSignal;
}

/** Reads in the authorised folder, and changes nothing. */
export class LocalAgentFiles {
  private readonly places = new CallPlaces(MAX_ACTIVE);

  constructor(private readonly workspaces: LocalAgentWorkspaces) {}

  context(id: string, signal: AbortSignal) {
    const isMac = this.workspaces.platform === 'darwin';
    const capabilities = isMac ? FILE_CAPABILITIES : WORKSPACE_CAPABILITIES;
    return this.run(id, signal, async ({ root }) => ({
      ...{ id, location: 'local', workspace: root.path },
      ...{ readOnly: false, requiresApprovalForMutations: true, capabilities: [...capabilities] },
    }));
  }

  stat(id: string, path: string, signal: AbortSignal) {
    return this.run(id, signal, async (scope) => {
      await this.resolve(scope, path);
      if (path === scope.root.path) return describe(path, scope.info);
      return this.inFolder(scope, dirname(path), async (folder) => {
        const info = await folder.lstat(basename(path));
        if (info.isSymbolicLink()) throw unsupported();
        const found = describe(path, info);
        const { isRegularFile, sizeBytes: length } = found;
        if (!isRegularFile || length > MAX_WHOLE_BYTES || isSensitive(path)) return found;
        const bytes = await readUnchanged(folder, basename(path), info, { offset: 0, length });
        return { ...found, sha256: sha256(bytes) };
      });
    });
  }

  list(id: string, path: string, signal: AbortSignal) {
    return this.run(id, signal, async (scope) => {
      await this.resolve(scope, path);
      const read = (folder: LocalSearchDirectoryAccess) => readEntries(folder, path, 0, MAX_ENTRIES);
      return (await this.inFolder(scope, path, read)).entries;
    });
  }

  async read(
    id: string,
    path: string,
    offset: number | undefined,
    limit: number | undefined,
    signal: AbortSignal,
  ) {
    const part = orRefuse('LOCAL_REQUEST_INVALID', () => ({
      offset: requireInteger(offset ?? 0, 0, MAX_FILE_BYTES),
      limit: requireInteger(limit ?? MAX_PAGE_BYTES, 1, MAX_PAGE_BYTES),
    }));
    return this.run(id, signal, async (scope) => {
      const found = await this.readPart(scope, path, part);
      return { path, ...orRefuse('LOCAL_FILE_UNSUPPORTED', () => pageOf({ ...part, ...found })) };
    });
  }

  searchFile(id: string, path: string, query: string, maxMatches: number | undefined, signal: AbortSignal) {
    return this.run(id, signal, async (scope) => {
      const most = orRefuse('LOCAL_REQUEST_INVALID', () => requireInteger(maxMatches ?? 50, 1, 200));
      if (typeof query !== 'string' || !/^[^\0\r\n]+$/.test(query) || query.length > SEARCHED.queryChars)
        throw new LocalAgentError('LOCAL_REQUEST_INVALID');
      const { bytes, sizeBytes } = await this.readPart(scope, path, { offset: 0, limit: SEARCHED.bytes });
      const text = orRefuse('LOCAL_FILE_UNSUPPORTED', () => decodeText(bytes).content);
      const matches: string[] = [];
      let room = SEARCHED.outputChars;
      for await (const { line, content } of linesWith(query, text, scope.signal)) {
        const match = `${line}:${redactAgentText(content).slice(0, SEARCHED.lineChars)}`;
        room -= match.length;
        if (room < 0) break;
        matches.push(match);
        if (matches.length === most) break;
      }
      const truncated = sizeBytes > bytes.length || matches.length === most || room < 0;
      return { path, query, maxMatches: most, content: matches.join('\n'), truncated };
    });
  }

  async search(id: string, input: WorkspaceSearch, signal: AbortSignal) {
    const request = orRefuse('LOCAL_REQUEST_INVALID', () => searchRequest.read({ ...input }));
    return this.run(id, signal, async (scope) => {
      const search = new FolderSearch(
        request,
        scope.signal,
        ({ path }, read) => this.inFolder(scope, path, read),
        true,
      );
      await search.run(scope.root.path, scope.info);
      const { mode, query } = request;
      const { matches, scanned, skipped, truncated } = search;
      return { path: scope.root.path, mode, query, matches, scanned, skipped, truncated };
    });
  }

  /**
   * Reads the whole of a file that is to be changed, so that the file can be recognised later. The content
   * never reaches a model.
   */
  snapshot(id: string, path: string, signal: AbortSignal): Promise<WholeFile & { node: BoundNode }> {
    return this.run(id, signal, async (scope) => {
      await this.resolve(scope, path);
      if (path === scope.root.path || isSensitive(path))
        throw new LocalAgentError('LOCAL_PATH_OUTSIDE_SCOPE');
      const node = await BoundNode.look(path, scope.signal);
      if (!node.present.isFile()) throw unsupported();
      if (node.present.size > MAX_WHOLE_BYTES) throw new LocalAgentError('LOCAL_TEXT_TOO_LARGE');
      return { node, ...(await readWhole(node, scope.signal)) };
    });
  }

  /**
   * Looks at the root before and after the work. When another folder has taken its place, no result is given.
   */
  private async run<T>(id: string, caller: AbortSignal, work: (scope: Scope) => Promise<T>): Promise<T> {
    const { workspaces } = this;
    const root = workspaces.requireRoot(id);
    const carryOut = async (signal: AbortSignal) => {
      try {
        const result = await work({ root, info: await workspaces.lookAtRoot(root, signal), signal });
        await workspaces.lookAtRoot(root, signal);
        return result;
      } catch (error) {
        if (!signal.aborted) throw error;
        throw signal.reason instanceof LocalAgentError
          ? signal.reason
          : new LocalAgentError('LOCAL_OPERATION_CANCELED');
      }
    };
    return this.places.hold(() => workspaces.whileAuthorized(id, caller, LIMIT_MS, carryOut));
  }

  private resolve({ root, signal }: Scope, path: string): Promise<void> {
    return this.workspaces.requireWithin(root, path, signal);
  }

  private inFolder<T>(
    { root, info, signal }: Scope,
    path: string,
    work: (folder: LocalSearchDirectoryAccess) => Promise<T>,
  ): Promise<T> {
    return withLocalSearchDirectory(this.workspaces.platform, root.path, info, path, signal, work);
  }

  private async readPart(scope: Scope, path: string, { offset, limit }: { offset: number; limit: number }) {
    await this.resolve(scope, path);
    if (path === scope.root.path) throw unsupported();
    return this.inFolder(scope, dirname(path), async (folder) => {
      const info = await folder.lstat(basename(path));
      if (!info.isFile() || info.size > MAX_FILE_BYTES) throw unsupported();
      const sizeBytes = Number(info.size);
      const length = Math.max(0, Math.min(limit, sizeBytes - offset));
      return { bytes: await readUnchanged(folder, basename(path), info, { offset, length }), sizeBytes };
    });
  }
}

function describe(path: string, info: LocalSearchNodeInfo) {
  const isRegularFile = info.isFile();
  const kind = isRegularFile ? 'regular file' : 'other';
  return {
    path,
    type: info.isDirectory() ? 'directory' : kind,
    sizeBytes: Number(info.size),
    modifiedAt: Number(info.mtimeMs),
    isRegularFile,
    isSymbolicLink: info.isSymbolicLink(),
  };
}

const isSensitive = (path: string) => isSensitiveNativeFilePath(path, process.platform);
const unsupported = () => new LocalAgentError('LOCAL_FILE_UNSUPPORTED');

/** After this many lines, other work of the program gets its turn. */
const LINES_AT_ONCE = 256;

/** Lines count from 1. */
async function* linesWith(query: string, text: string, signal: AbortSignal) {
  const lineEnd = /\r\n|\r|\n/g;
  let start = 0;
  for (let line = 1; start <= text.length; line++) {
    const end = lineEnd.exec(text);
    const content = text.slice(start, end?.index);
    if (content.includes(query)) yield { line, content };
    start = end ? lineEnd.lastIndex : text.length + 1;
    if (line % LINES_AT_ONCE === 0) {
      await setImmediate();
      if (signal.aborted) throw new LocalError('LOCAL_OPERATION_CANCELED');
    }
  }
}
