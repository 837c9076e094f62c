import type { DiskFigures } from '../../types/server_monitor';
import { shellWord } from '../server/shell_word';
import { countOf, linesOf } from './sections';

interface OwnDisk {
  /** The folders whose figures together describe the disk. The shortest path is shown for it. */
  mounts: string[];
  /** True for a container's root, which lies on a disk of its host. */
  isLayer: boolean;
}

/**
 * Reads the mounts with the shell alone, and only the first option of each: a container's disk has a page of
 * them.
 */
export const MOUNTS_COMMAND = `while read -r device folder type options rest; do
  printf '%s %s %s %s\\n' "$device" "$folder" "$type" "\${options%%,*}"
done < /proc/mounts`;

/** `df` may take so long for one disk. A disk that takes longer is left out, and the others are shown. */
const DISK_LIMIT_SECONDS = 4;

/** Asks for each disk by its folder: a look at all mounts would wait for a share whose server has gone. */
export function disksCommand(disks: OwnDisk[]): string {
  return [
    'export LC_ALL=C; asked=',
    ...disks.map(({ mounts }) => `df -kP ${mounts.map(shellWord).join(' ')} & asked="$asked $!"`),
    `(sleep ${DISK_LIMIT_SECONDS}; kill -9 $asked) > /dev/null 2>&1 & limit=$!`,
    'wait $asked; kill $limit',
  ].join('\n');
}

/** File systems of packages and installation media, which are always full, and which nobody can write to. */
const IMAGES = new Set(['squashfs', 'iso9660', 'udf', 'erofs', 'cramfs', 'romfs']);

export function disksIn(mounts: string): OwnDisk[] {
  const shown = new Map<string, { device: string; type: string }>();
  for (const line of linesOf(mounts)) {
    const [device = '', folder = '', type = '', access] = line.split(' ').map(unescaped);
    shown.delete(folder);
    const isImage =
      IMAGES.has(type) || (access === 'ro' && (type === 'overlay' || device.startsWith('/dev/loop')));
    const isOwn = device.startsWith('/dev/') || type === 'zfs' || type === 'ubifs' || folder === '/';
    const isProgram = type === 'fuse' || type.startsWith('fuse.');
    // A later mount hides an earlier one in the same folder.
    if (isOwn && !isImage && !isProgram) shown.set(folder, { device, type });
  }
  const disks = new Map<string, OwnDisk>();
  for (const [folder, { device, type }] of shown) {
    // The file systems of a pool share its space, and each tells only what it uses itself.
    const isPool = type === 'zfs';
    const disk = isPool ? device.replace(/\/.*/, '') : device;
    const others = disks.get(disk)?.mounts ?? [];
    const shortest = [...others, folder].sort((one, other) => one.length - other.length);
    disks.set(disk, { mounts: isPool ? shortest : shortest.slice(0, 1), isLayer: type === 'overlay' });
  }
  return [...disks.values()];
}

/** The system writes spaces and the like in a path as octal numbers. */
const unescaped = (word: string) =>
  word.replace(/\\([0-7]{3})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 8)));

/**
 * Two looks at the same disk may differ by this share of its size, since somebody may have written to it in
 * between.
 */
const SAME_WITHIN = 0.001;

const ROW = /\s(\d+)\s+(\d+)\s+(-?\d+)\s+(?:\d+%|-)\s+(\/.*)$/;

/** Gives the fullest disk first. Disks whose figures can't be read are left out. */
export function parseDisks(output: string, disks: OwnDisk[]): DiskFigures[] {
  const rows = new Map<string, { size: number; used: number; available: number }>();
  for (const line of linesOf(output)) {
    const [, ...words] = ROW.exec(line) ?? [];
    const [size = 0, used = 0, available = 0] = words.slice(0, 3).map((word) => (countOf(word) ?? 0) * 1024);
    if (size > 0) rows.set(words[3] ?? '', { size, used, available });
  }
  const found: DiskFigures[] = [];
  for (const { mounts } of disks) {
    const parts = mounts.flatMap((mount) => rows.get(mount) ?? []);
    const [first] = parts;
    if (!first) continue;
    const used = parts.reduce((sum, part) => sum + part.used, 0);
    const available = Math.max(...parts.map((part) => part.available));
    const size = parts.length > 1 ? used + available : first.size;
    // Rounded up, as `df` does, so that a disk that is nearly full isn't said to have room.
    const percent = Math.ceil((used * 100) / (used + available || 1));
    found.push({ mount: mounts[0] ?? '', size, used, available, percent });
  }
  const layer = disks.some(({ isLayer }) => isLayer) && found.find(({ mount }) => mount === '/');
  return found
    .filter((disk) => !layer || disk === layer || !isSameDisk(disk, layer))
    .sort((one, other) => other.percent - one.percent);
}

/**
 * Tells whether two mounts are on the same disk. Single files and folders of a container are mounts of their
 * own, on the disk that holds its root.
 */
const isSameDisk = (one: DiskFigures, other: DiskFigures) =>
  one.size === other.size && Math.abs(one.used - other.used) < one.size * SAME_WITHIN;
