import { homedir } from 'node:os';
import { requireLocalAbsolutePath } from '../../../local/checks';
import { LocalError } from '../../../local/local_error';
import { checkLocalProfilePath, type LocalPathFileSystem } from '../../../local/path_check';
import type { LocalPlatform, LocalProfile } from '../../../types/local_profile';
import type { LocalWslDiscovery } from '../../../types/local_wsl';
import type { discoverLocalWsl } from '../../wsl/wsl';
import { isWslLauncher } from './launch';
import { parseLocalProfile } from './profile_validation';
import type { ShellCandidate } from './shell_candidates';

/**
 * The machine that profiles are checked against. The program itself sets the platform only, tests also the
 * rest.
 */
export interface ProfileMachine {
  platform: LocalPlatform;
  fileSystem?: LocalPathFileSystem;
  pathTimeoutMs?: number;
  homeDirectory?: () => string;
  candidates?: () => ShellCandidate[];
  discoverWsl?: typeof discoverLocalWsl;
}

/** A key that is equal for two profiles with the same program. */
export function executableKey({ executable, platform }: LocalProfile): string {
  const path = requireLocalAbsolutePath(executable, platform);
  return platform === 'win32' ? path.toLowerCase() : path;
}

/** A key that is equal for two profiles of the same shell, whatever their names. */
export function profileKey(profile: LocalProfile): string {
  const target = profile.shell === 'wsl' ? ['wsl', profile.distribution] : ['native', ...profile.args];
  return JSON.stringify([executableKey(profile), ...target]);
}

/**
 * Gives the profile with its real paths, or throws if its program can't be started now. Nothing is ever run:
 * the program's file and folder are looked at, and a distribution is looked up among those that were found.
 */
export async function checkProfile(
  machine: ProfileMachine,
  profile: LocalProfile,
  signal: AbortSignal,
  wsl: LocalWslDiscovery = { status: 'unsupported' },
): Promise<LocalProfile> {
  return profile.shell === 'wsl'
    ? checkWslProfile(machine, profile, wsl)
    : checkNativeProfile(machine, profile, signal);
}

export function checkPath(
  { platform, fileSystem, pathTimeoutMs }: ProfileMachine,
  path: string,
  kind: 'executable' | 'directory',
  signal: AbortSignal,
): Promise<string> {
  return checkLocalProfilePath(path, kind, platform, signal, fileSystem, pathTimeoutMs);
}

async function checkNativeProfile(
  machine: ProfileMachine,
  profile: LocalProfile,
  signal: AbortSignal,
): Promise<LocalProfile> {
  const { platform, directory: chosen } = profile;
  const executable = await checkPath(machine, profile.executable, 'executable', signal);
  if ([profile.executable, executable].some((path) => isWslLauncher(path, platform)))
    throw new LocalError('LOCAL_WSL_LAUNCHER_INVALID');
  const home = machine.homeDirectory ?? homedir;
  const directory = await checkPath(machine, chosen ?? home(), 'directory', signal);
  return parseLocalProfile({ ...profile, executable, directory: chosen && directory }, platform);
}

function checkWslProfile(
  { platform }: ProfileMachine,
  profile: LocalProfile,
  wsl: LocalWslDiscovery,
): LocalProfile {
  if (wsl.status === 'unsupported') throw new LocalError('LOCAL_PLATFORM_UNSUPPORTED');
  if (wsl.status === 'unavailable') throw new LocalError(wsl.code);
  const { executable, distributions } = wsl;
  if (executableKey(profile) !== executableKey({ ...profile, executable }))
    throw new LocalError('LOCAL_WSL_LAUNCHER_INVALID');
  if (!distributions.some(({ name }) => name === profile.distribution))
    throw new LocalError('LOCAL_WSL_DISTRIBUTION_NOT_FOUND');
  return parseLocalProfile({ ...profile, executable }, platform);
}
