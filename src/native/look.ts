/*
 * Describes a folder, or a node in a folder, with identity values that can be compared later to
 * see whether it is still the same one. A node is looked at through its parent: links on the way
 * are resolved, the node itself is read without following it, and the parent is then resolved
 * again and compared. Nothing stays open or locked, so an answer holds for one moment only. Errors
 * of the system go to the caller, except that a folder's failed access check becomes its
 * `refusal`.
 */
import { accessSync, type BigIntStats, constants, lstatSync, type Stats } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { systemPath } from '../common/byte_names';
import { sha256 } from '../common/digest';
import { isWriteProtected, ORDINARY_RIGHTS } from '../common/file_rights';
import { LocalError } from '../local/local_error';
import { localFileErrorCode } from '../local/path';
import { realPathSync } from '../local/real_path';
import type { LocalFileKind } from '../types/local_file';
import type { LocalFolder, LocalNode } from '../types/local_node';
import { changed } from './identity';
import { ATTRIBUTE } from './windows/attribute_bits';

/**
 * Gives the attribute word of each path, or the code of the error that kept it from being read. Only Windows
 * has such words.
 */
export type ReadAttributes = (paths: string[]) => (number | string)[];

const isWindows = process.platform === 'win32';
/**
 * On POSIX systems, adding, renaming or removing a name takes the right to search the folder as
 * well as to write to it.
 */
const TO_CHANGE_NAMES = isWindows ? constants.W_OK : constants.W_OK | constants.X_OK;

/** Describes the folder that a path leads to, also through links. */
export function lookAtFolder(path: string): LocalFolder {
  const { folder } = findFolder(path);
  return folder;
}

/**
 * Only the way to the node is resolved, not its last name. If `/a/l` leads to `/data`, then
 * `/a/l/b` is read as `/data/b`, and when `b` is a link, the link itself is described.
 */
export function lookAtNode(path: string, readAttributes: ReadAttributes): LocalNode {
  const name = basename(path);
  const { folder: parent, info: around } = findFolder(dirname(path));
  const realPath = join(parent.realPath, name);
  // Big integers keep inode numbers above 2^53 exact and give times in nanoseconds.
  const info = lstatSync(systemPath(realPath), { bigint: true });
  const flags = info.isSymbolicLink() ? null : flagsOf(realPath, readAttributes);
  // A link on the way may lead elsewhere by now.
  const { folder: now } = findFolder(dirname(path));
  if (now.realPath !== parent.realPath || now.inode !== parent.inode) throw changed();
  // A folder on another device than its parent is the root of a mounted volume.
  const isMount = info.isDirectory() && info.dev !== around.dev;
  const kind = kindOf(info);
  // In `windowsAttributes`, read-only counts 1 and hidden 2, so both give 3.
  return {
    path,
    name,
    parent,
    kind,
    mode: Number(info.mode) & ORDINARY_RIGHTS,
    flags,
    isChangeable: kind !== 'other' && dirname(path) !== path && !isMount,
    isProtected: !info.isSymbolicLink() && (flags ? flags.readOnly : isWriteProtected(info)),
    version: versionOf(info, parent, flags),
    identity: {
      device: String(info.dev),
      inode: String(info.ino),
      modifiedNs: String(info.mtimeNs),
      changedNs: String(info.ctimeNs),
      mode: String(info.mode),
      size: String(info.size),
      parentDevice: parent.device,
      parentInode: parent.inode,
      parentPath: parent.realPath,
      windowsAttributes: flags && Number(flags.readOnly) + 2 * Number(flags.hidden),
    },
  };
}

function findFolder(path: string): { folder: LocalFolder; info: BigIntStats } {
  const realPath = realPathSync(path);
  const info = lstatSync(systemPath(realPath), { bigint: true });
  if (!info.isDirectory()) throw new LocalError('LOCAL_FILE_NOT_DIRECTORY');
  const refusal = refusalOf(realPath, info);
  return { folder: { realPath, device: String(info.dev), inode: String(info.ino), refusal }, info };
}

function flagsOf(path: string, readAttributes: ReadAttributes): LocalNode['flags'] {
  if (!isWindows) return null;
  const [attributes] = readAttributes([path]);
  if (typeof attributes !== 'number') throw Object.assign(new Error(attributes), { code: attributes });
  return {
    readOnly: (attributes & ATTRIBUTE.readOnly) !== 0,
    hidden: (attributes & ATTRIBUTE.hidden) !== 0,
  };
}

function refusalOf(path: string, info: BigIntStats): LocalFolder['refusal'] {
  // Judged by the mode first, since the access check below lets root through regardless.
  if (!isWindows && isWriteProtected(info)) return 'LOCAL_FILE_READ_ONLY';
  try {
    accessSync(systemPath(path), TO_CHANGE_NAMES);
    return null;
  } catch (error) {
    return localFileErrorCode(error);
  }
}

export function kindOf(node: Pick<Stats, 'isSymbolicLink' | 'isDirectory' | 'isFile'>): LocalFileKind {
  if (node.isSymbolicLink()) return 'symlink';
  if (node.isDirectory()) return 'directory';
  return node.isFile() ? 'file' : 'other';
}

function versionOf(
  { dev, ino, mode, size, mtimeNs, ctimeNs, birthtimeNs }: BigIntStats,
  { realPath, device, inode }: LocalFolder,
  flags: LocalNode['flags'],
): string {
  const state = [dev, ino, mode, size, mtimeNs, ctimeNs, birthtimeNs, realPath, device, inode];
  // The separator keeps 1, 23 apart from 12, 3, and no path can contain it.
  return sha256([...state, flags?.readOnly, flags?.hidden].join('\0'));
}
