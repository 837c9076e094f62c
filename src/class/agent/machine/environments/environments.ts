import { isDeepStrictEqual } from 'node:util';
import { anySignal } from '../../../../common/any_signal';
import type { AgentCapability } from '../../../../rules/agent_capabilities';
import type { AgentLocalResourceRef } from '../../../../types/agent_resource';
import type { LocalAgentEnvironmentCatalog } from '../../../../types/local_agent_environment';
import type { DeviceStore } from '../../../local_terminal/profiles/profiles';
import { LOCAL_NATIVE_ADAPTER } from '../../resources/adapters';
import type { LocalAgentEnvironmentDto } from '../calls/call_context';
import { discoverLocalAgentEnvironments } from './discovery';
import {
  describeCatalogue,
  describeEnvironment,
  type EnvironmentProof,
  findProof,
  type WslProof,
} from './environment_catalogue';
import { type LocalAgentEnvironmentCode, LocalAgentEnvironmentError } from './environment_errors';
import { EnvironmentJobs } from './environment_jobs';
import { logLocalAgentEnvironmentError, setLocalAgentEnvironmentStage } from './environment_log';
import { mergeObservations } from './environment_merge';
import {
  isDistinct,
  type LocalAgentEnvironmentObservation,
  type LocalAgentEnvironmentRecord,
  type LocalAgentEnvironmentState,
} from './environment_records';
import { EnvironmentStore } from './environment_store';
import { assertNativeShell, shellKind, verifyLocalAgentNativeEnvironment } from './native_shells';
import { type WslGuestDependencies, WslGuests } from './wsl_guests';

export interface EnvironmentRegistryDependencies extends WslGuestDependencies {
  store: DeviceStore;
  deviceId: string;
  /** Finds all environments that there are now; by default, the shells and distributions of this machine. */
  discover?: (signal: AbortSignal) => Promise<LocalAgentEnvironmentObservation[]>;
  /**
   * Finds out what the agent can do in a shell now; null when nothing. Without this function, no shell
   * becomes ready.
   */
  nativeSupport?: (
    shell: LocalAgentEnvironmentObservation,
    signal: AbortSignal,
  ) => Promise<readonly AgentCapability[] | null>;
  timeoutMs?: number;
}

/** The program that is started to work in an environment. */
export interface LocalExecutionIdentity
  extends Pick<LocalAgentEnvironmentRecord, 'executable' | 'shellFamily' | 'distribution'> {
  /** Only set for a distribution that was tried. */
  guestIdentity?: string;
}

const TIMEOUT_MS = 15_000;

/**
 * The environments of this machine that the agent can work in. Which ones there are is stored; what can be
 * done in them is tried anew in each run of the program. A `signal` is the caller's, and ends what the caller
 * asked for.
 */
export class LocalAgentEnvironmentRegistry {
  private readonly jobs: EnvironmentJobs<LocalAgentEnvironmentCatalog>;
  private readonly store: EnvironmentStore;
  private readonly guests: WslGuests;
  private proofs = new Map<string, EnvironmentProof>();

  constructor(private readonly dependencies: EnvironmentRegistryDependencies) {
    const { store, deviceId, platform, timeoutMs = TIMEOUT_MS } = dependencies;
    this.jobs = new EnvironmentJobs(timeoutMs);
    this.store = new EnvironmentStore(store, deviceId, platform);
    this.guests = new WslGuests(dependencies);
  }

  /** Looks for all environments and tries each. */
  async listEnvironments(signal: AbortSignal): Promise<LocalAgentEnvironmentCatalog> {
    const catalogue = await this.jobs.run(null, signal, (job) => this.report(job, () => this.refresh(job)));
    // Callers who asked at the same time share the catalogue, so each gets a copy.
    return structuredClone(catalogue);
  }

  getAuthorizationEpoch(signal: AbortSignal): number {
    return this.read(signal).authorizationEpoch;
  }

  /** Takes back whatever was allowed under an older epoch. */
  advanceAuthorizationEpoch(signal: AbortSignal): number {
    const state = this.read(signal);
    return this.store.save({ ...state, authorizationEpoch: state.authorizationEpoch + 1 }).authorizationEpoch;
  }

  /** The environment as it is known, without a look at the machine. */
  getEnvironment(target: AgentLocalResourceRef, signal: AbortSignal): LocalAgentEnvironmentDto {
    const state = this.read(signal);
    return describeEnvironment(findRecord(state, target), state, this.proofs);
  }

  /** Tries one environment alone, and never gives it a new id. */
  async refreshEnvironment(
    target: AgentLocalResourceRef,
    signal: AbortSignal,
  ): Promise<LocalAgentEnvironmentDto> {
    const { environmentId } = findRecord(this.read(signal), target);
    const refresh = (job: AbortSignal) => this.report(job, () => this.refreshSelected(target, job));
    await this.jobs.run(environmentId, signal, refresh);
    return this.getEnvironment(target, signal);
  }

