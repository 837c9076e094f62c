import type {
  LocalTransferAction,
  LocalTransferEvent,
  LocalTransferPreferences,
  LocalTransferTask,
  LocalTransferTaskView,
} from '../../types/local_transfer';
import { openQueue, type QueueFormat, QueueLimitError, readAhead, type TaskRows } from '../storage/task_rows';
import {
  assertLocalTransferTransition,
  bytesOf,
  EMPTY_STATE,
  isActive,
  isLocalTransferHistory,
  LOCAL_TRANSFER_RECORD_BYTES,
  type LocalTransferRecord,
  type LocalTransferStoredState,
  parseLocalTransferStoredState,
  parseRecord,
} from './state';
import { LocalTransferError } from './transfer_error';

const DAY_MS = 86_400_000;

type EventBody<E = LocalTransferEvent> = E extends unknown ? Omit<E, 'deviceId' | 'timestamp'> : never;

/** Whom the history asks and tells. */
export interface HistoryOwner {
  /** A task that still runs isn't forgotten. */
  isRunning(taskId: string): boolean;
  view(record: Stored): LocalTransferTaskView;
  publish(event: LocalTransferEvent): void;
  /** Nothing can be written any more; answers what everybody fails with from now on. */
  fail(error: LocalTransferError): LocalTransferError;
}

/** Records are replaced and never changed, so they can be handed out as they are. */
export type Stored = Readonly<LocalTransferRecord>;

interface Change {
  changed?: Stored[];
  removed?: Stored[];
  preferences?: LocalTransferPreferences;
}

/** All copies of this device, waiting, running and ended. A change is on the disk before anybody hears of it. */
export class LocalTransferHistory {
  private readonly rows: TaskRows<LocalTransferRecord>;
  private readonly records: Map<string, Stored>;
  private storedPreferences: LocalTransferPreferences;
  private storedRevision: number;

  constructor(
    private readonly deviceId: string,
    private readonly owner: HistoryOwner,
  ) {
    const { state, rows } = openStored(deviceId);
    this.rows = rows;
    this.records = new Map(state.records.map((record) => [record.task.taskId, record]));
    this.storedPreferences = state.preferences;
    this.storedRevision = state.revision;
    this.letGo();
  }

  get preferences(): LocalTransferPreferences {
    return { ...this.storedPreferences };
  }

  get revision(): number {
    return this.storedRevision;
  }

  /** In the order in which they were asked for. */
  all(): Stored[] {
    return [...this.records.values()];
  }

  find({ taskId, attempt }: LocalTransferAction): Stored {
    const record = this.records.get(taskId);
    if (!record) throw new LocalTransferError('LOCAL_TRANSFER_NOT_FOUND');
    if (record.task.attempt !== attempt) throw new LocalTransferError('LOCAL_TRANSFER_STALE_ATTEMPT');
    return record;
  }

  /** A new task, or a new attempt in the place of the last. */
  put(record: Stored): void {
    this.save({ changed: [record] });
  }

  update(action: LocalTransferAction, change: Partial<LocalTransferTask>): void {
    const record = this.find(action);
    if (change.state) assertLocalTransferTransition(record.task.state, change.state);
    this.save({ changed: [changedRecord(record, change)] });
  }

  /** Whether the record would still fit with a change. */
  hasRoomFor(action: LocalTransferAction, change: Partial<LocalTransferTask>): boolean {
    return bytesOf(changedRecord(this.find(action), change)) <= LOCAL_TRANSFER_RECORD_BYTES;
  }

  /** Forgets a task, and touches no file. */
  remove(action: LocalTransferAction): void {
    this.save({ removed: [this.find(action)] });
  }

  setPreferences(preferences: LocalTransferPreferences): void {
    this.save({ preferences });
  }

  /** Forgets what has served its time. */
  prune(): void {
    if (this.sortOut(this.records, this.storedPreferences).outlived.length > 0) this.save({});
  }

  /** Nobody will see how that ends which is under way. Tells nobody, since nobody listens before or after. */
  letGo(): void {
    const changed = this.all()
      .filter(isActive)
      .map((record) => ({
        ...changedRecord(record, { ...AT_REST, state: 'unknown', errorCode: 'LOCAL_TRANSFER_STATE_UNKNOWN' }),
        resumeVerified: false,
      }));
    this.write({ changed }, 1);
  }

  private save(change: Change): void {
    const { changed = [], preferences } = change;
    const before = this.storedRevision;
    const removed = this.write(change, changed.length > 0 || preferences ? 1 : 0);
    removed.forEach(({ task }, index) => {
      const { taskId, attempt, sequence } = task;
      this.tell({ type: 'removed', revision: before + 1 + index, taskId, attempt, sequence: sequence + 1 });
    });
    const revision = this.storedRevision;
    if (preferences) this.tell({ type: 'preferences', revision, preferences });
    this.tellOf(changed);
  }

