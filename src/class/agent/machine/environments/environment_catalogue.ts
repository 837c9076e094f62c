/** Describes environments for the page and for the sessions of the agent. */

import { localAgentHostPlatform } from '../../../../local/host';
import type { AgentCapability } from '../../../../rules/agent_capabilities';
import type { LocalAgentEnvironmentCatalog } from '../../../../types/local_agent_environment';
import type { LocalAgentEnvironmentDto } from '../calls/call_context';
import {
  type LocalAgentEnvironmentRecord,
  type LocalAgentEnvironmentState,
  NATIVE_SHELL_FAMILIES,
} from './environment_records';

/** What was found to work in an environment. It holds as long as the environment has this fingerprint. */
interface ShellProof {
  fingerprint: string;
  capabilities: readonly AgentCapability[];
}

export interface WslProof extends ShellProof {
  /** Changes when the distribution is restarted. */
  guestIdentity: string;
  launcherFingerprint: string;
}

export type EnvironmentProof = ShellProof | WslProof;

/** Each proof under the identity of its environment. */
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

/** The proof for an environment, as long as that is still as it was when it was tried. */
export function findProof(
  { identity, fingerprint, present }: LocalAgentEnvironmentRecord,
  proofs: EnvironmentProofs,
): EnvironmentProof | undefined {
  const proof = proofs.get(identity);
  return present && proof?.fingerprint === fingerprint ? proof : undefined;
}
