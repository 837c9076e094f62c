/** Checks shell profiles, both in the page's requests and in the device's document. */

import { win32 } from 'node:path';
import {
  CONTROL,
  requireLocalAbsolutePath,
  requireLocalRecord,
  requireLocalWslDirectory,
  requireLocalWslDistribution,
  requireUuid,
} from '../../../local/checks';
import { LocalError } from '../../../local/local_error';
import { requireFields } from '../../../local/requests';
import { isPlainRecord } from '../../../rules/records';
import { mayInherit, variableKey } from '../../../rules/shell_environment';
import type {
  LocalPlatform,
  LocalProfile,
  LocalShell,
  LocalTerminalState,
  StoredLocalProfile,
} from '../../../types/local_profile';

/**
 * These are the fields a record must have. A field added to the profile type has to be added here
 * too, or records that carry it are refused.
 */
const PROFILE_FIELDS = [
  'name',
  'platform',
  'shell',
  'executable',
  'args',
  'directory',
  'environment',
  'allowlist',
  'enabled',
] as const;
const WSL_PROFILE_FIELDS = [...PROFILE_FIELDS, 'distribution'] as const;

/**
 * Gives a new record; the given one is neither changed nor shared. The first fault that is found decides the
 * error code.
 */
export function parseLocalProfile(value: unknown, platform: LocalPlatform): LocalProfile {
  // The field list depends on the shell, which is read from the raw value before anything is
  // checked. A distribution is therefore required for WSL and refused as an extra field for other
  // shells.
  const record = requireLocalRecord(value, profileFields(value), 'LOCAL_PROFILE_INVALID');
  // This comes after the field check, so a record from another platform that also has an extra
  // field is reported as invalid, not as unsupported.
  if (record.platform !== platform) throw new LocalError('LOCAL_PLATFORM_UNSUPPORTED');
  const name = requireProfileName(record.name);
  const shell = requireShell(record.shell, platform);
  const { enabled } = record;
  if (typeof enabled !== 'boolean') throw invalidProfile();
  const environment = requireEnvironment(record.environment);
  const executable = requireLocalAbsolutePath(record.executable, platform);
  if (shell === 'cmd' && win32.basename(executable).toLowerCase() !== 'cmd.exe') throw invalidProfile();
  // WSL has rules of its own for inherited variables: PATH, for example, is refused there, while
  // LANG is allowed.
  const allowlist = validateAllowlist(record.allowlist, shell === 'wsl' ? 'wsl' : platform);
  // Names are refused where they would have no effect. The reverse is fine: the allowlist mode may
  // come with an empty list.
  if (allowlist.length > 0 && environment !== 'allowlist') throw invalidProfile();
  const args = validateArguments(record.args, shell);
  const directory = requireDirectory(record.directory, shell, platform);
  const profile = { name, platform, shell, executable, args, directory, environment, allowlist, enabled };
  if (shell !== 'wsl') return profile;
  // A distribution can't be given the whole environment; its profile has to use the minimal or the
  // allowlist mode.
  if (environment === 'inherit') throw invalidProfile();
  return { ...profile, distribution: requireLocalWslDistribution(record.distribution) };
}

/** Checks what the page sends to save a profile. The page never chooses the id or the source. */
export function parseLocalProfileParams(
  value: unknown,
  platform: LocalPlatform,
): { profile: LocalProfile; setAsDefault: boolean } {
  // An id or another extra field sent by the page is refused here rather than ignored.
  const { profile, setAsDefault } = requireFields(value, ['profile', 'setAsDefault']);
  if (typeof setAsDefault !== 'boolean') throw new LocalError('LOCAL_REQUEST_INVALID');
  return { profile: parseLocalProfile(profile, platform), setAsDefault };
}

/**
 * Checks the stored record. One invalid profile makes all of it invalid, so that a later save doesn't lose
 * that profile.
 */
export function parseLocalTerminalState(value: unknown, platform: LocalPlatform): LocalTerminalState {
  try {
    const fields = ['schemaVersion', 'deviceId', 'profiles', 'defaultProfileId'] as const;
    const state = requireLocalRecord(value, fields, 'LOCAL_STATE_INVALID');
    if (state.schemaVersion !== 1 || !Array.isArray(state.profiles)) throw invalidProfile();
    const deviceId = requireUuid(state.deviceId);
    // Ids come back in lower case, so the duplicate check that follows also finds two ids that
    // differ in case alone.
    const profiles = state.profiles.map((profile) => parseStoredProfile(profile, platform));
    if (new Set(profiles.map((profile) => profile.id)).size < profiles.length) throw invalidProfile();
    const defaultProfileId = state.defaultProfileId === null ? null : requireUuid(state.defaultProfileId);
    return { schemaVersion: 1, deviceId, profiles, defaultProfileId };
  } catch (error) {
    // Every fault inside, including one in a single profile, leaves with this one code. The
    // precise error is kept as the cause.
    throw new LocalError('LOCAL_STATE_INVALID', { cause: error });
  }
}

