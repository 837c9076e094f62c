/** Environments as the page and the sessions of the agent know them. */

import { localAgentHostPlatform } from '../../../../local/host';
import type { AgentCapability } from '../../../../rules/agent_capabilities';
import type { LocalAgentEnvironmentCatalog } from '../../../../types/local_agent_environment';
import type { LocalAgentEnvironmentDto } from '../calls/call_context';
import {
  type LocalAgentEnvironmentRecord,
  type LocalAgentEnvironmentState,
  NATIVE_SHELL_FAMILIES,
} from './environment_records';

/** What was tried with success in an environment as it was then. */
interface ShellProof {
  fingerprint: string;
  capabilities: readonly AgentCapability[];
}

export interface WslProof extends ShellProof {
  /** Another one after a restart of the distribution. */
  guestIdentity: string;
  launcherFingerprint: string;
}

export type EnvironmentProof = ShellProof | WslProof;

/** By the identity of the environment. */
export type EnvironmentProofs = ReadonlyMap<string, EnvironmentProof>;

export function describeEnvironment(
  record: LocalAgentEnvironmentRecord,
  { deviceId, platform }: Pick<LocalAgentEnvironmentState, 'deviceId' | 'platform'>,
  proofs: EnvironmentProofs,
): LocalAgentEnvironmentDto {
  const { environmentId, environmentKind, distribution, shellId, shellFamily, shellLabel, revision } = record;
  const hostPlatform = localAgentHostPlatform(platform);
  const isWsl = environmentKind === 'wsl';
  const capabilities = [...(findProof(record, proofs)?.capabilities ?? [])];
  const isReady = capabilities.length > 0;
  const missing = record.present
    ? 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE'
    : 'LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE';
  return {
    ref: { kind: 'local', deviceId, environmentId },
    label: isWsl ? `WSL · ${distribution}` : shellLabel,
    environmentKind,
    hostPlatform,
    platform: isWsl ? 'linux' : hostPlatform,
    pathStyle: platform === 'win32' && !isWsl ? 'windows' : 'posix',
    distribution,
    shellId,
    shellFamily,
    shellLabel,
    revision,
    availability: isReady ? 'ready' : 'unavailable',
    unavailableCode: isReady ? null : missing,
    capabilities,
  };
}

export function describeCatalogue(
  state: LocalAgentEnvironmentState,
  proofs: EnvironmentProofs,
): LocalAgentEnvironmentCatalog {
  const environments = state.environments.map((record) => describeEnvironment(record, state, proofs));
  const ready = environments.filter(
    ({ environmentKind, availability }) => environmentKind === 'native' && availability === 'ready',
  );
  const [preferred] = NATIVE_SHELL_FAMILIES[state.platform].flatMap((family) =>
    ready.filter(({ shellFamily }) => shellFamily === family),
  );
  const { deviceId } = state;
  return { deviceId, defaultEnvironmentId: preferred?.ref.environmentId ?? null, environments };
}

/** Only while the environment is still the one that was tried. */
export function findProof(
  { identity, fingerprint, present }: LocalAgentEnvironmentRecord,
  proofs: EnvironmentProofs,
): EnvironmentProof | undefined {
  const proof = proofs.get(identity);
  return present && proof?.fingerprint === fingerprint ? proof : undefined;
}
