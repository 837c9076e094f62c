import { posix, win32 } from 'node:path';
import type { LocalExecutionSnapshot } from '../types/local_agent_session';
import type { LocalPlatform } from '../types/local_profile';
import { CONTROL } from './checks';

export type HostPlatform = LocalExecutionSnapshot['platform'];

const NAMES = { win32: 'windows', darwin: 'macos', linux: 'linux' } as const satisfies Record<
  LocalPlatform,
  HostPlatform
>;

export const localAgentHostPlatform = (platform: LocalPlatform) => NAMES[platform];

/** Undefined on a system that the agent doesn't work on. */
export const hostPlatform = (): HostPlatform | undefined =>
  (NAMES as Partial<Record<NodeJS.Platform, HostPlatform>>)[process.platform];

export const pathsOf = (platform: HostPlatform | undefined) => (platform === 'windows' ? win32 : posix);

const MAX_PATH_LENGTH = 32_768;

/** Whether programs may be looked for in a folder. It must be absolute, and one entry of a search path. */
export function isSearchableFolder(path: string, platform: HostPlatform | undefined): boolean {
  if (path.length > MAX_PATH_LENGTH || CONTROL.test(path)) return false;
  return platform === 'windows' ? /^[a-z]:[\\/][^:<>"|?*%]*$/i.test(path) : /^\/[^\\:]*$/.test(path);
}

/** The same key for two spellings of the same folder. */
export function folderKey(path: string, platform: HostPlatform | undefined): string {
  const normal = pathsOf(platform).resolve(path);
  return platform === 'windows' ? normal.toLowerCase() : normal;
}
