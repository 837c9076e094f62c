/** Finds what a disk can't hold of a folder: a memory stick knows no links, and not every name. */
import {
  closeSync,
  lstatSync,
  mkdtempSync,
  openSync,
  rmSync,
  statfsSync,
  symlinkSync,
  unlinkSync,
} from 'node:fs';
import { join, posix } from 'node:path';
import { systemPath } from '../common/byte_names';
import { isOddName } from '../local/path';
import type { FoundNode } from './local_tree';

export type Unfit = 'name refused' | 'names alike' | 'links refused' | 'too large';

export interface UnfitRequest {
  /** A folder on the disk that is meant. */
  folder: string;
  nodes: Pick<FoundNode, 'inTree' | 'kind' | 'size'>[];
}

/** The number by which Linux knows the file system of older memory sticks. */
const FAT = 0x4d44;
const MOST_BYTES_ON_FAT = 4 * 1024 ** 3 - 1;

/**
 * Gives the path in the tree of each node that doesn't fit. What is in such a folder isn't listed for that
 * alone.
 */
export function findUnfit({ folder, nodes }: UnfitRequest): [inTree: string, reason: Unfit][] {
  const trial = mkdtempSync(join(folder, '.kv-'));
  try {
    const reasonAgainst = tryDisk((name) => systemPath(join(trial, name)));
    return nodes.flatMap((node): [string, Unfit][] => {
      const reason = reasonAgainst(node);
      return reason ? [[node.inTree, reason]] : [];
    });
  } finally {
    rmSync(trial, { recursive: true });
  }
}

/**
 * Finds out what a disk can hold, by trying it in a folder that nobody else uses. `pathTo` leads to a name in
 * it.
 */
export function tryDisk(
  pathTo: (name: string) => string | Buffer,
): (node: UnfitRequest['nodes'][number]) => Unfit | null {
  const canMake = (name: string, make: (path: string | Buffer) => void) => {
    try {
      make(pathTo(name));
      unlinkSync(pathTo(name));
      return true;
    } catch {
      return false;
    }
  };
  const makeFile = (path: string | Buffer) => closeSync(openSync(path, 'wx'));
  let ignoresCase = false;
  const takesFiles = canMake('case', (path) => {
    makeFile(path);
    ignoresCase = lstatSync(pathTo('CASE'), { throwIfNoEntry: false }) !== undefined;
  });
  // When not even this file can be made, something else is wrong with the disk, and the first real file says
  // what.
  if (!takesFiles) return () => null;
  const takesLinks = canMake('link', (path) => symlinkSync('.', path));
  const mostBytes = statfsSync(pathTo('.')).type === FAT ? MOST_BYTES_ON_FAT : Number.POSITIVE_INFINITY;
  const names = new Set<string>();
  return ({ inTree, kind, size }) => {
    const name = posix.basename(inTree);
    if (isOddName(name) && !canMake(name, makeFile)) return 'name refused';
    const alike = posix.join(posix.dirname(inTree), name.toLowerCase());
    if (ignoresCase && names.has(alike)) return 'names alike';
    names.add(alike);
    if (kind === 'link' && !takesLinks) return 'links refused';
    return kind === 'file' && size > mostBytes ? 'too large' : null;
  };
}
