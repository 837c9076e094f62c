import type { BigIntStats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { systemPath } from '../../../common/byte_names';
import { isWriteProtected } from '../../../common/file_rights';
import type { LocalFileKind } from '../../../types/local_file';
import type { LocalFileNativeIdentity } from '../../../types/local_file_identity';
import { LocalFileError } from '../../local/path';
import { realPathOf } from '../../local/real_path';
import { sha256 } from '../digest';
import { type LocalWindowsFlags, readLocalFileWindowsMutationAttributes } from '../native_changes';
import { isSameNode } from '../target_folder';

export interface Parent {
  /** Without links. */
  realPath: string;
  info: BigIntStats;
}

/** A file, folder or link as somebody has seen it, and the folder that it was in. */
export interface NodeVersion {
  path: string;
  name: string;
  parent: Parent;
  /** Of a link itself. */
  info: BigIntStats;
  /** Only Windows has them, and not for links. */
  flags: LocalWindowsFlags | null;
  /** What the page knows it by. */
  id: string;
}

/** The folder that a path leads to, by whatever links. */
export async function readParent(path: string): Promise<Parent> {
  const realPath = await realPathOf(path);
  const info = await lstat(systemPath(realPath), { bigint: true });
  if (!info.isDirectory()) throw new LocalFileError('LOCAL_FILE_NOT_DIRECTORY');
  return { realPath, info };
}

export async function readNode(path: string, signal: AbortSignal): Promise<NodeVersion> {
  signal.throwIfAborted();
  const name = basename(path);
  const parent = await readParent(dirname(path));
  const realPath = join(parent.realPath, name);
  const info = await lstat(systemPath(realPath), { bigint: true });
  const hasFlags = process.platform === 'win32' && !info.isSymbolicLink();
  const flags = hasFlags ? await readLocalFileWindowsMutationAttributes(realPath, signal) : null;
  signal.throwIfAborted();
  requireSameParent(parent, await readParent(dirname(path)));
  return { path, name, parent, info, flags, id: versionOf(info, parent, flags) };
}

/** Tells every state of a node from every other one. */
export function versionOf(info: BigIntStats, parent: Parent, flags: LocalWindowsFlags | null): string {
  const { mode, size, mtimeNs, ctimeNs, birthtimeNs } = info;
  const folder = [parent.realPath, identity(parent.info)];
  const state = [identity(info), mode, size, mtimeNs, ctimeNs, birthtimeNs, ...folder];
  return sha256([...state, flags?.readOnly, flags?.hidden].join('\0'));
}

const identity = ({ dev, ino }: BigIntStats) => `${dev}:${ino}`;

export function requireSameParent(before: Parent, now: Parent): void {
  if (before.realPath !== now.realPath || !isSameNode(before.info, now.info))
    throw new LocalFileError('LOCAL_FILE_CHANGED');
}

export function kindOf(info: BigIntStats): LocalFileKind {
  if (info.isSymbolicLink()) return 'symlink';
  if (info.isDirectory()) return 'directory';
  return info.isFile() ? 'file' : 'other';
}

/** Neither a device, nor a root, nor the place where another disk is mounted. */
export function isChangeable({ path, info, parent }: NodeVersion): boolean {
  const isMount = info.isDirectory() && info.dev !== parent.info.dev;
  return kindOf(info) !== 'other' && dirname(path) !== path && !isMount;
}

/** Somebody has protected it, which no change here takes back. Of a link only the link itself would change. */
export function isProtected({ info, flags }: NodeVersion): boolean {
  if (info.isSymbolicLink()) return false;
  return flags ? flags.readOnly : isWriteProtected(info);
}

/** What the helper compares at the last moment. */
export function nativeIdentity({ info, parent, flags }: NodeVersion): LocalFileNativeIdentity {
  return {
    device: String(info.dev),
    inode: String(info.ino),
    modifiedNs: String(info.mtimeNs),
    changedNs: String(info.ctimeNs),
    mode: String(info.mode),
    size: String(info.size),
    parentDevice: String(parent.info.dev),
    parentInode: String(parent.info.ino),
    parentPath: parent.realPath,
    windowsAttributes: flags && Number(flags.readOnly) + 2 * Number(flags.hidden),
  };
}
