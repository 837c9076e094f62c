import { type FileHandle, open, opendir } from 'node:fs/promises';
import { posix, win32 } from 'node:path';
import { MOUNT_TABLE, mountPointsIn } from '../../local/mount_points';
import { localFileErrorCode, localFilePathKey, normalizeLocalFilePath } from '../../local/path';
import type { LocalFileLocations, LocalFileRoot } from '../../types/local_file';
import type { LocalPlatform } from '../../types/local_profile';
import type { LocalFileDeviceState } from './device_state';
import { readLocalWindowsDrives } from './windows_drives';

/**
 * A machine full of containers has thousands of mounts, and nobody looks for a folder among them, so no more
 * than these are listed.
 */
const MAX_ROOTS = 256;
const MAX_TABLE_BYTES = 512 * 1024;
const MAC_VOLUMES = '/Volumes';

export interface LocationSources {
  platform: LocalPlatform;
  home: string;
  state: Pick<LocalFileDeviceState, 'get'>;
  signal: AbortSignal;
  readDrives?: typeof readLocalWindowsDrives;
}

/**
 * Finds the places where a person may start browsing. No disk is opened for it, and if one source fails, the
 * others still count.
 */
export async function readLocations(sources: LocationSources): Promise<LocalFileLocations> {
  const { platform, signal } = sources;
  const places = new Places(platform, sources.home);
  try {
    if (platform === 'win32') await addDrives(places, sources);
    else places.add('/', 'root');
    if (platform === 'linux') await addMounts(places);
    if (platform === 'darwin') await addVolumes(places);
  } catch (error) {
    signal.throwIfAborted();
    places.warn(localFileErrorCode(error));
  }
  if (platform === 'win32') addShares(places, sources);
  return places.locations;
}

/** Collects the places, each folder once. */
class Places {
  readonly locations: LocalFileLocations;
  readonly #known = new Set<string>();

  constructor(
    private readonly platform: LocalPlatform,
    home: string,
  ) {
    const homePath = normalizeLocalFilePath(home, platform);
    this.locations = { platform, homePath, roots: [], warnings: [] };
    this.add(homePath, 'home');
  }

  get isFull(): boolean {
    return this.locations.roots.length >= MAX_ROOTS;
  }

  add(value: string, kind: LocalFileRoot['kind']): void {
    const path = normalizeLocalFilePath(value, this.platform);
    const key = localFilePathKey(path, this.platform);
    if (this.#known.has(key)) return;
    this.#known.add(key);
    this.locations.roots.push({ path, name: path, kind });
  }

  warn(code: LocalFileLocations['warnings'][number]['code']): void {
    this.locations.warnings.push({ path: null, code });
  }
}

async function addMounts(places: Places): Promise<void> {
  const table = await readStart(MOUNT_TABLE, MAX_TABLE_BYTES);
  if (table.length === MAX_TABLE_BYTES) places.warn('LOCAL_RESOURCE_LIMIT');
  for (const path of mountPointsIn(table.toString('utf8'))) {
    if (places.isFull) {
      places.warn('LOCAL_RESOURCE_LIMIT');
      return;
    }
    places.add(path, 'mount');
  }
}

/**
 * Reads in a loop, since the kernel gives files such as the mount table in pieces of a few kilobytes, however
 * much is asked for.
 */
async function readStart(path: string, limit: number): Promise<Buffer> {
  const bytes = Buffer.alloc(limit);
  const file: FileHandle = await open(path);
  try {
    let length = 0;
    while (length < limit) {
      const { bytesRead } = await file.read(bytes, length, limit - length, length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    return bytes.subarray(0, length);
  } finally {
    await file.close();
  }
}

/** This has never been run on macOS. */
async function addVolumes(places: Places): Promise<void> {
  let count = 0;
  for await (const entry of await opendir(MAC_VOLUMES)) {
    if (entry.isDirectory() || entry.isSymbolicLink())
      places.add(posix.join(MAC_VOLUMES, entry.name), 'mount');
    count += 1;
    if (count < MAX_ROOTS) continue;
    places.warn('LOCAL_RESOURCE_LIMIT');
    return;
  }
}

async function addDrives(places: Places, sources: LocationSources): Promise<void> {
  const { signal, readDrives = readLocalWindowsDrives } = sources;
  for (const drive of await readDrives(signal)) places.add(drive, 'drive');
}

/** Shares are taken from the folders that the person has visited; the network isn't asked. */
function addShares(places: Places, { state }: LocationSources): void {
  const { favorites, recentDirectories } = state.get();
  for (const { path } of [...favorites, ...recentDirectories])
    if (path.startsWith('\\\\')) places.add(win32.parse(path).root, 'unc');
}
