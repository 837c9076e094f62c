/*
 * Checks untyped requests about files and folders and carries them out through `FileWrites`. The
 * mutation context gives the version of a node, which a request must name to rename the node or
 * change its attributes. Each change checks its request first, looks at the disk inside its task,
 * and calls the native helper inside `inTurn` for the parent folder, straight after
 * `task.submit()`. Results carry the path as requested, not the one with links resolved.
 */
import { dirname, join } from 'node:path';
import { isSha256 } from '../../../common/digest';
import { ORDINARY_RIGHTS } from '../../../common/file_rights';
import { lazy } from '../../../common/lazy';
import { requireLocalPlatform, requireUuid } from '../../../local/checks';
import { LocalError } from '../../../local/local_error';
import { localFilePathKey, normalizeLocalFilePath, requireLocalFileName } from '../../../local/path';
import {
  invalidRequest,
  requireBoolean,
  requireFields,
  requireOneOf,
  requireWholeNumber,
} from '../../../local/requests';
import type { LocalFileMutationContext } from '../../../types/local_file_editing';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import type { LocalPlatform } from '../../../types/local_profile';
import {
  createLocalNode,
  lookAtFolder,
  lookAtNode,
  renameLocalFileNoReplace,
  writeLocalFileAttributes,
} from '../native_changes';
import { localFileTexts } from '../texts/texts';
import { type FileWrites, localFileWrites, lookAgain, requireChangeable } from './file_writes';

/**
 * The setuid, setgid and sticky bits. A request names ordinary rights alone, so `updateAttributes`
 * carries these over from the file.
 */
const SPECIAL_RIGHTS = 0o7000;

/** Creates, renames, and changes attributes of files and folders. Nothing is ever replaced. */
export class LocalFileMutations {
  readonly #platform: LocalPlatform = requireLocalPlatform(process.platform);

  constructor(
    private readonly writes: FileWrites,
    /** Called when a file or folder has got another path. */
    private readonly renamed: (from: string, to: string) => Promise<void>,
  ) {}

