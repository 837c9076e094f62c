/** Finds the distributions of this machine, without starting any or looking into it. */
import { spawn } from 'node:child_process';
import { win32 } from 'node:path';
import { sha256 } from '../../../../common/digest';
import type { LocalWslDiscovery, LocalWslDistribution } from '../../../../types/local_wsl';
import { StartedProcesses } from '../../../process/started_processes';
import { resolveWindowsPowerShellLocation } from '../../../windows_powershell';
import { discoverLocalWsl, getLocalWslFailure } from '../../../wsl/wsl';
import { unavailable } from './environment_errors';
import { setLocalAgentEnvironmentStage } from './environment_log';
import type { LocalAgentEnvironmentObservation } from './environment_records';
import { inspectShell, PATH_TIMEOUT_MS, type ShellMachine } from './native_shells';
import {
  parseLocalEnvironmentWslRegistrations,
  queryLocalEnvironmentWslRegistrations,
  type WslRegistration,
} from './wsl_registrations';

/** Only tests give these. */
export interface WslMachine extends ShellMachine {
  /**
   * When left out, `readRegistrations` takes the folder from `SystemRoot`, then `WINDIR`, and
   * `listDistributions` passes none on.
   */
  systemRoot?: string;
  discoverWsl?: (signal: AbortSignal) => Promise<LocalWslDiscovery>;
  /**
   * What this gives still goes through `parseLocalEnvironmentWslRegistrations`, hence `unknown`.
   */
  readWslRegistrations?: (signal: AbortSignal) => Promise<unknown>;
}

/**
 * Each distribution must be listed by the launcher and registered with Windows. A name alone would let one
 * that was installed anew pass for the one that the person has allowed.
 */
export async function discoverWslDistributions(
  machine: WslMachine,
  signal: AbortSignal,
): Promise<LocalAgentEnvironmentObservation[]> {
  setLocalAgentEnvironmentStage(signal, { stage: 'agent-wsl-list', shell: 'wsl' });
  const { discoverWsl = (caller) => listDistributions(machine, caller) } = machine;
  const wsl = await discoverWsl(signal);
  signal.throwIfAborted();
  // A machine without WSL has nothing to offer, which is an empty result. Other states that aren't
  // `ready` fail the search, so that a failed query can't pass for an empty machine.
  if (wsl.status === 'unavailable' && wsl.code === 'LOCAL_WSL_NOT_INSTALLED') return [];
  if (wsl.status !== 'ready') throw unavailable(getLocalWslFailure(wsl));
  // With nothing listed there is nothing to match, so PowerShell isn't started.
  if (wsl.distributions.length === 0) return [];
  setLocalAgentEnvironmentStage(signal, { stage: 'agent-wsl-registry', shell: 'powershell' });
  const registrations = await readRegistrations(machine, signal);
  signal.throwIfAborted();
  setLocalAgentEnvironmentStage(signal, { stage: 'agent-wsl-registry-match', shell: 'wsl' });
  // With two listed and three registered, one registration would have no partner. The lookup below
  // can't notice that, as it goes through the listed names alone, so the counts are compared
  // first.
  if (registrations.length !== wsl.distributions.length) throw unavailable();
  return wsl.distributions.map((distribution) => {
    const registration = registrations.find((one) => one.distribution === distribution.name);
    if (!registration) throw unavailable();
    return observe(distribution, registration, wsl.executable);
  });
}

/** Settles only when the processes that it has started are gone. */
async function listDistributions(
  { platform, systemRoot, pathTimeoutMs = PATH_TIMEOUT_MS }: WslMachine,
  signal: AbortSignal,
): Promise<LocalWslDiscovery> {
  const processes = new StartedProcesses();
  try {
    return await discoverLocalWsl(signal, {
      ...{ platform, pathTimeoutMs, ...(systemRoot !== undefined && { systemRoot }) },
      // Each process is recorded as it is spawned, or the wait in `finally` would miss it.
      query: (program, args, options) => processes.add(spawn(program, args, options)),
    });
  } finally {
    await processes.ended();
  }
}

async function readRegistrations(machine: WslMachine, signal: AbortSignal): Promise<WslRegistration[]> {
  const { readWslRegistrations, systemRoot = process.env.SystemRoot ?? process.env.WINDIR } = machine;
  if (readWslRegistrations) return parseLocalEnvironmentWslRegistrations(await readWslRegistrations(signal));
  const location = resolveWindowsPowerShellLocation(systemRoot);
  if (!location) throw unavailable();
  const { executablePath: executable, systemRoot: trustedRoot } = location;
  const powerShell = { label: 'Windows PowerShell', family: 'powershell', executable, trustedRoot } as const;
  // The fingerprint isn't needed here; the call is made for its failures. It must come before the
  // query, so that PowerShell isn't started from a file that is missing or lies outside the
  // system's folder.
  await inspectShell(powerShell, machine, signal);
  return queryLocalEnvironmentWslRegistrations({ executable, systemRoot: trustedRoot }, signal);
}

function observe(
  { name, version }: LocalWslDistribution,
  { registrationId, basePath }: WslRegistration,
  launcher: string,
): LocalAgentEnvironmentObservation {
  // The identity outlives a change of version or of the launcher's path, while the fingerprint
  // doesn't. `C:/WSL/a` and `c:\wsl\a` give one identity but two fingerprints, since only the
  // identity uses the normalized path in lower case.
  return {
    environmentKind: 'wsl',
    distribution: name,
    shellFamily: 'sh',
    shellLabel: 'sh (WSL)',
    executable: launcher,
    identity: hash([registrationId, win32.normalize(basePath).toLowerCase()]),
    fingerprint: hash([registrationId, basePath, version, launcher, '/bin/sh', 'local-agent-wsl-v1']),
  };
}

/**
 * JSON keeps the parts apart: `['ab', 'c']` and `['a', 'bc']` give different texts, though both
 * join to `abc`.
 */
const hash = (parts: unknown[]) => sha256(JSON.stringify(parts));
