import { LocalAgentEnvironmentError } from './environment_errors';
import { logLocalAgentEnvironmentError } from './environment_log';
import type { LocalAgentEnvironmentObservation } from './environment_records';
import { discoverNativeShells } from './native_shells';
import { discoverWslDistributions, type WslMachine } from './wsl_distributions';

/** All environments that the agent could work in: the shells of this machine, then its distributions. */
export async function discoverLocalAgentEnvironments(
  machine: WslMachine,
  signal: AbortSignal,
): Promise<LocalAgentEnvironmentObservation[]> {
  const startedAt = performance.now();
  try {
    const shells = await discoverNativeShells(machine, signal);
    if (machine.platform !== 'win32') return shells;
    return [...shells, ...(await discoverWslDistributions(machine, signal))];
  } catch (error) {
    logLocalAgentEnvironmentError(error, { elapsedMs: performance.now() - startedAt }, signal);
    throw error;
  }
}

/** Fails unless Windows has the very same distribution as before, and the same launcher for it. */
export async function verifyLocalAgentWslRegistration(
  known: LocalAgentEnvironmentObservation,
  machine: WslMachine,
  signal: AbortSignal,
): Promise<void> {
  signal.throwIfAborted();
  if (machine.platform !== 'win32' || known.environmentKind !== 'wsl')
    throw new LocalAgentEnvironmentError('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
  const found = await discoverLocalAgentEnvironments({ ...machine, candidates: () => [] }, signal);
  signal.throwIfAborted();
  const isSame = found.some((present) => IDENTIFYING.every((field) => present[field] === known[field]));
  if (!isSame) throw new LocalAgentEnvironmentError('LOCAL_AGENT_ENVIRONMENT_CHANGED');
}

const IDENTIFYING = ['environmentKind', 'identity', 'fingerprint', 'distribution', 'executable'] as const;
