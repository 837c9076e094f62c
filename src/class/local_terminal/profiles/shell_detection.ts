import { randomUUID } from 'node:crypto';
import { win32 } from 'node:path';
import { localProfileErrorCode } from '../../../local/local_error';
import type { LocalProfile, StoredLocalProfile } from '../../../types/local_profile';
import type { LocalWslDiscovery } from '../../../types/local_wsl';
import { discoverLocalWsl } from '../../wsl/wsl';
import { checkPath, checkProfile, executableKey, type ProfileMachine, profileKey } from './profile_check';
import { parseLocalProfile } from './profile_validation';
import { detectedArguments, platformCandidates, profileName, type ShellCandidate } from './shell_candidates';

export interface Detection {
  /** Sorted in the order in which shells are offered. */
  profiles: LocalProfile[];
  wsl: LocalWslDiscovery;
}

/** Finds the shells and distributions that this machine has now, without starting any. */
export async function detectShells(machine: ProfileMachine, signal: AbortSignal): Promise<Detection> {
  const { platform } = machine;
  const found = new Map<string, LocalProfile>();
  for (const candidate of (machine.candidates ?? (() => platformCandidates(platform)))()) {
    const profile = await detectShell(machine, candidate, signal);
    // If one program has two names, the shell gets the first.
    if (profile && !found.has(profileKey(profile))) found.set(profileKey(profile), profile);
  }
  const discover = machine.discoverWsl ?? discoverLocalWsl;
  const wsl: LocalWslDiscovery = platform === 'win32' ? await discover(signal) : { status: 'unsupported' };
  return { profiles: [...found.values(), ...distributionProfiles(wsl)], wsl };
}

/** Null for a shell that isn't there or can't be used; that is no error of the search. */
async function detectShell(
  machine: ProfileMachine,
  candidate: ShellCandidate,
  signal: AbortSignal,
): Promise<LocalProfile | null> {
  const { platform } = machine;
  const { name, shell, executable, trustedRoot } = candidate;
  try {
    const args = detectedArguments(candidate, platform);
    const profile = detectedProfile({ name, platform, shell, executable, args, environment: 'inherit' });
    const checked = await checkProfile(machine, profile, signal);
    if (trustedRoot === undefined) return checked;
    const realRoot = await checkPath(machine, trustedRoot, 'directory', signal);
    // A link may lead anywhere, also to another program in the same folder.
    const expected = win32.join(realRoot, win32.relative(trustedRoot, executable));
    return checked.executable.toLowerCase() === expected.toLowerCase() ? checked : null;
  } catch (error) {
    signal.throwIfAborted();
    if (isFault(error)) throw error;
    return null;
  }
}

/** Whether the error is a mistake in this program, which must not be taken for a missing shell. */
export function isFault(error: unknown): boolean {
  return localProfileErrorCode(error) === 'LOCAL_INTERNAL_ERROR';
}

function distributionProfiles(wsl: LocalWslDiscovery): LocalProfile[] {
  if (wsl.status !== 'ready') return [];
  const { executable } = wsl;
  return wsl.distributions.map(({ name: distribution }) => {
    const name = profileName(`WSL · ${distribution}`);
    const target = { platform: 'win32', shell: 'wsl', distribution, executable, args: [] } as const;
    return detectedProfile({ name, ...target, environment: 'minimal' });
  });
}

function detectedProfile(
  fields: Pick<
    LocalProfile,
    'name' | 'platform' | 'shell' | 'executable' | 'environment' | 'distribution'
  > & {
    args: readonly string[];
  },
): LocalProfile {
  return parseLocalProfile({ ...fields, directory: null, allowlist: [], enabled: true }, fields.platform);
}

/** Adds the shells that the list lacks. What a person has changed or switched off stays as it is. */
export function mergeDetected(profiles: StoredLocalProfile[], detected: LocalProfile[]): void {
  for (const found of detected) {
    const known = profiles.some(
      (stored) =>
        profileKey(stored) === profileKey(found) ||
        (stored.source === 'detected' && isSameShell(stored, found)),
    );
    if (!known) profiles.push({ ...found, id: randomUUID(), source: 'detected' });
  }
}

/** Whether both profiles are for the same shell, though their arguments may differ. */
export function isSameShell(one: LocalProfile, other: LocalProfile): boolean {
  return one.shell === 'wsl' || other.shell === 'wsl'
    ? profileKey(one) === profileKey(other)
    : executableKey(one) === executableKey(other);
}
