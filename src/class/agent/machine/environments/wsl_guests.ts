import { isSha256 } from '../../../../common/digest';
import type { AgentCapability } from '../../../../rules/agent_capabilities';
import { LOCAL_WSL_ADAPTER } from '../../resources/adapters';
import { verifyLocalAgentWslRegistration } from './discovery';
import type { EnvironmentProofs, WslProof } from './environment_catalogue';
import { type LocalAgentEnvironmentCode, LocalAgentEnvironmentError } from './environment_errors';
import { setLocalAgentEnvironmentStage } from './environment_log';
import { isDistinct, type LocalAgentEnvironmentObservation } from './environment_records';
import type { WslMachine } from './wsl_distributions';
import { launcherFingerprintOf } from './wsl_environment';

export interface WslGuestDependencies extends WslMachine {
  /**
   * Finds out what the agent can do in a distribution now; null when nothing. Without this function and the
   * next one, no distribution becomes ready.
   */
  wslSupport?: (
    distribution: LocalAgentEnvironmentObservation,
    signal: AbortSignal,
  ) => Promise<WslProof | null>;
  /** Fails unless the distribution runs, and is the same one with the same guest. */
  wslVerify?: (
    distribution: LocalAgentEnvironmentObservation,
    guestIdentity: string,
    signal: AbortSignal,
  ) => Promise<void>;
  /** Fails unless the distribution is the same one. Doesn't look into it. */
  verifyWslRegistration?: (
    distribution: LocalAgentEnvironmentObservation,
    signal: AbortSignal,
  ) => Promise<void>;
}

/** Remembers which guests were found in this machine's distributions, in this run of the program. */
export class WslGuests {
  /**
   * The identity of each guest, under that of its distribution. A distribution that has stopped must come
   * back with the same guest.
   */
  private readonly known = new Map<string, string>();

  constructor(private readonly dependencies: WslGuestDependencies) {}

  /** Null when nothing can be done in the distribution now. */
  async prove(distribution: LocalAgentEnvironmentObservation, signal: AbortSignal): Promise<WslProof | null> {
    const { wslSupport, wslVerify } = this.dependencies;
    if (!wslSupport || !wslVerify) return null;
    setLocalAgentEnvironmentStage(signal, { stage: 'agent-wsl-capabilities', shell: 'wsl' });
    const proof = await wslSupport(distribution, signal);
    signal.throwIfAborted();
    if (proof && !isSound(proof, distribution)) throw failure('LOCAL_AGENT_INTERNAL_ERROR');
    return proof;
  }

  /** Looks into the distribution only once it is known to be the same one. */
  async proveAgain(distribution: LocalAgentEnvironmentObservation, signal: AbortSignal): Promise<WslProof> {
    const { wslVerify, verifyWslRegistration = this.verifyRegistration } = this.dependencies;
    if (!wslVerify) throw failure('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
    setLocalAgentEnvironmentStage(signal, { stage: 'agent-wsl-registry-match', shell: 'wsl' });
    const known = this.known.get(distribution.identity);
    if (known === undefined) await verifyWslRegistration(distribution, signal);
    else await wslVerify(distribution, known, signal);
    signal.throwIfAborted();
    const proof = await this.prove(distribution, signal);
    if (!proof) throw failure('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
    await wslVerify(distribution, proof.guestIdentity, signal);
    signal.throwIfAborted();
    if (known !== undefined && known !== proof.guestIdentity)
      throw failure('LOCAL_AGENT_ENVIRONMENT_CHANGED');
    return proof;
  }

  /** Identities of the distributions that have another guest than before. */
  replaced(proofs: EnvironmentProofs): string[] {
    return [...this.known.keys()].filter((identity) => {
      const proof = proofs.get(identity);
      return proof && 'guestIdentity' in proof && proof.guestIdentity !== this.known.get(identity);
    });
  }

  remember(identity: string, { guestIdentity }: WslProof): void {
    this.known.set(identity, guestIdentity);
  }

  /** Forgets the distributions that are no longer installed. */
  forgetOthers(identities: readonly string[]): void {
    for (const identity of this.known.keys()) if (!identities.includes(identity)) this.known.delete(identity);
  }

  /** Fails unless the launcher is the very file that was there when the guest was proved. */
  assertLauncher(executable: string, { launcherFingerprint }: WslProof): void {
    let present: string | null;
    try {
      present = launcherFingerprintOf(executable, this.dependencies);
    } catch (cause) {
      throw new LocalAgentEnvironmentError('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE', { cause });
    }
    if (present !== launcherFingerprint) throw failure('LOCAL_AGENT_ENVIRONMENT_CHANGED');
  }

  private readonly verifyRegistration = (
    distribution: LocalAgentEnvironmentObservation,
    signal: AbortSignal,
  ) => verifyLocalAgentWslRegistration(distribution, this.dependencies, signal);
}

function isSound(
  { fingerprint, guestIdentity, launcherFingerprint, capabilities }: WslProof,
  distribution: LocalAgentEnvironmentObservation,
): boolean {
  const isServed = (one: AgentCapability) => LOCAL_WSL_ADAPTER.capabilities.includes(one);
  return (
    fingerprint === distribution.fingerprint &&
    [guestIdentity, launcherFingerprint].every(isSha256) &&
    capabilities.length > 0 &&
    isDistinct(capabilities) &&
    capabilities.every(isServed)
  );
}

const failure = (code: LocalAgentEnvironmentCode) => new LocalAgentEnvironmentError(code);
