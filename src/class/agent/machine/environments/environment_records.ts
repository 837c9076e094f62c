/**
 * What this device remembers of its environments. A record that breaks a rule is reported and left for a
 * person to look at: read wrongly, it could allow what was taken back.
 */

import { isSha256 } from '../../../../common/digest';
import { asUuid, CONTROL } from '../../../../local/checks';
import { hasExactKeys } from '../../../../rules/records';
import type { LocalExecutionSnapshot } from '../../../../types/local_agent_session';
import type { LocalPlatform } from '../../../../types/local_profile';
import { LocalAgentEnvironmentError } from './environment_errors';

/** What a look at the machine tells of one environment. */
export interface LocalAgentEnvironmentObservation
  extends Pick<LocalExecutionSnapshot, 'environmentKind' | 'distribution' | 'shellFamily'> {
  shellLabel: string;
  /** The path that was looked for, not the one that links lead to. */
  executable: string;
  /** Stays the same when the environment changes. */
  identity: string;
  /** Changes whenever the environment does. */
  fingerprint: string;
}

export interface LocalAgentEnvironmentRecord extends LocalAgentEnvironmentObservation {
  environmentId: string;
  shellId: string;
  /** Counts how often the environment has changed since it got its ids. */
  revision: number;
  /** False once the environment has gone. Its ids are never given to another one. */
  present: boolean;
}

export interface LocalAgentEnvironmentState {
  schemaVersion: 1;
  deviceId: string;
  platform: LocalPlatform;
  /** Counts up whenever the person takes back what the agent may do on this machine. */
  authorizationEpoch: number;
  environments: LocalAgentEnvironmentRecord[];
}

export const MAX_ENVIRONMENTS = 512;
const MAX_NAME_LENGTH = 256;
const MAX_PATH_LENGTH = 32_768;

/** The shells of each platform. The first one that is ready becomes the default. */
export const NATIVE_SHELL_FAMILIES = {
  win32: ['powershell', 'cmd'],
  darwin: ['zsh', 'bash', 'sh'],
  linux: ['bash', 'sh', 'zsh'],
} as const satisfies Record<LocalPlatform, readonly LocalExecutionSnapshot['shellFamily'][]>;

const RECORD_FIELDS = [
  'environmentKind',
  'distribution',
  'shellFamily',
  'shellLabel',
  'executable',
  'identity',
  'fingerprint',
  'environmentId',
  'shellId',
  'revision',
  'present',
] as const;
const FIRST_STATE_FIELDS = ['schemaVersion', 'deviceId', 'platform', 'environments'] as const;

/** Windows takes any letter case for the same file. */
export function nativeShellIdentity(executable: string, platform: LocalPlatform): string {
  return platform === 'win32' ? executable.toLowerCase() : executable;
}

/** Reads what is stored. When nothing is, this is the state of a new device. */
export function parseState(
  stored: unknown,
  deviceId: string,
  platform: LocalPlatform,
): LocalAgentEnvironmentState {
  const device = { schemaVersion: 1, deviceId, platform } as const;
  if (stored === undefined) return { ...device, authorizationEpoch: 1, environments: [] };
  // The first form of the record had no epoch.
  const state = hasExactKeys(stored, FIRST_STATE_FIELDS)
    ? { ...stored, authorizationEpoch: 1 }
    : requireRecord(stored, [...FIRST_STATE_FIELDS, 'authorizationEpoch']);
  const { authorizationEpoch, environments } = state;
  if (state.schemaVersion !== 1 || state.deviceId !== deviceId || state.platform !== platform)
    throw damaged();
  if (!isCount(authorizationEpoch) || !Array.isArray(environments) || environments.length > MAX_ENVIRONMENTS)
    throw damaged();
  const records = environments.map((environment: unknown) => parseEnvironment(environment, platform));
  const ids = records.flatMap(({ environmentId, shellId }) => [environmentId, shellId]);
  if (![ids, records.map(({ identity }) => identity), records.map(environmentName)].every(isDistinct))
    throw damaged();
  return { ...device, authorizationEpoch, environments: records };
}

/** No two environments may share this name. Windows lets no two distributions differ in letter case alone. */
export const environmentName = ({ distribution, identity }: LocalAgentEnvironmentObservation) =>
  distribution?.toLowerCase() ?? identity;

export const isDistinct = (values: readonly unknown[]) => new Set(values).size === values.length;

function parseEnvironment(value: unknown, platform: LocalPlatform): LocalAgentEnvironmentRecord {
  const record = requireRecord(value, RECORD_FIELDS);
  const { shellLabel, executable, identity, fingerprint, environmentId, shellId, revision, present } = record;
  if (!isText(shellLabel, MAX_NAME_LENGTH) || !isText(executable, MAX_PATH_LENGTH)) throw damaged();
  if (!isText(identity, MAX_PATH_LENGTH) || !isSha256(fingerprint)) throw damaged();
  if (!(platform === 'win32' ? /^[a-z]:[\\/].+\.exe$/i : /^\//).test(executable)) throw damaged();
  if (!isId(environmentId) || !isId(shellId) || !isCount(revision) || typeof present !== 'boolean')
    throw damaged();
  return {
    ...parseKind(record, platform),
    shellLabel,
    executable,
    identity,
    fingerprint,
    environmentId,
    shellId,
    revision,
    present,
  };
}

function parseKind(
  record: Record<(typeof RECORD_FIELDS)[number], unknown>,
  platform: LocalPlatform,
): Pick<LocalAgentEnvironmentRecord, 'environmentKind' | 'distribution' | 'shellFamily'> {
  const { environmentKind, distribution, shellFamily, identity, executable } = record;
  if (environmentKind === 'native') {
    const family = NATIVE_SHELL_FAMILIES[platform].find((known) => known === shellFamily);
    if (!family || distribution !== null || identity !== nativeShellIdentity(String(executable), platform))
      throw damaged();
    return { environmentKind, distribution, shellFamily: family };
  }
  if (environmentKind !== 'wsl' || platform !== 'win32' || shellFamily !== 'sh' || !isSha256(identity))
    throw damaged();
  if (!isText(distribution, MAX_NAME_LENGTH) || distribution !== distribution.trim()) throw damaged();
  return { environmentKind, distribution, shellFamily };
}

function requireRecord<K extends string>(value: unknown, fields: readonly K[]): Record<K, unknown> {
  if (!hasExactKeys(value, fields)) throw damaged();
  return value;
}

export const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value !== '' && value.length <= longest && !CONTROL.test(value);
const isId = (value: unknown): value is string => asUuid(value) !== undefined;
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 1;

const damaged = () => new LocalAgentEnvironmentError('LOCAL_AGENT_INTERNAL_ERROR');
