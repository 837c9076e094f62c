import type { LocalAgentContextCode } from '../../../../rules/local_agent_codes';
import type { AgentLocalResourceRef } from '../../../../types/agent_resource';
import type { LocalExecutionSnapshot, LocalSessionState } from '../../../../types/local_agent_session';
import { contextError } from '../../policy/local_errors';
import { agentResourceRefKey } from '../../policy/resource_refs';
import type { LocalAgentOutcome } from '../../tools/local_execution';
import type { LocalAgentEnvironmentDto } from '../calls/call_context';
import type { LocalAgentEnvironmentRegistry } from '../environments/environments';
import type { LocalAgentOwner } from './owner';
import { LocalRunSession, type SessionOperation } from './run_session';

export interface RunSessionsDependencies {
  registry: Pick<LocalAgentEnvironmentRegistry, 'getEnvironment' | 'getAuthorizationEpoch'>;
  /** Writes down where a session stands, and tells the page. */
  publish(runId: string, state: LocalSessionState): void;
  /** Keeps the native helper running until the returned function is called. */
  keepReady(): () => void;
}

interface RunOnThisMachine {
  ownerKey: string;
  sessions: LocalRunSession[];
}

/** Runs at the same time. Only a page out of control reaches this. */
const MAX_RUNS = 512;

/** The runs that work on this machine, each with one session in each of its environments. */
export class LocalRunSessions {
  private readonly runs = new Map<string, RunOnThisMachine>();

  constructor(protected readonly dependencies: RunSessionsDependencies) {}

  /** Forgets the runs that have ended. Fails when there are still too many. */
  assertRoom(): void {
    for (const runId of [...this.runs.keys()]) if (!this.isAtWork(runId)) this.runs.delete(runId);
    if (this.runs.size >= MAX_RUNS) throw contextError('LOCAL_AGENT_LIMIT_EXCEEDED');
  }

  open({ ownerKey }: LocalAgentOwner, runId: string, snapshots: readonly LocalExecutionSnapshot[]): void {
    const tell = (state: LocalSessionState) => this.dependencies.publish(runId, state);
    const sessions = snapshots.map((snapshot) => new LocalRunSession(snapshot, tell));
    for (const session of sessions) session.publish(null);
    // All sessions of a run end together.
    sessions[0]?.signal.addEventListener('abort', this.dependencies.keepReady());
    this.runs.set(runId, { ownerKey, sessions });
  }

  /** Whether a session of the run is still open. */
  isAtWork(runId: string): boolean {
    return this.runs.get(runId)?.sessions.some(({ isClosed }) => !isClosed) ?? false;
  }

  /** The session of a run in an environment. Throws unless the run may work there at this very moment. */
  assertSession(
    owner: LocalAgentOwner,
    runId: string,
    target: AgentLocalResourceRef,
  ): Pick<LocalRunSession, 'snapshot' | 'signal'> {
    const key = agentResourceRefKey(target);
    const { sessions } = this.requireRun(owner, runId);
    const session = sessions.find(({ snapshot }) => agentResourceRefKey(snapshot.target) === key);
    if (!session) throw contextError('LOCAL_AGENT_RESUME_UNAVAILABLE');
    this.assertUsable(owner, session);
    return session;
  }

  /** Throws unless the run may go on in all of its environments. */
  assertCanResume(owner: LocalAgentOwner, runId: string): void {
    for (const session of this.requireRun(owner, runId).sessions) this.assertUsable(owner, session);
  }

  /** How the run works in each of its environments on this machine. Empty when it works in none. */
  sessions(owner: LocalAgentOwner, runId: string): LocalExecutionSnapshot[] {
    if (this.isAtWork(runId)) this.requireRun(owner, runId);
    return (this.runs.get(runId)?.sessions ?? []).map(({ snapshot }) => structuredClone(snapshot));
  }

  /** Adds an operation, which stopping the session has to end and to wait for. */
  registerOperation(
    owner: LocalAgentOwner,
    runId: string,
    sessionId: string,
    operation: SessionOperation,
  ): void {
    const { sessions } = this.requireRun(owner, runId);
    const session = sessions.find(({ snapshot }) => snapshot.sessionId === sessionId);
    if (!session) throw contextError('LOCAL_AGENT_CONTEXT_MISMATCH');
    this.assertUsable(owner, session);
    session.register(operation);
  }

  /**
   * Ends all work of a run on this machine at once. Fails when something may still be at work, or when the
   * end couldn't be written down. Does nothing for a run without sessions here.
   */
  async stopRun(
    runId: string,
    outcome: LocalAgentOutcome,
    reason: LocalAgentContextCode | null,
  ): Promise<void> {
    await allOf((this.runs.get(runId)?.sessions ?? []).map((session) => session.stop(outcome, reason)));
  }

  /**
   * Stops the runs that `isMeant` picks. `runIds` are those that had work under way. `stopped` settles when
   * it has ended.
   */
  protected stopRuns(
    isMeant: (run: RunOnThisMachine) => boolean,
    reason: LocalAgentContextCode,
  ): { runIds: string[]; stopped: Promise<void> } {
    const runIds = [...this.runs]
      .filter(([runId, run]) => this.isAtWork(runId) && isMeant(run))
      .map(([runId]) => runId);
    return { runIds, stopped: allOf(runIds.map((runId) => this.stopRun(runId, 'cancelled', reason))) };
  }

  private requireRun(owner: LocalAgentOwner, runId: string): RunOnThisMachine {
    owner.assertCurrent();
    const run = this.runs.get(runId);
    if (!run) throw contextError('LOCAL_AGENT_RESUME_UNAVAILABLE');
    if (run.ownerKey !== owner.ownerKey) throw contextError('LOCAL_AGENT_CALLER_INVALID');
    return run;
  }

  private assertUsable({ signal }: LocalAgentOwner, { isReady, isUnknown, snapshot }: LocalRunSession): void {
    const { registry } = this.dependencies;
    if (!isReady) throw contextError('LOCAL_AGENT_RESUME_UNAVAILABLE');
    if (isUnknown) throw contextError('LOCAL_AGENT_RESULT_UNKNOWN');
    if (registry.getAuthorizationEpoch(signal) !== snapshot.authorizationEpoch)
      throw contextError('LOCAL_AGENT_AUTHORIZATION_REVOKED');
    assertSameEnvironment(registry.getEnvironment(snapshot.target, signal), snapshot);
  }
}

/** Fails unless the environment is available and unchanged since the work there was prepared. */
export function assertSameEnvironment(
  { unavailableCode, revision, shellId, environmentKind }: LocalAgentEnvironmentDto,
  before: Pick<LocalExecutionSnapshot, 'environmentRevision' | 'shellId' | 'environmentKind'>,
): void {
  if (unavailableCode) throw contextError(unavailableCode);
  const isSame = revision === before.environmentRevision && shellId === before.shellId;
  if (!isSame || environmentKind !== before.environmentKind)
    throw contextError('LOCAL_AGENT_ENVIRONMENT_CHANGED');
}

/** Waits until all have settled, then fails with the first failure. */
async function allOf(ends: readonly Promise<unknown>[]): Promise<void> {
  await Promise.allSettled(ends);
  await Promise.all(ends);
}
