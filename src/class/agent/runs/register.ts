import { say } from '../../../common/say';
import { AGENT_TERMINAL_STATUSES, type AgentTerminalStatus } from '../../../rules/agent_run_states';
import type { AgentLocalResourceRef } from '../../../types/agent_resource';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { AgentCancelled, AgentInterrupted, stopReasonOf } from '../cancellation';
import { ExactCheckpoints } from '../loop/exact_checkpoints';
import { LocalAgentContextError } from '../policy/local_errors';
import { isUnwritable, withAgentTransaction } from '../records/database';
import type { AgentEventStore, AgentRunRow } from '../records/event_store';
import { AgentRefusal } from '../refusal';

interface Loop {
  stopping: AbortController;
  settled: Promise<void>;
}

/** What runs have open, here and on servers. */
interface RunsOnThisMachine {
  /** Fires when the run may no longer work there. Throws if the run has no session there. */
  sessionSignal(owner: LocalIpcContext, runId: string, target: AgentLocalResourceRef): AbortSignal;
  /** Lets go of whatever an ended run has anywhere. */
  release(runId: string): void;
}

export const isEnded = ({ status }: Pick<AgentRunRow, 'status'>): boolean =>
  AGENT_TERMINAL_STATUSES.some((end) => end === status);

const endFor = (reason: unknown) => (reason instanceof AgentInterrupted ? 'interrupted' : 'cancelled');

/**
 * Knows who has a run in hand. One rule holds for all code that launches, decides, stops or ends a run: while
 * a run has a loop, only that loop ends it, and all that others can do is stop the loop. A run without a loop
 * belongs to whoever comes first. So look at it and change it without waiting for anything in between, and
 * look again after each wait.
 */
export class RunRegister {
  /** What runs hold in memory while they wait for the person. */
  readonly checkpoints = new ExactCheckpoints((target, runId) => {
    const owner = this.owners.get(runId);
    if (!owner || !this.machine) throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_EXPIRED');
    return this.machine.sessionSignal(owner, runId, target);
  });
  private readonly loops = new Map<string, Loop>();
  /** The document that launched a run last, until the run has ended. */
  private readonly owners = new Map<string, LocalIpcContext>();
  private readonly beingDecided = new Set<string>();

  constructor(
    private readonly store: AgentEventStore,
    private readonly machine?: RunsOnThisMachine,
  ) {}

  /** The ids of the runs that have a loop. */
  get live(): string[] {
    return [...this.loops.keys()];
  }

  isLive(runId: string): boolean {
    return this.loops.has(runId);
  }

  ownedBy({ webContentsId, rendererGenerationId }: LocalIpcContext): string[] {
    const isOwner = (owner: LocalIpcContext) =>
      owner.webContentsId === webContentsId && owner.rendererGenerationId === rendererGenerationId;
    return [...this.owners].filter(([, owner]) => isOwner(owner)).map(([runId]) => runId);
  }

  /** The document that has the run in hand, unless the run has ended. */
  ownerOf(runId: string): LocalIpcContext | undefined {
    return this.owners.get(runId);
  }

  /** Whether this process has launched the run and it has not ended: it may wait for the person. */
  isOurs(runId: string): boolean {
    return this.owners.has(runId);
  }

  /**
   * Has `loop` carry the run out in the background, which begins once the caller has done its own step. A run
   * that was stopped never gets another loop.
   */
  launch(runId: string, owner: LocalIpcContext, loop: (signal: AbortSignal) => Promise<void>): void {
    if (this.loops.has(runId)) throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_STILL_AT_WORK'));
    if (isEnded(this.store.requireRun(runId)))
      throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_RUN_ENDED'));
    const stopping = new AbortController();
    this.owners.set(runId, owner);
    this.loops.set(runId, { stopping, settled: this.carryOut(runId, stopping.signal, loop) });
  }

  /** Ends the run as cancelled. If it has a loop, that ends it as soon as it has let go of everything. */
  stop(runId: string, reason: string): void {
    this.cut(runId, new AgentCancelled(reason));
  }

  /** The same for a run that nobody has stopped, so that it can go on later. */
  interrupt(runId: string, reason: string): void {
    this.cut(runId, new AgentInterrupted(reason));
  }

  private cut(runId: string, reason: AgentCancelled): void {
    const loop = this.loops.get(runId);
    if (loop) loop.stopping.abort(reason);
    else this.end(runId, endFor(reason), reason.message);
  }

  /** Ends a run that has no loop, and can't get one. */
  fail(runId: string, reason: string): void {
    if (this.loops.has(runId)) throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_STILL_AT_WORK'));
    this.end(runId, 'failed', reason);
  }

  /** Waits until none of these runs has a loop any more. */
  async settled(runIds: readonly string[]): Promise<void> {
    await Promise.all(runIds.map((runId) => this.loops.get(runId)?.settled));
  }

  /** Lets only one decision on a run be made at a time: a second one is refused. */
  async decideAlone<T>(runId: string, decide: () => Promise<T>): Promise<T> {
    if (this.beingDecided.has(runId))
      throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_BEING_DECIDED'));
    this.beingDecided.add(runId);
    try {
      return await decide();
    } finally {
      this.beingDecided.delete(runId);
    }
  }

  private async carryOut(
    runId: string,
    signal: AbortSignal,
    loop: (signal: AbortSignal) => Promise<void>,
  ): Promise<void> {
    await Promise.resolve();
    try {
      await loop(signal).catch((error) => this.endBroken(runId, signal, error));
      // The loop may have paused for the person just before it was stopped.
      if (signal.aborted) this.end(runId, endFor(signal.reason), stopReasonOf(signal));
      if (isEnded(this.store.requireRun(runId))) this.forget(runId);
    } catch (error) {
      // The end of the run could not be stored. The next stop tries that again.
      console.error('Agent 运行或资源清理未确认完成。', error);
    } finally {
      this.loops.delete(runId);
    }
  }

  /**
   * Ends a run when something goes wrong around its loop. Whatever goes wrong in the loop, it ends the run
   * itself, and says why.
   */
  private endBroken(runId: string, signal: AbortSignal, error: unknown): void {
    if (isEnded(this.store.requireRun(runId))) return;
    console.error('Agent 运行上下文或执行失败。', error);
    this.end(runId, signal.aborted ? endFor(signal.reason) : 'failed', say('AGENT_RUN_LOST'));
  }

  /** Ends a run, unless it has ended already. */
  private end(runId: string, status: AgentTerminalStatus | 'interrupted', reason: string): void {
    try {
      withAgentTransaction(() => {
        const endsNow =
          status === 'interrupted'
            ? this.store.interrupt(runId, reason)
            : this.store.finish(runId, status, reason);
        if (endsNow) this.store.invalidateLocalApprovals(runId);
      });
    } catch (error) {
      if (!isUnwritable(error)) throw error;
      // If the interruption can't be written down, the run has failed: nobody could go on with it.
      this.store.finish(runId, status === 'interrupted' ? 'failed' : status, reason);
    }
    this.forget(runId);
  }

  private forget(runId: string): void {
    this.checkpoints.delete(runId);
    this.owners.delete(runId);
    this.machine?.release(runId);
  }
}
