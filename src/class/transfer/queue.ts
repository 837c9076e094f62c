import { setImmediate as nextTurn } from 'node:timers/promises';
import pLimit from 'p-limit';
import type { SessionEnd, SftpSession } from '../sftp/session';
import { SftpChunkDownloader } from './chunk_downloader';
import { SftpChunkUploader } from './chunk_uploader';
import { isToldByHistory } from './errors';
import type { TransferExecution, TransferOrder } from './execution';
import type { SftpTransferHistory } from './history';
import { normalizeLocalTransferClaimTarget, SftpTransferClaims } from './targets';
import type { TransferDirection, TransferErrorCode, TransferSource, TransferTask } from './types';

/** Of all sessions together. It bounds what is open and in memory, however much is queued. */
const AT_ONCE = 5;

const CODE_OF_END: Record<SessionEnd, TransferErrorCode> = {
  closed: 'SFTP_TRANSFER_CANCELED',
  lost: 'SFTP_TRANSFER_DISCONNECTED',
  quit: 'SFTP_TRANSFER_UNKNOWN',
};

/** Of this machine; each server has one of its own. */
const LOCAL_SCOPE = 'local';

export interface QueuedTransfer
  extends Pick<TransferOrder, 'session' | 'allowOverwrite' | 'mayRiskOld' | 'checkTarget'> {
  task: TransferTask;
  /** That the target is claimed with. */
  claim: string;
}

interface Entry {
  execution: TransferExecution;
  session: SftpSession;
  claim: string;
  isStopping: boolean;
  isOver: boolean;
  /** The person no longer waits for an end that nobody could confirm. */
  isGivenUp: boolean;
}

/** Runs the transfers in their turn, and keeps every target to one of them. */
export class TransferQueue {
  private readonly entries = new Map<string, Entry>();
  private readonly claims = new SftpTransferClaims();
  private readonly watched = new WeakSet<SftpSession>();
  private readonly inTurn = pLimit(AT_ONCE);
  private readonly oneByOne = pLimit(1);

  constructor(private readonly history: () => SftpTransferHistory) {}

  /** Until it has let go of everything that it had open. */
  find(taskId: string): Readonly<Entry> | undefined {
    return this.entries.get(taskId);
  }

  /** Null when one of them is written to already. */
  claim(direction: TransferDirection, source: TransferSource, targets: string[]): string[] | null {
    if (direction === 'upload') return this.claims.claimMany(source.fingerprint, targets);
    return this.claims.claimMany(
      LOCAL_SCOPE,
      targets.map((target) => normalizeLocalTransferClaimTarget(target)),
    );
  }

  release(claims: string[]): void {
    for (const claim of claims) this.claims.release(claim);
  }

  add({ task, claim, session, allowOverwrite, mayRiskOld, checkTarget }: QueuedTransfer): void {
    const { sourceId, taskId, attempt } = task;
    const Execution = task.direction === 'upload' ? SftpChunkUploader : SftpChunkDownloader;
    const execution: TransferExecution = new Execution({
      task,
      session,
      allowOverwrite,
      mayRiskOld,
      checkTarget,
      report: (change) => void this.history().update({ sourceId, taskId, attempt }, change),
      settled: () => {
        entry.isOver = true;
        this.letGo(entry);
        sayDone();
      },
    });
    const entry: Entry = { execution, session, claim, isStopping: false, isOver: false, isGivenUp: false };
    this.entries.set(taskId, entry);
    const sayDone = session.startWork((why) => this.stop(entry, CODE_OF_END[why]));
    this.watch(session);
    this.inTurn(() => (entry.isStopping ? undefined : execution.start())).catch((error) => {
      if (!isToldByHistory(error)) {
        console.error('SFTP transfer execution could not persist its result.');
      }
    });
  }

  /** Frees the target of an end that nobody could confirm, as soon as nothing can write to it any more. */
  giveUp(taskId: string): void {
    const entry = this.entries.get(taskId);
    if (!entry) return;
    entry.isGivenUp = true;
    this.letGo(entry);
  }

  /** Nothing that they do could be recorded any more. */
  stopAll(code: TransferErrorCode): void {
    for (const { execution } of this.entries.values()) execution.cancel(code).catch(() => {});
  }

  /** Those that wait for their turn end one after the other: thousands at once would hold up all else. */
  private async stop(entry: Entry, code: TransferErrorCode): Promise<void> {
    const { execution } = entry;
    if (execution.task.state !== 'queued') return execution.cancel(code);
    entry.isStopping = true;
    await this.oneByOne(async () => {
      await execution.cancel(code);
      await nextTurn();
    });
  }

  /** Whatever the server still has open ends with the session. */
  private watch(session: SftpSession): void {
    if (this.watched.has(session)) return;
    this.watched.add(session);
    session.ended.addEventListener('abort', () => {
      for (const entry of this.entries.values()) this.letGo(entry);
    });
  }

  private letGo(entry: Entry): void {
    const { execution, session, claim, isOver, isGivenUp } = entry;
    const { taskId } = execution.task;
    const isGone = execution.holds === 'server' && session.ended.aborted;
    const isFree = isOver && (execution.holds === 'nothing' || (isGone && isGivenUp));
    if (!isFree || this.entries.get(taskId) !== entry) return;
    this.entries.delete(taskId);
    this.claims.release(claim);
  }
}
