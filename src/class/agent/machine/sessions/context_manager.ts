import { randomUUID } from 'node:crypto';
import { anySignal } from '../../../../common/any_signal';
import { withDeadline } from '../../../../local/deadline';
import { isLate } from '../../../../local/local_error';
import type { LocalAgentContextCode } from '../../../../rules/local_agent_codes';
import type {
  LocalContextChoice,
  LocalExecutionSnapshot,
  PreparedLocalContext,
} from '../../../../types/local_agent_session';
import { contextError } from '../../policy/local_errors';
import type { LocalAgentEnvironmentDto } from '../calls/call_context';
import type { LocalAgentEnvironmentRegistry } from '../environments/environments';
import type { LocalAgentOwner } from './owner';
import { LocalContextPreparation, type PreparationDependencies, type ReadyContext } from './preparation';
import { type LocalStartRequest, parseContextRequest, parseStartRequest, requireRequestId } from './requests';
import { LocalRunSessions, type RunSessionsDependencies } from './run_sessions';

interface ContextManagerDependencies extends PreparationDependencies, RunSessionsDependencies {
  registry: PreparationDependencies['registry'] &
    Pick<LocalAgentEnvironmentRegistry, 'revalidateEnvironment'>;
}

/** What this machine gives to a run that is about to be stored. */
export interface LocalStart {
  /** One snapshot for each target, in the order of the targets. */
  snapshots: LocalExecutionSnapshot[];
  environments: LocalAgentEnvironmentDto[];
  /** Throws once the run may no longer begin. */
  assertCurrent(): void;
  /**
   * Opens the run's sessions. To be called in the same step that stores the run, so that there is never one
   * without the other.
   */
  open(runId: string): void;
}

interface Start {
  requestFingerprint: string;
  /** The id of the run, once it is stored. */
  runId: string | undefined;
  result: Promise<string>;
}

/** What one page document has asked for. */
interface Requests {
  preparations: Map<string, LocalContextPreparation>;
  starts: Map<string, Start>;
}

/** Limits for one page document. Only a page out of control reaches them. */
const MAX_PREPARATIONS = 16;
const MAX_STARTS = 128;
const MAX_IN_FLIGHT = 2;
const START_MS = 15_000;

/** Makes environments of this machine ready for runs, and holds what the runs do there until it has ended. */
export class LocalAgentContextManager extends LocalRunSessions {
  private readonly requests = new Map<string, Requests>();

  constructor(protected override readonly dependencies: ContextManagerDependencies) {
    super(dependencies);
  }

  /** The same request gives the same context, however often it comes. */
  async prepareContext(owner: LocalAgentOwner, value: unknown): Promise<PreparedLocalContext> {
    const request = parseContextRequest(value);
    const { preparations } = this.requestsOf(owner);
    const present = preparations.get(request.requestId);
    if (present && !present.isSame(request)) throw contextError('LOCAL_AGENT_REQUEST_CONFLICT');
    if (present) {
      const context = await present.result;
      if (present.isOver) throw contextError('LOCAL_AGENT_CONTEXT_EXPIRED');
      return context;
    }
    makeRoom(preparations, MAX_PREPARATIONS, ({ isOver }) => isOver);
    assertFewInFlight([...preparations.values()].filter(({ isPending }) => isPending));
    const preparation = new LocalContextPreparation(owner, request, this.dependencies);
    preparations.set(request.requestId, preparation);
    return preparation.result;
  }

  /** Does nothing for a preparation that is unknown, or that a run has begun with. */
  cancelPreparation(owner: LocalAgentOwner, requestId: unknown): void {
    this.requestsOf(owner).preparations.get(requireRequestId(requestId))?.cancel();
  }

  /**
   * Checks the prepared contexts once more, has `create` store a run with them, and gives the run's id. A
   * repeated request gives the id of the first run.
   */
  async consumeContexts(
    owner: LocalAgentOwner,
    value: { [Member in keyof LocalStartRequest]: unknown },
    create: (start: LocalStart) => Promise<unknown>,
  ): Promise<string> {
    const request = parseStartRequest(value);
    const { requestId, requestFingerprint } = request;
    const { starts } = this.requestsOf(owner);
    const present = starts.get(requestId);
    if (present && present.requestFingerprint !== requestFingerprint)
      throw contextError('LOCAL_AGENT_REQUEST_CONFLICT');
    if (present) return present.result;
    makeRoom(starts, MAX_STARTS, ({ runId }) => runId !== undefined && !this.isAtWork(runId));
    assertFewInFlight([...starts.values()].filter(({ runId }) => runId === undefined));
    this.assertRoom();
    const opened = (runId: string) => {
      start.runId = runId;
    };
    const result = this.begin(owner, request, create, opened);
    const start: Start = { requestFingerprint, runId: undefined, result };
    starts.set(requestId, start);
    // No run has come of the request, so it may be made again.
    result.catch(() => starts.delete(requestId));
    return result;
  }

