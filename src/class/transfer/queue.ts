import { setImmediate as nextTurn } from 'node:timers/promises';
import pLimit from 'p-limit';
import { isToldByHistory, TransferError, type TransferErrorCode } from '../../common/transfer_error';
import type { SessionEnd } from '../session_work';
import type { TransferConnection } from './connection';
import type { TransferExecution, TransferOrder } from './execution';
import type { TransferHistory } from './history';
import { normalizeLocalTransferClaimTarget, TargetClaims } from './targets';
import type { TransferDirection, TransferSource, TransferTask, TransferTaskDto } from './types';

/**
 * So many transfers of all connections run together. That limits what is open and in memory, however much is
 * queued.
 */
const AT_ONCE = 5;

const CODE_OF_END: Record<SessionEnd, TransferErrorCode> = {
  closed: 'SFTP_TRANSFER_CANCELED',
  lost: 'SFTP_TRANSFER_DISCONNECTED',
  quit: 'SFTP_TRANSFER_UNKNOWN',
};

/** The scope of targets on this machine; each server has a scope of its own. */
const LOCAL_SCOPE = 'local';

export interface QueuedTransfer extends Omit<TransferOrder, 'rest' | 'report' | 'settled'> {
  /** Makes the execution, where the connection isn't to do that. */
  makeExecution?(order: TransferOrder): TransferExecution;
}

/** What the person has agreed to replace at a target, and when. */
export type LastAnswer = Pick<TransferOrder, 'standing' | 'agreedAt'>;

interface Entry {
  execution: TransferExecution;
  connection: TransferConnection;
  isStopping: boolean;
}

/** Runs the transfers in their turn, and lets only one of them write to each target. */
export class TransferQueue {
  private readonly entries = new Map<string, Entry>();
  /** The answers for transfers that have ended badly, by task id. They aren't stored. */
  private readonly answers = new Map<string, LastAnswer>();
  private readonly claims = new TargetClaims();
  private readonly inTurn = pLimit(AT_ONCE);
  private readonly oneByOne = pLimit(1);

  constructor(
    private readonly history: () => TransferHistory,
    /**
     * Called for a transfer that has lost nothing but its line, once everything is free for its next attempt.
     */
    private readonly onCutOff: (transfer: QueuedTransfer) => void,
  ) {}

  /** Finds a transfer until it has closed all that it had open. */
  find(taskId: string): Readonly<Entry> | undefined {
    return this.entries.get(taskId);
  }

  /** Gives what the person has last agreed to, if an earlier attempt has run since the program started. */
  lastAnswer(taskId: string): LastAnswer | undefined {
    return this.answers.get(taskId);
  }

  /** Forgets a task that no attempt follows. */
  forget(taskId: string): void {
    this.answers.delete(taskId);
  }

  /** Tells whether a transfer writes to this target, or waits for its turn to do so. */
  isTaken(source: TransferSource | undefined, task: Pick<TransferTask, 'direction' | 'targetPath'>): boolean {
    return this.claims.isTaken(scopeAndTarget(source, task));
  }

  /**
   * Stores and queues all of the transfers, or none. Until a transfer is over, no other one may write to its target.
   */
  admit(source: TransferSource, transfers: QueuedTransfer[]): TransferTaskDto[] {
    const claims = this.claims.claim(...transfers.map(({ task }) => scopeAndTarget(source, task)));
    if (!claims) throw new TransferError('SFTP_TRANSFER_BUSY');
    let views: TransferTaskDto[];
    try {
      views = this.history().enqueue(transfers.map(({ task }) => task));
    } catch (error) {
      this.claims.release(claims);
      throw error;
    }
    for (const [index, transfer] of transfers.entries()) this.add(transfer, claims[index] as string);
    return views;
  }

  /** Lists tasks that can't begin now, so that the person can begin them later. */
  keepForLater(tasks: TransferTask[]): void {
    const end = { state: 'failed', phase: 'finished', errorCode: 'SFTP_TRANSFER_NOT_BEGUN' } as const;
    this.history().enqueue(tasks.map((task) => ({ ...task, ...end, endedAt: task.createdAt, termId: null })));
  }

  private add({ makeExecution, ...transfer }: QueuedTransfer, claim: string): void {
    const { task, connection, standing, agreedAt } = transfer;
    const { sourceId, taskId, attempt } = task;
    const order: TransferOrder = {
      ...transfer,
      rest: () => rest(),
      report: (change) => {
        this.history().update({ sourceId, taskId, attempt }, change);
        if (change.state === 'paused') rest();
      },
      settled: (lateEnd) => {
        this.entries.delete(taskId);
        if (execution.task.state === 'completed') this.forget(taskId);
        else this.answers.set(taskId, { standing, agreedAt });
        this.claims.release([claim]);
        if (lateEnd) this.history().tellLate({ sourceId, taskId, attempt }, lateEnd);
        if (execution.isCutOff) this.onCutOff(transfer);
        // A connection that no page shows ends with its last work, and the next attempt holds it by now.
        sayDone();
      },
    };
    const execution =
      makeExecution?.(order) ??
      (task.direction === 'upload' ? connection.send(order) : connection.fetch(order));
    let rest = () => {};
    const resting = new Promise<void>((begin) => {
      rest = begin;
    });
    const entry: Entry = { execution, connection, isStopping: false };
    this.entries.set(taskId, entry);
    const sayDone = connection.startWork((why) => this.stop(entry, CODE_OF_END[why]));
    const takeTurn = () => {
      if (entry.isStopping) return undefined;
      if (connection.isOpen && connection.isSilent) return void queueUpLater();
      // A transfer that rests gives its place to others. Later it goes on beside them.
      return Promise.race([execution.start(), resting]);
    };
    const queueUp = () =>
      (connection.inTurn ?? this.inTurn)(takeTurn).catch((error) => {
        if (!isToldByHistory(error)) {
          console.error('SFTP transfer execution could not persist its result.');
        }
      });
    // Until the server answers, transfers with other servers have the turn.
    const queueUpLater = () => connection.untilReached().then(queueUp, queueUp);
    void queueUp();
  }

  /** Stops all transfers, for when nothing can be recorded any more. */
  stopAll(code: TransferErrorCode): void {
    for (const { execution } of this.entries.values()) execution.cancel(code).catch(() => {});
  }

  /** Cancels all transfers of a connection in one direction. Gives false where there are none. */
  cancel(connectionId: string, direction: TransferDirection): boolean {
    const meant = [...this.entries.values()].filter(
      ({ connection, execution }) => connection.id === connectionId && execution.task.direction === direction,
    );
    // The list tells how each of them ends.
    for (const entry of meant) this.stop(entry, 'SFTP_TRANSFER_CANCELED').catch(() => {});
    return meant.length > 0;
  }

  /**
   * Ends a transfer. Those that still wait for their turn are ended one after the other: thousands at once
   * would hold up all else.
   */
  private async stop(entry: Entry, code: TransferErrorCode): Promise<void> {
    const { execution } = entry;
    if (execution.task.state !== 'queued') return execution.cancel(code);
    entry.isStopping = true;
    await this.oneByOne(async () => {
      await execution.cancel(code);
      await nextTurn();
    });
  }
}

/** Names a target for the claims. A server that has no source yet has no transfers either. */
function scopeAndTarget(
  source: TransferSource | undefined,
  { direction, targetPath }: Pick<TransferTask, 'direction' | 'targetPath'>,
): [scope: string, target: string] {
  return direction === 'upload'
    ? [source?.fingerprint ?? '', targetPath]
    : [LOCAL_SCOPE, normalizeLocalTransferClaimTarget(targetPath)];
}
