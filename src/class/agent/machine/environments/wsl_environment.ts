/** Whether a distribution can serve the agent now, and whether it is still the one that did. */

import { requireLocalPlatform } from '../../../../local/checks';
import type { AgentCapability } from '../../../../rules/agent_capabilities';
import { LocalAgentContextError } from '../../policy/local_errors';
import { LOCAL_WSL_ADAPTER } from '../../resources/adapters';
import { probeWslFileCapabilities } from '../wsl/files/capabilities';
import { probeWslSupport } from '../wsl/guest_support';
import { probeWslSystemCapabilities } from '../wsl/queries';
import { queryRunningWsl2 } from '../wsl/running';
import { verifyLocalAgentWslRegistration } from './discovery';
import type { WslProof } from './environment_catalogue';
import type { LocalAgentEnvironmentObservation } from './environment_records';
import { localAgentShellFingerprint, type ShellMachine, systemFiles } from './native_shells';
import type { WslMachine } from './wsl_distributions';

/** Capabilities that need nothing beyond what every guest has. */
const ALWAYS: readonly AgentCapability[] = ['resource.context', 'command.exec'];

/**
 * Finds out what can be done in a distribution; null when nothing can. The distribution is never started for
 * that.
 */
export async function probeLocalWslEnvironment(
  { environmentKind, distribution, executable, fingerprint }: LocalAgentEnvironmentObservation,
  signal: AbortSignal,
  machine: WslMachine = thisHost(),
): Promise<WslProof | null> {
  if (environmentKind !== 'wsl' || !distribution || machine.platform !== 'win32') return null;
  if (!(await queryRunningWsl2(executable, signal)).includes(distribution)) return null;
  const launcherFingerprint = launcherFingerprintOf(executable, machine);
  const assertCurrent = () => signal.throwIfAborted();
  const support =
    launcherFingerprint && (await probeWslSupport(executable, distribution, assertCurrent, signal));
  if (!support) return null;
  const { guestIdentity } = support;
  const guest = [executable, distribution, guestIdentity, assertCurrent, signal] as const;
  const found = [
    ...ALWAYS,
    ...(await probeWslSystemCapabilities(...guest, 'windows')),
    ...(await probeWslFileCapabilities(...guest)),
  ];
  signal.throwIfAborted();
  const capabilities = LOCAL_WSL_ADAPTER.capabilities.filter((capability) => found.includes(capability));
  return { fingerprint, guestIdentity, launcherFingerprint, capabilities };
}

/**
 * Fails unless it is the same distribution with the same guest. The order of the checks makes sure that
 * nothing ever runs in another one.
 */
export async function verifyLocalWslEnvironment(
  known: LocalAgentEnvironmentObservation,
  guestIdentity: string,
  signal: AbortSignal,
  machine: WslMachine = thisHost(),
): Promise<void> {
  await verifyLocalAgentWslRegistration(known, machine, signal);
  const { executable, distribution } = known;
  if (!distribution || !(await queryRunningWsl2(executable, signal)).includes(distribution))
    throw new LocalAgentContextError('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
  const support = await probeWslSupport(executable, distribution, () => signal.throwIfAborted(), signal);
  signal.throwIfAborted();
  if (support?.guestIdentity !== guestIdentity)
    throw new LocalAgentContextError('LOCAL_AGENT_ENVIRONMENT_CHANGED');
}

/** Changes with the launcher's file. Null when there is no file at the path. */
export function launcherFingerprintOf(
  executable: string,
  { fileSystem = systemFiles }: Pick<ShellMachine, 'fileSystem'>,
): string | null {
  const real = fileSystem.realpathNow(executable);
  const status = fileSystem.statusNow(real);
  return status.isFile() ? localAgentShellFingerprint(real.toLowerCase(), status, 'sh') : null;
}

const thisHost = (): WslMachine => ({ platform: requireLocalPlatform(process.platform) });
