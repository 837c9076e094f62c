import { randomUUID } from 'node:crypto';
import { LocalTransferError } from '../../local/transfer_error';
import type { LocalTransferAnswer, LocalTransferQuestion } from '../../native/transfer/messages';
import type {
  LocalTransferAction,
  LocalTransferConflict,
  LocalTransferProgress,
  LocalTransferTask,
} from '../../types/local_transfer';

/** The progress of a running copy is stored at most this often; after a pause it is stored at once. */
const STORE_MS = 100;

/** How a run reads and changes the record of its task. */
export interface RunRecord {
  read(): Readonly<LocalTransferTask>;
  update(change: Partial<LocalTransferTask>): void;
  hasRoomFor(progress: LocalTransferProgress): boolean;
  /** Called when progress couldn't be stored in the background. */
  lost(error: unknown): void;
}

/** One attempt at a task, from its start until nothing of it is open any more. */
export class LocalTransferRun {
  readonly #controller = new AbortController();
  #progress: LocalTransferProgress | null = null;
  #timer: NodeJS.Timeout | undefined;
  #nextStore = 0;
  #question: { conflictId: string; answer(decision: LocalTransferAnswer): void; fail(): void } | null = null;
  #isSealed = false;
  /** True when the process only exists because a network share that has gone holds it. */
  isStuck = false;
  /** Settles when the run is over; it never rejects. */
  done: Promise<void> = Promise.resolve();

  constructor(
    readonly action: LocalTransferAction,
    private readonly record: RunRecord,
  ) {}

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  /** True when the run may no longer change its task. */
  get isSealed(): boolean {
    return this.#isSealed;
  }

  stop(): void {
    this.#question?.fail();
    this.#controller.abort(canceled());
  }

  seal(): void {
    this.#isSealed = true;
    clearTimeout(this.#timer);
    this.stop();
  }

  report(progress: LocalTransferProgress): void {
    if (this.#isSealed) throw canceled();
    if (!this.record.hasRoomFor(progress)) throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
    const { partialFiles } = this.record.read();
    // New partial files are stored at once, so that they are known if the program is killed.
    const isUrgent = progress.partialFiles.some((path) => !partialFiles.includes(path));
    this.#progress = progress;
    if (isUrgent || Date.now() >= this.#nextStore) this.store();
    else this.#timer ??= setTimeout(() => this.#storeLate(), STORE_MS).unref();
  }

  /** Stores the progress that was reported since the last time. */
  store(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const progress = this.#progress;
    if (!progress) return;
    this.#progress = null;
    const now = Date.now();
    this.record.update({ ...progress, ...paceOf(this.record.read(), progress, now), lastConfirmedAt: now });
    this.#nextStore = now + STORE_MS;
  }

  /** Asks the person, and waits for the answer, however long that takes. */
  ask(question: LocalTransferQuestion): Promise<LocalTransferAnswer> {
    this.store();
    this.signal.throwIfAborted();
    const conflict: LocalTransferConflict = { ...question, conflictId: randomUUID() };
    this.record.update({ pendingConflict: conflict });
    return new Promise((resolve, reject) => {
      this.#question = {
        conflictId: conflict.conflictId,
        answer: resolve,
        fail: () => reject(canceled()),
      };
    });
  }

  get isAsking(): boolean {
    return this.#question !== null;
  }

  /** Whether this question is waiting for an answer. */
  isAsked(conflictId: string): boolean {
    return !this.signal.aborted && this.#question?.conflictId === conflictId;
  }

  answer(decision: LocalTransferAnswer): void {
    this.record.update({ pendingConflict: null });
    this.#question?.answer(decision);
    this.#question = null;
  }

  #storeLate(): void {
    try {
      this.store();
    } catch (error) {
      this.record.lost(error);
    }
  }
}

const canceled = () => new LocalTransferError('LOCAL_OPERATION_CANCELED');

/** The speed since the last progress, and the time that is left at that speed. */
function paceOf(task: Readonly<LocalTransferTask>, progress: LocalTransferProgress, now: number) {
  const elapsed = Math.max(1, now - (task.lastConfirmedAt ?? task.startedAt ?? now));
  const bytesPerSecond = Math.floor(((progress.completedBytes - task.completedBytes) * 1000) / elapsed);
  const left = progress.totalBytes === null ? null : progress.totalBytes - progress.completedBytes;
  return {
    bytesPerSecond,
    remainingSeconds: left === null || bytesPerSecond <= 0 ? null : Math.ceil(left / bytesPerSecond),
  };
}