  /** For those who have missed what became of their tasks. */
  tellAll(): void {
    this.tellOf(this.all());
  }

  private tellOf(records: Stored[]): void {
    const revision = this.storedRevision;
    for (const { task } of records) {
      const { taskId, attempt, sequence } = task;
      const kept = this.records.get(taskId);
      if (kept)
        this.tell({ type: 'upsert', revision, taskId, attempt, sequence, task: this.owner.view(kept) });
    }
  }

  /** Stores a change without what has served its time by then; answers all that is gone, in its order. */
  private write({ changed = [], removed = [], preferences }: Change, ownRevisions: number): Stored[] {
    const next = new Map(this.records);
    for (const record of changed) next.set(record.task.taskId, parseRecord(record, this.deviceId));
    for (const { task } of removed) next.delete(task.taskId);
    const { kept, outlived } = this.sortOut(next, preferences ?? this.storedPreferences);
    for (const { task } of outlived) next.delete(task.taskId);
    for (;;) {
      const gone = this.all().filter(({ task }) => !next.has(task.taskId));
      const revision = this.storedRevision + gone.length + ownRevisions;
      try {
        this.rows.save({
          revision,
          changed: changed.filter(({ task }) => next.has(task.taskId)),
          removed: gone.map(({ task }) => task.taskId),
          ...(preferences && { settings: preferences }),
        });
      } catch (error) {
        if (!(error instanceof QueueLimitError))
          throw this.owner.fail(new LocalTransferError('LOCAL_STATE_WRITE_FAILED'));
        // What has ended makes room for what is to come.
        const oldest = kept.pop();
        if (!oldest) throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
        next.delete(oldest.task.taskId);
        continue;
      }
      this.storedRevision = revision;
      if (preferences) this.storedPreferences = preferences;
      for (const { task } of gone) this.records.delete(task.taskId);
      for (const record of changed) {
        const kept = next.get(record.task.taskId);
        if (kept) this.records.set(record.task.taskId, kept);
      }
      return gone;
    }
  }

  /** The ended ones: the last of `kept` go first, which are the completed ones, from the oldest on. */
  private sortOut(
    records: ReadonlyMap<string, Stored>,
    { historyDays, maxHistory }: LocalTransferPreferences,
  ): { kept: Stored[]; outlived: Stored[] } {
    const since = Date.now() - historyDays * DAY_MS;
    const ended = [...records.values()].filter(
      ({ task }) => isLocalTransferHistory(task) && !this.owner.isRunning(task.taskId),
    );
    const kept = ended
      .toReversed()
      .sort((a, b) => Number(isDone(a)) - Number(isDone(b)) || endOf(b) - endOf(a))
      .slice(0, maxHistory)
      .filter((record) => endOf(record) >= since);
    if (kept.length === ended.length) return { kept, outlived: [] };
    const isKept = new Set(kept);
    return { kept, outlived: ended.filter((record) => !isKept.has(record)) };
  }

  private tell(event: EventBody): void {
    this.owner.publish({ ...event, deviceId: this.deviceId, timestamp: Date.now() });
  }
}

/** A task in which nothing moves. */
export const AT_REST = { bytesPerSecond: 0, remainingSeconds: null, pendingConflict: null } as const;

const isDone = ({ task }: Stored) => task.state === 'completed';
const endOf = ({ task }: Stored) => task.endedAt ?? task.createdAt;

function changedRecord(record: Stored, change: Partial<LocalTransferTask>): LocalTransferRecord {
  return { ...record, task: { ...record.task, ...change, sequence: record.task.sequence + 1 } };
}

const formatOf = (deviceId: string): QueueFormat<LocalTransferStoredState, LocalTransferRecord> => ({
  name: 'localTransfer',
  settings: 'preferences',
  tasks: 'records',
  idOf: ({ task }) => task.taskId,
  taskBytes: LOCAL_TRANSFER_RECORD_BYTES,
  empty: EMPTY_STATE,
  parseTask: (record) => parseRecord(record, deviceId),
  parse: parseLocalTransferStoredState,
});

/** Belongs before the history is opened, see `readAhead`. */
export const readLocalTransfersAhead = (deviceId: string) => readAhead(formatOf(deviceId));

function openStored(deviceId: string) {
  try {
    return openQueue(formatOf(deviceId));
  } catch {
    // Left as it is, for a person to look at; the next call tries again.
    throw new LocalTransferError('LOCAL_STATE_INVALID');
  }
}