  /**
   * Tries an environment once more for which work was prepared. Fails when anything is different, and changes
   * nothing itself.
   */
  async revalidateEnvironment(
    target: AgentLocalResourceRef,
    caller: AbortSignal,
  ): Promise<LocalAgentEnvironmentDto> {
    using signal = anySignal(caller, this.jobs.end);
    if (findRecord(this.read(signal), target).environmentKind === 'wsl')
      return this.refreshEnvironment(target, caller);
    this.assertNativeExecutionIdentity(target, signal);
    const prepared = this.getEnvironment(target, signal);
    const capabilities = await this.dependencies.nativeSupport?.(
      findRecord(this.read(signal), target),
      signal,
    );
    this.assertNativeExecutionIdentity(target, signal);
    const present = this.getEnvironment(target, signal);
    if (present.revision !== prepared.revision || present.shellId !== prepared.shellId)
      throw failure('LOCAL_AGENT_ENVIRONMENT_CHANGED');
    const expected = new Set(prepared.capabilities);
    if (![capabilities, present.capabilities].every((now) => isDeepStrictEqual(new Set(now), expected)))
      throw failure('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
    return present;
  }

  /**
   * Enough for a look at the environment's folders. Before anything runs there, call
   * `assertNativeExecutionIdentity`.
   */
  getExecutionIdentity(target: AgentLocalResourceRef, signal: AbortSignal): LocalExecutionIdentity {
    const record = findPresent(this.read(signal), target);
    return executionIdentity(record, findProof(record, this.proofs));
  }

  /** Fails unless the shell's file is, at this very moment, the one that was tried. */
  assertNativeExecutionIdentity(target: AgentLocalResourceRef, signal: AbortSignal): LocalExecutionIdentity {
    const record = findRecord(this.read(signal), target);
    if (record.environmentKind !== 'native' || !findProof(record, this.proofs))
      throw failure('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
    assertNativeShell(record, this.dependencies);
    return executionIdentity(record);
  }

  /**
   * Fails unless the distribution was tried, and its launcher is, at this very moment, the same file as then.
   */
  assertWslExecutionIdentity(
    target: AgentLocalResourceRef,
    signal: AbortSignal,
  ): LocalExecutionIdentity & Pick<WslProof, 'guestIdentity'> {
    const record = findRecord(this.read(signal), target);
    const proof = findProof(record, this.proofs);
    if (record.environmentKind !== 'wsl' || !proof || !('guestIdentity' in proof))
      throw failure('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
    this.guests.assertLauncher(record.executable, proof);
    return { ...executionIdentity(record), guestIdentity: proof.guestIdentity };
  }

  /**
   * Await this before anything runs in a distribution. Fails unless the distribution is the same, and runs
   * the same guest.
   */
  async verifyWslExecutionIdentity(
    target: AgentLocalResourceRef,
    guestIdentity: string,
    signal: AbortSignal,
  ): Promise<void> {
    const assertSame = () => {
      if (this.assertWslExecutionIdentity(target, signal).guestIdentity !== guestIdentity)
        throw failure('LOCAL_AGENT_ENVIRONMENT_CHANGED');
    };
    assertSame();
    const { wslVerify } = this.dependencies;
    if (!wslVerify) throw failure('LOCAL_AGENT_ENVIRONMENT_CHANGED');
    await wslVerify(findRecord(this.read(signal), target), guestIdentity, signal);
    assertSame();
  }

  /** Ends all looks at the machine for good. Resolves when the last one has ended. */
  shutdown(): Promise<void> {
    return this.jobs.close();
  }

  private read(signal: AbortSignal): LocalAgentEnvironmentState {
    signal.throwIfAborted();
    this.jobs.end.throwIfAborted();
    return this.store.read();
  }

  /** Tells the error log why the work failed, or was given up: at once, since it may take long to end. */
  private async report<T>(signal: AbortSignal, work: () => Promise<T>): Promise<T> {
    const startedAt = performance.now();
    const { timeoutMs: startupTimeoutMs = TIMEOUT_MS } = this.dependencies;
    const log = (error: unknown) => {
      const startupElapsedMs = performance.now() - startedAt;
      logLocalAgentEnvironmentError(error, { startupElapsedMs, startupTimeoutMs }, signal);
    };
    const logEnd = () => log(signal.reason);
    signal.addEventListener('abort', logEnd);
    setLocalAgentEnvironmentStage(signal, { stage: 'agent-environment-state-read' });
    try {
      return await work();
    } catch (error) {
      signal.throwIfAborted();
      log(error);
      throw error;
    } finally {
      signal.removeEventListener('abort', logEnd);
      setLocalAgentEnvironmentStage(signal, null);
    }
  }

  private async refresh(signal: AbortSignal): Promise<LocalAgentEnvironmentCatalog> {
    // Read first, so that a damaged record fails before all the work.
    this.store.read();
    setLocalAgentEnvironmentStage(signal, { stage: 'agent-environment-discovery' });
    const { discover = (search) => discoverLocalAgentEnvironments(this.dependencies, search) } =
      this.dependencies;
    const observations = await discover(signal);
    signal.throwIfAborted();
    const proofs = new Map<string, EnvironmentProof>();
    for (const observation of observations) {
      const proof = await this.prove(observation, signal);
      if (proof) proofs.set(observation.identity, proof);
    }
    setLocalAgentEnvironmentStage(signal, { stage: 'agent-environment-state-write' });
    // Read anew and saved without a wait: the person may have taken the permission back in the meantime.
    const state = this.store.read();
    const environments = mergeObservations(state.environments, observations, this.guests.replaced(proofs));
    const saved = this.store.save({ ...state, environments });
    this.guests.forgetOthers(observations.map(({ identity }) => identity));
    this.keep(proofs);
    return describeCatalogue(saved, proofs);
  }

  private async refreshSelected(
    target: AgentLocalResourceRef,
    signal: AbortSignal,
  ): Promise<LocalAgentEnvironmentCatalog> {
    const before = this.store.read();
    const record = findPresent(before, target);
    const { identity } = record;
    try {
      const proof = await this.proveAgain(record, signal);
      const state = this.store.read();
      const isSame = isDeepStrictEqual(findRecord(state, target), record);
      // An environment that was tried before the permission was taken back doesn't become ready afterwards.
      if (!isSame || state.authorizationEpoch !== before.authorizationEpoch)
        throw failure('LOCAL_AGENT_ENVIRONMENT_CHANGED');
      this.keep(new Map([...this.proofs, [identity, proof]]));
      return describeCatalogue(state, this.proofs);
    } catch (error) {
      // A look that was called off has shown nothing, and others may be at work in the environment. So its
      // proof stays.
      if (!signal.aborted) this.proofs.delete(identity);
      throw error;
    }
  }

  private keep(proofs: Map<string, EnvironmentProof>): void {
    this.proofs = proofs;
    for (const [identity, proof] of proofs)
      if ('guestIdentity' in proof) this.guests.remember(identity, proof);
  }

  private async proveAgain(
    record: LocalAgentEnvironmentRecord,
    signal: AbortSignal,
  ): Promise<EnvironmentProof> {
    if (record.environmentKind === 'wsl') return this.guests.proveAgain(record, signal);
    const shell = shellKind(record.shellFamily);
    setLocalAgentEnvironmentStage(signal, { stage: 'agent-shell-check', shell });
    await verifyLocalAgentNativeEnvironment(record, this.dependencies, signal);
    signal.throwIfAborted();
    const capabilities = await this.probe(record, signal);
    if (capabilities.length === 0 || !isKnown(capabilities))
      throw failure('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
    // The shell may have been replaced while it was tried.
    assertNativeShell(record, this.dependencies);
    return { fingerprint: record.fingerprint, capabilities };
  }

  /** Null when nothing can be done in the environment. */
  private async prove(
    observation: LocalAgentEnvironmentObservation,
    signal: AbortSignal,
  ): Promise<EnvironmentProof | null> {
    if (observation.environmentKind === 'wsl') return this.guests.prove(observation, signal);
    const capabilities = await this.probe(observation, signal);
    if (!isKnown(capabilities)) throw failure('LOCAL_AGENT_INTERNAL_ERROR');
    return capabilities.length > 0 ? { fingerprint: observation.fingerprint, capabilities } : null;
  }

  private async probe(
    observation: LocalAgentEnvironmentObservation,
    signal: AbortSignal,
  ): Promise<readonly AgentCapability[]> {
    const { nativeSupport } = this.dependencies;
    if (!nativeSupport) return [];
    const shell = shellKind(observation.shellFamily);
    setLocalAgentEnvironmentStage(signal, { stage: 'agent-native-capabilities', shell });
    const capabilities = await nativeSupport(observation, signal);
    signal.throwIfAborted();
    return [...(capabilities ?? [])];
  }
}

const isKnown = (capabilities: readonly AgentCapability[]) =>
  isDistinct(capabilities) && capabilities.every((one) => LOCAL_NATIVE_ADAPTER.capabilities.includes(one));

/** Finds the record, also of an environment that has gone. */
function findRecord(
  state: LocalAgentEnvironmentState,
  { deviceId, environmentId }: AgentLocalResourceRef,
): LocalAgentEnvironmentRecord {
  const record = state.environments.find((known) => known.environmentId === environmentId);
  if (!record || deviceId !== state.deviceId) throw failure('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
  return record;
}

function findPresent(
  state: LocalAgentEnvironmentState,
  target: AgentLocalResourceRef,
): LocalAgentEnvironmentRecord {
  const record = findRecord(state, target);
  if (!record.present) throw failure('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
  return record;
}

const executionIdentity = (
  { executable, shellFamily, distribution }: LocalAgentEnvironmentRecord,
  proof?: EnvironmentProof,
): LocalExecutionIdentity => ({
  ...{ executable, shellFamily, distribution },
  ...(proof && 'guestIdentity' in proof && { guestIdentity: proof.guestIdentity }),
});

const failure = (code: LocalAgentEnvironmentCode) => new LocalAgentEnvironmentError(code);
