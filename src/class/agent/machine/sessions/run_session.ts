import type { LocalAgentContextCode } from '../../../../rules/local_agent_codes';
import type { LocalExecutionSnapshot, LocalSessionState } from '../../../../types/local_agent_session';
import { contextError } from '../../policy/local_errors';
import type { LocalAgentOperation, LocalAgentOutcome } from '../../tools/local_execution';
import { UnfinishedNativeRun } from '../commands/native_run';

export type SessionOperation = Pick<LocalAgentOperation, 'operationId' | 'cancel' | 'settled'>;

/** Operations that a session may have in its whole life. Only a run out of control reaches this. */
const MAX_OPERATIONS = 1024;

/** The work of one run in one environment. It is closed only when nothing of that work is left. */
export class LocalRunSession {
  private state: LocalSessionState['state'] = 'ready';
  private readonly ending = new AbortController();
  private readonly known = new Set<string>();
  /** Operations that may still have something at work. `noted` settles when the outcome is noted. */
  private readonly open = new Map<string, { cancel(): void; noted: Promise<void> }>();
  private closing: Promise<void> | undefined;
  /**
   * True when the session was to end while something may still have been at work. It closes once that is
   * gone.
   */
  private isOverdue = false;
  private isTold = true;
  /** True once the outcome of an operation is unknown. */
  isUnknown = false;

  constructor(
    readonly snapshot: LocalExecutionSnapshot,
    private readonly tell: (state: LocalSessionState) => void,
  ) {}

  /** Aborted as soon as the session is to end. */
  get signal(): AbortSignal {
    return this.ending.signal;
  }

  get isReady(): boolean {
    return this.state === 'ready';
  }

  get isClosed(): boolean {
    return this.state === 'closed';
  }

  register(operation: SessionOperation): void {
    const { operationId, cancel } = operation;
    if (this.known.has(operationId)) throw contextError('LOCAL_AGENT_REQUEST_CONFLICT');
    if (this.known.size >= MAX_OPERATIONS) throw contextError('LOCAL_AGENT_LIMIT_EXCEEDED');
    this.known.add(operationId);
    this.open.set(operationId, { cancel, noted: this.note(operation) });
  }

  /**
   * Ends the session and its operations. Fails when something may still be at work. The session then closes
   * by itself once that is gone.
   */
  stop(outcome: LocalAgentOutcome, reason: LocalAgentContextCode | null): Promise<void> {
    this.closing ??= this.end(outcome, reason);
    return this.closing;
  }

  publish(reasonCode: LocalAgentContextCode | null, outcome: LocalSessionState['outcome'] = null): void {
    const { sessionId, target } = this.snapshot;
    this.tell({ schemaVersion: 1, sessionId, target, state: this.state, outcome, reasonCode });
  }

  private async end(outcome: LocalAgentOutcome, reason: LocalAgentContextCode | null): Promise<void> {
    this.state = 'stopping';
    this.ending.abort(contextError(reason ?? 'LOCAL_AGENT_CONTEXT_EXPIRED'));
    for (const { cancel } of this.open.values()) cancel();
    this.publishOrNote(reason);
    await Promise.all([...this.open.values()].map(({ noted }) => noted));
    if (this.open.size > 0) {
      this.isOverdue = true;
      this.publishOrNote('LOCAL_AGENT_RESULT_UNKNOWN');
      throw contextError('LOCAL_AGENT_RESULT_UNKNOWN');
    }
    this.close(outcome, reason);
    if (!this.isTold) throw contextError('LOCAL_AGENT_INTERNAL_ERROR');
  }

  private async note({ operationId, settled }: SessionOperation): Promise<void> {
    try {
      this.isUnknown = (await settled) === 'unknown' || this.isUnknown;
      this.open.delete(operationId);
    } catch (error) {
      this.isUnknown = true;
      if (error instanceof UnfinishedNativeRun) void error.gone.then(() => this.release(operationId));
    }
  }

  private release(operationId: string): void {
    this.open.delete(operationId);
    if (this.isOverdue && this.open.size === 0) this.close('unknown', 'LOCAL_AGENT_RESULT_UNKNOWN');
  }

  private close(outcome: LocalAgentOutcome, reason: LocalAgentContextCode | null): void {
    this.state = 'closed';
    this.publishOrNote(reason, this.isUnknown ? 'unknown' : outcome);
  }

  /** Ending a session has to go on even when its state can't be saved, for example on a full disk. */
  private publishOrNote(...state: Parameters<LocalRunSession['publish']>): void {
    try {
      this.publish(...state);
    } catch (error) {
      this.isTold = false;
      console.error('Agent 本机会话状态未能保存。', error);
    }
  }
}
