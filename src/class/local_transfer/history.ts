import { LocalTransferError, localTransferErrorCode } from '../../local/transfer_error';
import type {
  LocalTransferAction,
  LocalTransferEvent,
  LocalTransferPreferences,
  LocalTransferTask,
  LocalTransferTaskView,
} from '../../types/local_transfer';
import { type HistoryChange, TaskHistory, type TaskPolicy } from '../storage/task_history';
import { openQueue, type QueueFormat, readAhead } from '../storage/task_rows';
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

const DAY_MS = 86_400_000;

type EventBody<E = LocalTransferEvent> = E extends unknown ? Omit<E, 'deviceId' | 'timestamp'> : never;

/** What the history needs to know from the queue, and whom it notifies. */
export interface HistoryOwner {
  /** Tasks that are still running aren't forgotten. */
  isRunning(taskId: string): boolean;
  view(record: Stored): LocalTransferTaskView;
  publish(event: LocalTransferEvent): void;
  /** Called when nothing can be stored any more, so no task may go on. */
  stopAll(): void;
}

/** Records are replaced and never changed, so they can be handed out as they are. */
export type Stored = Readonly<LocalTransferRecord>;

/** All copies and moves of this device, and its preferences for them. */
export class LocalTransferHistory {
  private readonly history: TaskHistory<Stored, LocalTransferPreferences>;

  constructor(
    private readonly deviceId: string,
    private readonly owner: HistoryOwner,
  ) {
    const { state, rows } = openStored(deviceId);
    const { revision, preferences: settings, records: tasks } = state;
    const policy = policyOf(deviceId, owner, {
      onRecovered: (changed) => this.tellOf(changed),
      onFault: (error, revision) => {
        owner.stopAll();
        this.tell({ type: 'storage-error', revision, errorCode: localTransferErrorCode(error) });
      },
    });
    this.history = new TaskHistory({ rows, revision, settings, tasks }, policy);
  }

  get preferences(): LocalTransferPreferences {
    return { ...this.history.settings };
  }

  get revision(): number {
    return this.history.revision;
  }

  /** Sorted in the order in which they were asked for. */
  all(): Stored[] {
    return this.history.all();
  }

  find({ taskId, attempt }: LocalTransferAction): Stored {
    const record = this.history.find(taskId);
    if (!record) throw new LocalTransferError('LOCAL_TRANSFER_NOT_FOUND');
    if (record.task.attempt !== attempt) throw new LocalTransferError('LOCAL_TRANSFER_STALE_ATTEMPT');
    return record;
  }

  /** Adds a task, or replaces it by a new attempt. */
  put(record: Stored): void {
    this.save({ changed: [record] });
  }

  update(action: LocalTransferAction, change: Partial<LocalTransferTask>): void {
    const record = this.find(action);
    if (change.state) assertLocalTransferTransition(record.task.state, change.state);
    this.save({ changed: [changedRecord(record, change)] });
  }

  /** Whether the record would still have an allowed size after this change. */
  hasRoomFor(action: LocalTransferAction, change: Partial<LocalTransferTask>): boolean {
    return bytesOf(changedRecord(this.find(action), change)) <= LOCAL_TRANSFER_RECORD_BYTES;
  }

  /** Removes a task from the history. No file is touched. */
  remove(action: LocalTransferAction): void {
    this.save({ removed: [this.find(action)] });
  }

  setPreferences(preferences: LocalTransferPreferences): void {
    this.save({ settings: preferences });
  }

  /** Forgets tasks that are old enough. */
  prune(): void {
    this.save({});
  }

  /**
   * Call this when the program quits: the end of running tasks won't be seen any more. The page isn't told,
   * since it is gone by then.
   */
  letGo(): void {
    this.history.letGo();
  }

  /** Stops all tasks until the next start of the program. Gives the error that all later calls get. */
  fail(error: LocalTransferError): Error {
    return this.history.fail(error);
  }

  private save(change: HistoryChange<Stored, LocalTransferPreferences>): void {
    this.history.assertHealthy();
    const before = this.history.revision;
    const { changed, removed } = this.history.save(change);
    removed.forEach(({ task }, index) => {
      const { taskId, attempt, sequence } = task;
      this.tell({ type: 'removed', revision: before + 1 + index, taskId, attempt, sequence: sequence + 1 });
    });
    if (change.settings) {
      this.tell({ type: 'preferences', revision: this.revision, preferences: change.settings });
    }
    this.tellOf(changed);
  }

  private tellOf(records: Stored[]): void {
    const { revision } = this;
    for (const record of records) {
      const { taskId, attempt, sequence } = record.task;
      this.tell({ type: 'upsert', revision, taskId, attempt, sequence, task: this.owner.view(record) });
    }
  }

  private tell(event: EventBody): void {
    this.owner.publish({ ...event, deviceId: this.deviceId, timestamp: Date.now() });
  }
}

/** The values of a task that isn't running. */
export const AT_REST = { bytesPerSecond: 0, remainingSeconds: null, pendingConflict: null } as const;

const changedRecord = (record: Stored, change: Partial<LocalTransferTask>): Stored => ({
  ...record,
  task: { ...record.task, ...change },
});

const formatOf = (deviceId: string): QueueFormat<LocalTransferStoredState, Stored> => ({
  name: 'localTransfer',
  settings: 'preferences',
  tasks: 'records',
  idOf: ({ task }) => task.taskId,
  taskBytes: LOCAL_TRANSFER_RECORD_BYTES,
  empty: EMPTY_STATE,
  parseTask: (record) => parseRecord(record, deviceId),
  parse: parseLocalTransferStoredState,
});

const policyOf = (
  deviceId: string,
  { isRunning }: HistoryOwner,
  handlers: Pick<TaskPolicy<Stored, LocalTransferPreferences>, 'onFault' | 'onRecovered'>,
): TaskPolicy<Stored, LocalTransferPreferences> => ({
  idOf: ({ task }) => task.taskId,
  checked: (record) => parseRecord(record, deviceId),
  numbered: (record) => changedRecord(record, { sequence: record.task.sequence + 1 }),
  cutOff(record) {
    if (!isActive(record)) return undefined;
    const end = { ...AT_REST, state: 'unknown', errorCode: 'LOCAL_TRANSFER_STATE_UNKNOWN' } as const;
    return { ...changedRecord(record, end), resumeVerified: false };
  },
  isEnded: ({ task }) => isLocalTransferHistory(task) && !isRunning(task.taskId),
  isSettled: ({ task }) => task.state === 'completed',
  endOf: ({ task }) => task.endedAt ?? task.createdAt,
  memory: ({ historyDays, maxHistory }) => ({
    keptMs: historyDays * DAY_MS,
    most: maxHistory,
    isCounted: () => true,
  }),
  refusal: (reason) =>
    new LocalTransferError(reason === 'full' ? 'LOCAL_TRANSFER_LIMIT' : 'LOCAL_STATE_WRITE_FAILED'),
  ...handlers,
});

/** Call this before the history is opened, see `readAhead`. */
export const readLocalTransfersAhead = (deviceId: string) => readAhead(formatOf(deviceId));

function openStored(deviceId: string) {
  try {
    return openQueue(formatOf(deviceId));
  } catch {
    // The damaged record is left as it is, for a person to look at. The next call tries again.
    throw new LocalTransferError('LOCAL_STATE_INVALID');
  }
}
