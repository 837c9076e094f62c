import { homedir, userInfo } from 'node:os';
import { win32 } from 'node:path';
import { requireLocalWslDirectory } from '../../../local/checks';
import { LocalError } from '../../../local/local_error';
import { checkLocalProfilePath, type LocalPathFileSystem } from '../../../local/path_check';
import type { LocalProfile, StoredLocalProfile } from '../../../types/local_profile';
import { discoverLocalWsl, getLocalWslFailure } from '../../wsl/wsl';
import type { LocalTerminalLaunch } from '../pty/types';
import { buildLocalTerminalEnvironment, type Environment } from './environment';
import { parseLocalProfile } from './profile_validation';
import { resolveLocalWslDirectory } from './wsl_directory';

/** Lets tests replace the machine; the program itself replaces nothing. */
export interface LaunchDependencies {
  homeDirectory?: () => string;
  environment?: Environment;
  discoverWsl?: typeof discoverLocalWsl;
  resolveWslDirectory?: typeof resolveLocalWslDirectory;
  fileSystem?: LocalPathFileSystem;
}

/**
 * Checks a profile against the machine as it is now, and gives everything that a start needs. Earlier
 * findings aren't trusted, and no failure falls back to another shell or folder.
 */
export async function prepareLocalTerminalLaunch(
  snapshot: StoredLocalProfile,
  explicitDirectory: string | null,
  signal: AbortSignal,
  dependencies: LaunchDependencies = {},
): Promise<LocalTerminalLaunch> {
  const { id: _id, source: _source, ...fields } = snapshot;
  const profile = parseLocalProfile(fields, snapshot.platform);
  const home = (dependencies.homeDirectory ?? accountHome)();
  const environment = buildLocalTerminalEnvironment(profile, home, dependencies.environment);
  const plan = { profile, environment, home, explicitDirectory, signal, dependencies };
  return profile.shell === 'wsl' ? prepareWslLaunch(plan) : prepareNativeLaunch(plan);
}

/** Taken from the system's account, since HOME may have been changed for this process alone. */
const accountHome = () => userInfo().homedir || homedir();

interface Plan {
  profile: LocalProfile;
  environment: Record<string, string>;
  home: string;
  explicitDirectory: string | null;
  signal: AbortSignal;
  dependencies: LaunchDependencies;
}

async function prepareNativeLaunch(plan: Plan): Promise<LocalTerminalLaunch> {
  const { profile, environment, home, explicitDirectory, signal, dependencies } = plan;
  const { platform } = profile;
  const check = (path: string, kind: 'executable' | 'directory') =>
    checkLocalProfilePath(path, kind, platform, signal, dependencies.fileSystem);
  const executable = await check(profile.executable, 'executable');
  if ([executable, profile.executable].some((path) => isWslLauncher(path, platform)))
    throw new LocalError('LOCAL_WSL_LAUNCHER_INVALID');
  // Checked again with the real path, since this kind of shell may not allow the name that the file really
  // has.
  const { args } = parseLocalProfile({ ...profile, executable }, platform);
  const wanted = explicitDirectory ?? profile.directory ?? home;
  const real = await check(wanted, 'directory');
  // The real path of a mapped drive is that of its network share, which CMD can't work in.
  const isMapped = platform === 'win32' && real.startsWith('\\\\') && /^[a-z]:/i.test(wanted);
  const directory = isMapped ? wanted : real;
  return { executable, args, hostDirectory: directory, initialDirectory: directory, environment, platform };
}

/**
 * Whether the program is the launcher of WSL. Distributions are only started through their own profiles,
 * which check what they start.
 */
export function isWslLauncher(path: string, platform: string): boolean {
  return platform === 'win32' && /^wsl(?:\.exe)?$/i.test(win32.basename(path));
}

async function prepareWslLaunch(plan: Plan): Promise<LocalTerminalLaunch> {
  const { profile, environment, explicitDirectory, signal, dependencies } = plan;
  const wsl = await (dependencies.discoverWsl ?? discoverLocalWsl)(signal);
  if (wsl.status === 'unavailable') throw new LocalError(wsl.code, { cause: getLocalWslFailure(wsl) });
  if (wsl.status === 'unsupported') throw new LocalError('LOCAL_PLATFORM_UNSUPPORTED');
  const { executable } = wsl;
  const distribution = wsl.distributions.find(({ name }) => name === profile.distribution)?.name;
  if (executable.toLowerCase() !== profile.executable.toLowerCase())
    throw new LocalError('LOCAL_WSL_LAUNCHER_INVALID');
  if (distribution === undefined) throw new LocalError('LOCAL_WSL_DISTRIBUTION_NOT_FOUND');

  const requested = explicitDirectory ?? profile.directory;
  if (requested !== null) requireLocalWslDirectory(requested);
  const hostDirectory = environment.SystemRoot ?? '';
  const resolve = dependencies.resolveWslDirectory ?? resolveLocalWslDirectory;
  const found = await resolve(executable, distribution, requested, hostDirectory, environment, signal);
  const initialDirectory = requireLocalWslDirectory(found);
  const args = ['--distribution', distribution, '--cd', initialDirectory];
  return { executable, args, hostDirectory, initialDirectory, environment, platform: 'win32' };
}
