import { constants } from 'node:fs';
import { chmod, lstat, mkdir, open } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { ORDINARY_RIGHTS } from '../../../common/file_rights';
import { lazy } from '../../../common/lazy';
import type { LocalFileMutationContext } from '../../../types/local_file_editing';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import type { LocalPlatform } from '../../../types/local_profile';
import { requireLocalPlatform, requireLocalProfileId, requireLocalRecord } from '../../local/checks';
import {
  LocalFileError,
  localFilePathKey,
  normalizeLocalFilePath,
  requireLocalFileName,
} from '../../local/path';
import type { FileTask } from '../file_work';
import {
  renameLocalFileNoReplace,
  supportsLocalFileRename,
  writeLocalFileMode,
  writeLocalFileWindowsAttributes,
} from '../native_changes';
import { invalidRequest, requireBoolean, requireOneOf, requireWholeNumber } from '../requests';
import { descriptorPath, isSameNode, PATH_ONLY, TargetFolder } from '../target_folder';
import {
  type FileWrites,
  localFileWrites,
  requireChangeable,
  requireMovable,
  requireUnchanged,
  requireVersion,
  requireWritable,
} from './file_writes';
import {
  isChangeable,
  kindOf,
  type NodeVersion,
  nativeIdentity,
  readNode,
  readParent,
  versionOf,
} from './node_version';

const SPECIAL_RIGHTS = 0o7000n;

/** New files and folders, new names, and attributes. Nothing is ever replaced. */
export class LocalFileMutations {
  readonly #platform: LocalPlatform = requireLocalPlatform(process.platform);

  constructor(private readonly writes: FileWrites) {}

