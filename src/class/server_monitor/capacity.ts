import type { DiskCapacity } from '../../types/server_monitor';
import { invalidData } from './errors';
import { percentOf } from './sections';

/** A file system that hangs must not hold the command, and memory or other machines' disks are no disks of this one. */
export const SSH_MONITOR_CAPACITY_COMMAND =
  'LC_ALL=C timeout -s KILL 5s df -l -B1 --output=size,used,avail -x tmpfs -x devtmpfs -x overlay -x autofs -x fuse.sshfs -x fuse.rclone';

/** Of all file systems together. */
export function parseCapacity(output: string): DiskCapacity {
  const [, ...lines] = output.split('\n');
  const sums = { totalSize: 0, totalUsed: 0, totalAvail: 0 };
  for (const line of lines) {
    if (!line.trim()) continue;
    if (!/^\s*\d+\s+\d+\s+\d+\s*$/.test(line)) throw invalidData();
    const [size = 0, used = 0, avail = 0] = line.trim().split(/\s+/).map(Number);
    if (used > size) throw invalidData();
    sums.totalSize += size;
    sums.totalUsed += used;
    sums.totalAvail += avail;
  }
  if (sums.totalSize === 0) throw invalidData();
  return { ...sums, totalPercent: percentOf(sums.totalUsed, sums.totalSize) };
}
