import { statfsSync } from 'node:fs';

/**
 * What is free on a folder's disk. Null where nobody knows: the folders of many a network service have no size, and take
 * files all the same.
 */
export function roomIn(folder: string | Buffer): { freeBlocks: bigint; blockSize: bigint } | null {
  const { blocks, bavail: freeBlocks, bsize: blockSize } = statfsSync(folder, { bigint: true });
  return blocks === 0n ? null : { freeBlocks, blockSize };
}