  /**
   * Ends everything that a page document has under way here, and forgets the document. Fails when something
   * may still be at work.
   */
  async invalidateOwner(ownerKey: string): Promise<void> {
    this.endPreparations('LOCAL_AGENT_CALLER_INVALID', ownerKey);
    this.requests.delete(ownerKey);
    await this.stopRuns((run) => run.ownerKey === ownerKey, 'LOCAL_AGENT_CALLER_INVALID').stopped;
  }

  /**
   * Called when the person takes the permission back: ends all preparations and runs at once. `runIds` are
   * the runs that had work under way. `stopped` settles when that has ended, and fails when something may
   * still be at work.
   */
  revokeExecutions(): { runIds: string[]; stopped: Promise<void> } {
    this.endPreparations('LOCAL_AGENT_AUTHORIZATION_REVOKED');
    return this.stopRuns(() => true, 'LOCAL_AGENT_AUTHORIZATION_REVOKED');
  }

  /** Called when the program ends: ends everything that runs have begun here. */
  async shutdown(): Promise<void> {
    this.endPreparations('LOCAL_AGENT_CALLER_INVALID');
    await this.stopRuns(() => true, 'LOCAL_AGENT_CALLER_INVALID').stopped;
  }

  private async begin(
    owner: LocalAgentOwner,
    { localContexts }: LocalStartRequest,
    create: (start: LocalStart) => Promise<unknown>,
    opened: (runId: string) => void,
  ): Promise<string> {
    const taken: LocalContextPreparation[] = [];
    let created: string | undefined;
    try {
      const contexts = localContexts.map((choice) => {
        const preparation = this.findPreparation(owner, choice);
        const context = preparation.take();
        taken.push(preparation);
        return context;
      });
      using caller = anySignal(owner.signal, ...taken.map(({ signal }) => signal));
      await withDeadline(caller, START_MS, async (signal) => {
        const environments: LocalAgentEnvironmentDto[] = [];
        for (const context of contexts) environments.push(await this.tryAgain(context, signal));
        const snapshots = contexts.map(({ snapshot }) => ({ ...snapshot, sessionId: randomUUID() }));
        const assertCurrent = () => {
          signal.throwIfAborted();
          for (const context of contexts) context.assertCurrent();
        };
        const open = (runId: string) => {
          assertCurrent();
          created = runId;
          this.open(owner, runId, snapshots);
          opened(runId);
        };
        await create({ snapshots, environments, assertCurrent, open });
      });
      if (created === undefined) throw contextError('LOCAL_AGENT_INTERNAL_ERROR');
      return created;
    } catch (error) {
      if (created === undefined) for (const preparation of taken) preparation.giveBack();
      // A failure to stop is in the log, and the run had begun nothing on this machine.
      else await this.stopRun(created, 'failed', null).catch(() => {});
      throw isLate(error) ? contextError('LOCAL_AGENT_TIMED_OUT') : error;
    }
  }

  private findPreparation(
    owner: LocalAgentOwner,
    { target, contextId }: LocalContextChoice,
  ): LocalContextPreparation {
    const preparations = [...this.requestsOf(owner).preparations.values()];
    const preparation = preparations.find((one) => one.isFor(contextId));
    if (!preparation) throw contextError('LOCAL_AGENT_CONTEXT_EXPIRED');
    if (!preparation.isIn(target)) throw contextError('LOCAL_AGENT_CONTEXT_MISMATCH');
    return preparation;
  }

  private async tryAgain(
    { snapshot, folder }: ReadyContext,
    signal: AbortSignal,
  ): Promise<LocalAgentEnvironmentDto> {
    const environment = await this.dependencies.registry.revalidateEnvironment(snapshot.target, signal);
    await folder.reach(signal);
    folder.assertCurrent();
    return environment;
  }

  private requestsOf(owner: LocalAgentOwner): Requests {
    owner.assertCurrent();
    let requests = this.requests.get(owner.ownerKey);
    if (!requests) {
      requests = { preparations: new Map(), starts: new Map() };
      this.requests.set(owner.ownerKey, requests);
    }
    return requests;
  }

  private endPreparations(code: LocalAgentContextCode, ownerKey?: string): void {
    for (const [key, { preparations }] of this.requests)
      if (ownerKey === undefined || key === ownerKey)
        for (const preparation of preparations.values()) preparation.end(code);
  }
}

/**
 * Forgets entries that are over, but only when their place is needed. Until then, a repeated request gets the
 * same answer.
 */
function makeRoom<T>(entries: Map<string, T>, most: number, isOver: (entry: T) => boolean): void {
  if (entries.size < most) return;
  for (const [id, entry] of entries) if (isOver(entry)) entries.delete(id);
  if (entries.size >= most) throw contextError('LOCAL_AGENT_LIMIT_EXCEEDED');
}

function assertFewInFlight(inFlight: readonly unknown[]): void {
  if (inFlight.length >= MAX_IN_FLIGHT) throw contextError('LOCAL_AGENT_LIMIT_EXCEEDED');
}