  /** What can be done to it, and the version that each change has to name. */
  getMutationContext(owner: LocalIpcContext, value: unknown): Promise<LocalFileMutationContext> {
    const path = normalizeLocalFilePath(value, this.#platform);
    return this.writes.read(owner, async ({ signal }) => {
      const node = await readNode(path, signal);
      const { info, name, id: version } = node;
      const { readOnly = null, hidden = null } = node.flags ?? {};
      const isWindows = this.#platform === 'win32';
      const canChange = isChangeable(node);
      const hasAttributes = canChange && !info.isSymbolicLink();
      return {
        path,
        kind: kindOf(info),
        version,
        mode: isWindows ? null : Number(info.mode) & ORDINARY_RIGHTS,
        readOnly,
        hidden: isWindows ? hidden : name.startsWith('.'),
        capabilities: {
          rename: canChange && (await supportsLocalFileRename(this.#platform)),
          delete: canChange,
          posixMode: hasAttributes && !isWindows,
          windowsAttributes: hasAttributes && isWindows,
        },
      };
    });
  }

  create(owner: LocalIpcContext, value: unknown): Promise<{ path: string }> {
    const fields = ['requestId', 'parentPath', 'name', 'kind'] as const;
    const request = requireLocalRecord(value, fields, 'LOCAL_REQUEST_INVALID');
    const requestId = requireLocalProfileId(request.requestId);
    const parentPath = normalizeLocalFilePath(request.parentPath, this.#platform);
    const name = requireLocalFileName(request.name, this.#platform);
    const kind = requireOneOf(request.kind, ['file', 'directory']);
    return this.writes.write(owner, requestId, ['create', parentPath, name, kind], async (task) => {
      const parent = await readParent(parentPath);
      await requireWritable(parent);
      using folder = await TargetFolder.open(parent.realPath, parent.info);
      task.submit();
      if (kind === 'directory') await mkdir(folder.reach(name));
      else await (await open(folder.reach(name), 'wx')).close();
      return { path: join(parentPath, name) };
    });
  }

  rename(owner: LocalIpcContext, value: unknown): Promise<{ path: string }> {
    const fields = ['requestId', 'path', 'version', 'name'] as const;
    const request = requireLocalRecord(value, fields, 'LOCAL_REQUEST_INVALID');
    const { requestId, path, version } = this.#target(request);
    const name = requireLocalFileName(request.name, this.#platform);
    return this.writes.write(owner, requestId, ['rename', path, version, name], async (task) => {
      const node = await readNode(path, task.signal);
      requireVersion(node, version);
      requireChangeable(node);
      const newPath = join(dirname(path), name);
      if (newPath === path) return { path };
      // Windows would find the file itself under the new name.
      if (localFilePathKey(newPath, this.#platform) === localFilePathKey(path, this.#platform))
        throw exists();
      await requireMovable(node);
      await this.#rename(node, name, task);
      return { path: newPath };
    });
  }

  updateAttributes(owner: LocalIpcContext, value: unknown): Promise<{ path: string }> {
    const fields = ['requestId', 'path', 'version', 'attributes'] as const;
    const request = requireLocalRecord(value, fields, 'LOCAL_REQUEST_INVALID');
    const { requestId, path, version } = this.#target(request);
    const attributes = this.#attributes(request.attributes);
    const values = ['attributes', path, version, attributes];
    return this.writes.write(owner, requestId, values, async (task) => {
      const node = await readNode(path, task.signal);
      requireVersion(node, version);
      requireChangeable(node);
      if (node.info.isSymbolicLink()) throw new LocalFileError('LOCAL_FILE_UNSUPPORTED');
      const realPath = join(node.parent.realPath, node.name);
      if ('readOnly' in attributes) {
        task.submit();
        await writeLocalFileWindowsAttributes(realPath, attributes, task.signal, nativeIdentity(node));
      } else if (this.#platform === 'linux') {
        await setMode(node, attributes.mode, task);
      } else {
        const mode = Number(node.info.mode & SPECIAL_RIGHTS) | attributes.mode;
        task.submit();
        await writeLocalFileMode(realPath, mode, task.signal, nativeIdentity(node));
      }
      return { path };
    });
  }

  /** What each change of a node names. */
  #target(request: { requestId: unknown; path: unknown; version: unknown }) {
    const requestId = requireLocalProfileId(request.requestId);
    const path = normalizeLocalFilePath(request.path, this.#platform);
    const { version } = request;
    if (typeof version !== 'string' || !/^[0-9a-f]{64}$/.test(version)) throw invalidRequest();
    return { requestId, path, version };
  }

  #attributes(value: unknown): { mode: number } | { readOnly: boolean; hidden: boolean } {
    if (this.#platform !== 'win32') {
      const { mode } = requireLocalRecord(value, ['mode'], 'LOCAL_REQUEST_INVALID');
      return { mode: requireWholeNumber(mode, 0, ORDINARY_RIGHTS) };
    }
    const flags = requireLocalRecord(value, ['readOnly', 'hidden'], 'LOCAL_REQUEST_INVALID');
    return { readOnly: requireBoolean(flags.readOnly), hidden: requireBoolean(flags.hidden) };
  }

  async #rename(node: NodeVersion, name: string, task: FileTask): Promise<void> {
    const { parent } = node;
    using folder = await TargetFolder.open(parent.realPath, parent.info);
    const [source, target] = [folder.reach(node.name), folder.reach(name)];
    if (await find(target)) throw exists();
    await requireUnchanged(node, task);
    task.submit();
    try {
      await renameLocalFileNoReplace(
        join(parent.realPath, node.name),
        join(parent.realPath, name),
        this.#platform,
        task.signal,
        { ...nativeIdentity(node), ...folder.descriptor },
      );
    } catch (error) {
      const isRefused = error instanceof LocalFileError && error.code === 'LOCAL_FILE_UNSUPPORTED';
      throw isRefused && (await find(target)) ? exists() : error;
    }
    // Whatever somebody else has done right behind it must not pass for what was asked for.
    if (await find(source)) throw exists();
    const moved = await lstat(target, { bigint: true });
    if (!isSameNode(moved, node.info)) throw new LocalFileError('LOCAL_OPERATION_OUTCOME_UNKNOWN');
  }
}

export const localFileMutations = lazy(() => new LocalFileMutations(localFileWrites()));

/** Through the node itself, which may not even be readable for its owner: a person may give that right back. */
async function setMode({ name, parent, id }: NodeVersion, mode: number, task: FileTask): Promise<void> {
  using folder = await TargetFolder.open(parent.realPath, parent.info);
  const node = await open(folder.reach(name), PATH_ONLY | constants.O_NOFOLLOW);
  try {
    const info = await node.stat({ bigint: true });
    if (versionOf(info, parent, null) !== id) throw new LocalFileError('LOCAL_FILE_CHANGED');
    task.submit();
    await chmod(descriptorPath(node), Number(info.mode & SPECIAL_RIGHTS) | mode);
  } finally {
    await node.close();
  }
}

/** A link that leads nowhere is there as well. */
async function find(path: string | Buffer): Promise<boolean> {
  try {
    await lstat(path);
    return true;
  } catch (error) {
    if ((error as { code?: string }).code === 'ENOENT') return false;
    throw error;
  }
}

const exists = () => new LocalFileError('LOCAL_FILE_EXISTS');