  /** Tells what can be done to a file or folder, and the version that each change of it has to name. */
  getMutationContext(owner: LocalIpcContext, value: unknown): Promise<LocalFileMutationContext> {
    const path = normalizeLocalFilePath(value, this.#platform);
    return this.writes.read(owner, async ({ signal }) => {
      const { name, kind, version, mode, flags, isChangeable } = await lookAtNode(path, signal);
      const isWindows = this.#platform === 'win32';
      // A link can be renamed and deleted, but `updateAttributes` refuses it, so neither kind of
      // attributes is offered.
      const hasAttributes = isChangeable && kind !== 'symlink';
      return {
        path,
        kind,
        version,
        mode: isWindows ? null : mode,
        readOnly: flags?.readOnly ?? null,
        hidden: isWindows ? (flags?.hidden ?? null) : name.startsWith('.'),
        capabilities: {
          rename: isChangeable,
          delete: isChangeable,
          posixMode: hasAttributes && !isWindows,
          windowsAttributes: hasAttributes && isWindows,
        },
      };
    });
  }

  create(owner: LocalIpcContext, value: unknown): Promise<{ path: string }> {
    // The method isn't `async`, so a check that throws before `write` throws straight at the
    // caller instead of rejecting the promise.
    const fields = ['requestId', 'parentPath', 'name', 'kind'] as const;
    const request = requireFields(value, fields);
    const requestId = requireUuid(request.requestId);
    const parentPath = normalizeLocalFilePath(request.parentPath, this.#platform);
    const name = requireLocalFileName(request.name, this.#platform);
    const kind = requireOneOf(request.kind, ['file', 'directory']);
    return this.writes.write(owner, requestId, ['create', parentPath, name, kind], async (task) => {
      const folder = await lookAtFolder(parentPath, task.signal);
      await this.writes.inTurn(folder, () => {
        // Comes last before the native call, so a failure while looking at the folder or waiting
        // for the turn leaves the task unsubmitted.
        task.submit();
        return createLocalNode({ folder, name, kind }, task.signal);
      });
      return { path: join(parentPath, name) };
    });
  }

  rename(owner: LocalIpcContext, value: unknown): Promise<{ path: string }> {
    const fields = ['requestId', 'path', 'version', 'name'] as const;
    const request = requireFields(value, fields);
    const { requestId, path, version } = this.#target(request);
    const name = requireLocalFileName(request.name, this.#platform);
    return this.writes.write(owner, requestId, ['rename', path, version, name], async (task) => {
      const node = await lookAgain(path, version, task);
      requireChangeable(node);
      const newPath = join(dirname(path), name);
      // Has to come before the comparison of keys, which would refuse an unchanged name as
      // existing. Nothing is submitted, and the protection of the file isn't looked at.
      if (newPath === path) return { path };
      // On Windows a name in other upper and lower case would lead to the file itself.
      if (localFilePathKey(newPath, this.#platform) === localFilePathKey(path, this.#platform))
        throw new LocalError('LOCAL_FILE_EXISTS');
      await this.writes.inTurn(node.parent, async () => {
        if (node.isProtected) throw new LocalError('LOCAL_FILE_READ_ONLY');
        task.submit();
        const { realPath } = node.parent;
        // Both ends lie in the parent's `realPath`, while `path` and `newPath` keep the spelling
        // of the request.
        const [source, target] = [join(realPath, node.name), join(realPath, name)];
        await renameLocalFileNoReplace(source, target, this.#platform, task.signal, node.identity);
      });
      // A rename that fails throws before this, so nothing is told of a path that the file hasn't
      // got.
      await this.renamed(path, newPath);
      return { path: newPath };
    });
  }

  updateAttributes(owner: LocalIpcContext, value: unknown): Promise<{ path: string }> {
    const fields = ['requestId', 'path', 'version', 'attributes'] as const;
    const request = requireFields(value, fields);
    const { requestId, path, version } = this.#target(request);
    const attributes = this.#attributes(request.attributes);
    const values = ['attributes', path, version, attributes];
    return this.writes.write(owner, requestId, values, async (task) => {
      const node = await lookAgain(path, version, task);
      requireChangeable(node);
      if (node.kind === 'symlink') throw new LocalError('LOCAL_FILE_UNSUPPORTED');
      const { identity, parent, name } = node;
      // The mode in the identity holds the file type as well, which the mask drops. A file with
      // 0o104755 that is asked to become 0o644 keeps 0o4000 and gets 0o4644. On Windows the result
      // goes unused.
      const special = Number(identity.mode) & SPECIAL_RIGHTS;
      const wanted = 'mode' in attributes ? { mode: special | attributes.mode } : attributes;
      // No name in the folder changes, so it doesn't matter if the folder refuses changes.
      await this.writes.inTurn({ ...parent, refusal: null }, () => {
        task.submit();
        return writeLocalFileAttributes(join(parent.realPath, name), wanted, task.signal, identity);
      });
      return { path };
    });
  }

  /** Checks the values that every change of a file or folder names. */
  #target(request: { requestId: unknown; path: unknown; version: unknown }) {
    // Only the form of the version is checked here; the value itself goes on to `lookAgain` inside
    // the task.
    const requestId = requireUuid(request.requestId);
    const path = normalizeLocalFilePath(request.path, this.#platform);
    const { version } = request;
    if (!isSha256(version)) throw invalidRequest();
    return { requestId, path, version };
  }

  /**
   * Takes one shape per platform: a whole number from 0 to `ORDINARY_RIGHTS` on POSIX, and both
   * flags together on Windows, so neither can be left out. `updateAttributes` tells the shapes
   * apart by the `mode` member.
   */
  #attributes(value: unknown): { mode: number } | { readOnly: boolean; hidden: boolean } {
    if (this.#platform !== 'win32') {
      const { mode } = requireFields(value, ['mode']);
      return { mode: requireWholeNumber(mode, 0, ORDINARY_RIGHTS) };
    }
    const flags = requireFields(value, ['readOnly', 'hidden']);
    return { readOnly: requireBoolean(flags.readOnly), hidden: requireBoolean(flags.hidden) };
  }
}

/**
 * `localFileTexts()` is asked for at the time of a rename, not when this object is built.
 */
export const localFileMutations = lazy(
  () => new LocalFileMutations(localFileWrites(), (from, to) => localFileTexts().follow(from, to)),
);
