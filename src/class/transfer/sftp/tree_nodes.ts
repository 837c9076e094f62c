/** A folder's content as transfers see it, the same on a server and on this machine. */
import { join } from 'node:path';
import type { TransferErrorCode } from '../../../common/transfer_error';
import type { FoundNode } from '../../../native/local_tree';
import { nativeHelper } from '../../process/native_helper';
import type { RemoteFiles } from '../../server/remote_files';
import type { RemoteStats } from '../../server/remote_stats';
import type { AssertCurrent } from '../execution';
import { choiceOf, type LeftOut } from '../left_out';
import type { TreeMemory } from '../tree_memory';
import type { LeftOutRecord } from '../types';
import { type TreeEntry, walkRemoteTree } from './remote_tree';

export interface TreeNode extends FoundNode {
  path: string;
}

/** So many requests to a server are under way together, since a far one's answers take their time. */
export const REQUESTS_AT_ONCE = 64;
/** So many files move side by side. Each waits for several answers, and keeps a file open here. */
export const FILES_AT_ONCE = 8;

/**
 * Lists a folder of this machine and all that is in it, the folder itself first. The helper program does it, so that
 * thousands of files keep nobody waiting.
 */
export async function nodesHere(root: string, signal: AbortSignal): Promise<TreeNode[]> {
  const found: FoundNode[] = [];
  const onNews = (some: FoundNode[]) => void found.push(...some);
  found.push(...(await nativeHelper.read('listTree', root, { signal, onNews })));
  return found.map((node) => Object.assign(node, { path: join(root, node.inTree) }));
}

/** Lists a folder on a server and all that is in it. */
export async function nodesThere(
  files: RemoteFiles,
  root: string,
  assertCurrent: AssertCurrent,
  memory: TreeMemory,
): Promise<TreeNode[]> {
  const nodes = [nodeOf('', root, await files.lstat(root))];
  const closed = new Set<string>();
  const see = ({ inTree, path, attrs }: TreeEntry) => void nodes.push(nodeOf(inTree, path, attrs));
  const refused = (inTree: string) => void closed.add(inTree);
  await walkRemoteTree(files, root, assertCurrent, see, { refused, memory });
  return nodes.map((node) => (closed.has(node.inTree) ? { ...node, isClosed: true } : node));
}

function nodeOf(inTree: string, path: string, attrs: RemoteStats): TreeNode {
  const kind = attrs.isFile()
    ? 'file'
    : attrs.isDirectory()
      ? 'directory'
      : attrs.isSymbolicLink()
        ? 'link'
        : 'other';
  const { mode, size, mtime } = attrs;
  return { inTree, path, kind, mode, size, modified: mtime * 1000, isClosed: false };
}

export const ofKind = (nodes: TreeNode[], kind: TreeNode['kind']) =>
  nodes.filter((node) => node.kind === kind);

export const bytesOf = (nodes: TreeNode[]): number =>
  ofKind(nodes, 'file').reduce((sum, { size }) => sum + size, 0);

/**
 * Tells whether a file has arrived whole. A file gets its time last, so the time tells, too; servers know it
 * in seconds.
 */
export const isSameFile = (one: TreeNode, other: TreeNode): boolean =>
  one.kind === 'file' &&
  other.kind === 'file' &&
  one.size === other.size &&
  Math.floor(one.modified / 1000) === Math.floor(other.modified / 1000);

/**
 * Like `isSameFile`, for a file that has just been unpacked. Its time may differ, since memory sticks know no
 * odd seconds.
 */
export const hasSameSize = (one: TreeNode, other: TreeNode): boolean =>
  one.kind === 'file' && other.kind === 'file' && one.size === other.size;

/**
 * Compares a folder with what was to arrive there: which nodes are whole, and what else lies there. A folder
 * that is wanted counts as whole.
 */
export function compareTrees(
  wanted: TreeNode[],
  arrived: TreeNode[],
  isSame = isSameFile,
): { whole: Set<string>; useless: TreeNode[] } {
  const meant = new Map(wanted.map((node) => [node.inTree, node]));
  const whole = new Set<string>();
  const useless: TreeNode[] = [];
  for (const node of arrived) {
    const { inTree, kind } = node;
    const source = meant.get(inTree);
    const isFolder = kind === 'directory' && source?.kind === 'directory';
    if (isFolder || (source && isSame(source, node))) whole.add(inTree);
    // A useless folder is removed with all that is in it.
    else if (inTree === '' || whole.has(folderOf(inTree))) useless.push(node);
  }
  return { whole, useless };
}

export interface SortingRules {
  /** The files that a retry takes; undefined where it takes all. */
  only: LeftOutRecord | undefined;
  /** Whether there is a folder at the target, by the path of each node that exists there. */
  standing: ReadonlyMap<string, boolean>;
  /** The reasons why other nodes can't go there, by their paths. */
  unfit: ReadonlyMap<string, TransferErrorCode>;
}

/** Gives the nodes of a folder that are moved. The others are left out, with the reason. */
export function sortOut(nodes: TreeNode[], leftOut: LeftOut, rules: SortingRules): TreeNode[] {
  const { only, standing, unfit } = rules;
  const isChosen = choiceOf(only);
  const reasonAgainst = ({ inTree, kind, isClosed }: TreeNode) => {
    if (kind === 'other') return 'SFTP_TRANSFER_NO_FILE';
    if (isClosed) return 'SFTP_TRANSFER_PERMISSION';
    const isOtherKind = (standing.get(inTree) ?? kind === 'directory') !== (kind === 'directory');
    return isOtherKind ? 'SFTP_TRANSFER_TYPE_MISMATCH' : (unfit.get(inTree) ?? null);
  };
  const folders = new Set<string>();
  return nodes.filter((node) => {
    const { inTree, kind } = node;
    if (inTree !== '') {
      if (!folders.has(folderOf(inTree)) || !isChosen(inTree)) return false;
      const reason = reasonAgainst(node);
      if (reason) leftOut.add(inTree, reason);
      if (reason) return false;
    }
    if (kind === 'directory') folders.add(inTree);
    return true;
  });
}

/** The reason for leaving out files whose targets have changed since the person was asked. */
export const asChanged = (changed: string[]): Map<string, TransferErrorCode> =>
  new Map(changed.map((inTree) => [inTree, 'SFTP_TRANSFER_TARGET_CHANGED']));

export const folderOf = (inTree: string) => inTree.slice(0, Math.max(0, inTree.lastIndexOf('/')));

/**
 * In bytes. A larger file takes longer to send than a server takes to answer, and gains nothing from being
 * packed.
 */
const PACKED_BELOW = 1024 * 1024;
/**
 * The bytes of files in one archive. For a short time the archive needs as much room beside them, and a lost
 * line costs the part of it that was on the way.
 */
const ARCHIVE_BYTES = 64 * 1024 * 1024;
/** The bytes that an archive holds for a file beside its content. */
const HEADER_BYTES = 1024;

/** Puts files together that travel in one archive. The others go one by one. */
export function packagesOf(files: TreeNode[]): TreeNode[][] {
  const packages: TreeNode[][] = [];
  let bytes = ARCHIVE_BYTES;
  for (const file of files) {
    // Some archivers read a backslash in a list of names as a special character.
    if (file.size >= PACKED_BELOW || /[\n\\]/.test(file.inTree)) continue;
    if (bytes >= ARCHIVE_BYTES) {
      packages.push([]);
      bytes = 0;
    }
    packages.at(-1)?.push(file);
    bytes += file.size + HEADER_BYTES;
  }
  return packages;
}
