import { statfsSync } from 'node:fs';

/**
 * The free space on a folder's disk; null where it is unknown. Many network drives report no size, but can
 * still store files.
 */
export function roomIn(folder: string | Buffer): { freeBlocks: bigint; blockSize: bigint } | null {
  const { blocks, bavail: freeBlocks, bsize: blockSize } = statfsSync(folder, { bigint: true });
  return blocks === 0n ? null : { freeBlocks, blockSize };
}
