import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import { isLocalFilePathWithin } from '../local/path';
import { SftpTransferError } from './errors';
import { transferText } from './requests';
import { localPaths } from './targets';

/** A source may hold links that stay inside; a target that will be written into may hold none. */
export type TreeUse = 'source' | 'target';

/** The root and so many levels, less one, below it. */
export const MOST_LEVELS = 128;
export const MAX_NAME_LENGTH = 256;

/** The access time isn't part of it, since looking at a tree changes that. */
export type NodeMetadata = readonly (boolean | number | null)[];

export const localMetadata = (found: Stats): NodeMetadata => [
  found.isDirectory(),
  found.mode,
  found.size,
  found.mtimeMs,
  found.ctimeMs,
  found.ino,
  found.dev,
];

/**
 * Differs as soon as anything in a tree has changed. The digests of all entries are added up, so that neither
 * their order nor their number matters to memory.
 */
export class TreeStamp {
  private count = 0;
  private sum = 0n;

  /** The path begins at the tree's root. */
  add(path: string, metadata: NodeMetadata, link: string | null): void {
    const digest = createHash('sha512')
      .update(JSON.stringify([path, metadata, link]))
      .digest('hex');
    this.sum = BigInt.asUintN(512, this.sum + BigInt(`0x${digest}`));
    this.count += 1;
  }

  toString(): string {
    return `${this.count}:${this.sum.toString(16).padStart(128, '0')}`;
  }
}

export function refuseUnsafe(): never {
  throw new SftpTransferError('SFTP_TRANSFER_ARCHIVE_UNSAFE');
}

/** The link's own text stays in the tree; whether the links on its way do, its real path tells. */
export function requireInnerText(root: string, path: string, text: string, platform: string): void {
  const paths = localPaths(platform);
  if (paths.isAbsolute(transferText(text))) refuseUnsafe();
  if (!isLocalFilePathWithin(root, paths.resolve(paths.dirname(path), text), platform)) refuseUnsafe();
}