function parseStoredProfile(value: unknown, platform: LocalPlatform): StoredLocalProfile {
  const fields = [...profileFields(value), 'id', 'source'] as const;
  // The id and source are taken off first, because the profile parser refuses fields it doesn't
  // know.
  const { id, source, ...profile } = requireLocalRecord(value, fields, 'LOCAL_PROFILE_INVALID');
  if (source !== 'detected' && source !== 'custom') throw invalidProfile();
  return { ...parseLocalProfile(profile, platform), id: requireUuid(id), source };
}

/**
 * Must cope with any value, since it runs before the check that the value is a record. For
 * anything but a plain record it gives the common fields, and the record check then refuses the
 * value.
 */
function profileFields(value: unknown): readonly (typeof WSL_PROFILE_FIELDS)[number][] {
  return isPlainRecord(value) && value.shell === 'wsl' ? WSL_PROFILE_FIELDS : PROFILE_FIELDS;
}

const MAX_PROFILE_NAME_LENGTH = 32;

function requireProfileName(value: unknown): string {
  // Control characters are looked for before trimming, so a name ending in a line break is refused
  // instead of quietly shortened.
  if (typeof value !== 'string' || CONTROL.test(value)) throw invalidProfile();
  const name = value.trim();
  // Spreading the string counts code points, not UTF-16 units: 32 emoji have a length of 64 but
  // still fit.
  if (name === '' || [...name].length > MAX_PROFILE_NAME_LENGTH) throw invalidProfile();
  return name;
}

/**
 * PowerShell and custom programs are accepted on every platform, cmd and wsl on Windows alone, and
 * posix everywhere else. A known shell on the wrong platform breaks out of the switch and fails
 * like an unknown one.
 */
function requireShell(value: unknown, platform: LocalPlatform): LocalShell {
  switch (value) {
    case 'powershell':
    case 'custom':
      return value;
    case 'cmd':
    case 'wsl':
      if (platform === 'win32') return value;
      break;
    case 'posix':
      if (platform !== 'win32') return value;
      break;
  }
  throw invalidProfile();
}

function requireEnvironment(value: unknown): LocalProfile['environment'] {
  if (value === 'inherit' || value === 'allowlist' || value === 'minimal') return value;
  throw invalidProfile();
}

/**
 * A WSL folder is a path inside the distribution, so it is checked by other rules than a path of
 * the host: /srv/missing is accepted on Windows, and C:\Users isn't.
 */
function requireDirectory(value: unknown, shell: LocalShell, platform: LocalPlatform): string | null {
  if (value === null) return null;
  return shell === 'wsl' ? requireLocalWslDirectory(value) : requireLocalAbsolutePath(value, platform);
}

const MAX_ARGUMENTS = 64;
/**
 * The limit holds for all arguments together, in UTF-8 bytes. One argument of 5461 three-byte
 * characters takes 16383 and leaves room for a single byte.
 */
const MAX_ARGUMENT_BYTES = 16_384;

function validateArguments(value: unknown, shell: LocalShell): string[] {
  if (!Array.isArray(value) || value.length > MAX_ARGUMENTS) throw invalidProfile();
  // With arguments the launcher could start, stop or remove distributions, so none are allowed.
  if (shell === 'wsl' && value.length > 0) throw invalidProfile();
  let bytes = 0;
  // Unlike map, Array.from also visits the holes of a sparse array. They arrive as undefined and
  // are refused, and the result is a new array that isn't shared with the caller.
  return Array.from(value, (item: unknown) => {
    if (typeof item !== 'string' || /[\0\r\n]/.test(item)) throw invalidProfile();
    bytes += Buffer.byteLength(item);
    if (bytes > MAX_ARGUMENT_BYTES) throw invalidProfile();
    return item;
  });
}

const MAX_ALLOWED_NAMES = 64;

/**
 * Checks the variables that may be passed into a shell: only names that hold no secret are allowed. Each is
 * kept once, in its first spelling.
 */
function validateAllowlist(value: unknown, target: LocalPlatform | 'wsl'): string[] {
  // Entries are counted as given, before repeated names are merged.
  if (!Array.isArray(value) || value.length > MAX_ALLOWED_NAMES) throw invalidProfile();
  const names = new Map<string, string>();
  for (const name of value as unknown[]) {
    if (typeof name !== 'string' || !mayInherit(name, target)) throw invalidProfile();
    // The key decides which spellings are one variable. On Windows, Path and PATH share a key, so
    // a list with both keeps Path.
    const key = variableKey(name, target);
    if (!names.has(key)) names.set(key, name);
  }
  return [...names.values()];
}

const invalidProfile = () => new LocalError('LOCAL_PROFILE_INVALID');
