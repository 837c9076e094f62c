import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { common } from '../../common/common';
import { TransferError, type TransferErrorCode, transferErrorCode } from '../../common/transfer_error';
import { type HistoryChange, type StoredChange, TaskHistory, type TaskPolicy } from '../storage/task_history';
import { openQueue, type QueueFormat, readAhead } from '../storage/task_rows';
import { forgetArrived } from './arrived_files';
import { forgetParts } from './connections';
import { KEPT_MS, MAX_SETTLED, roomToGrow, tidySources } from './retention';
import {
  checkedSource,
  checkedTask,
  isActive,
  isTransferHistory,
  parseSftpTransferState,
  type SftpTransferState,
} from './state';
import type {
  RemovedTransfer,
  TransferEvent,
  TransferIdentity,
  TransferSource,
  TransferSourceList,
  TransferTask,
  TransferTaskDto,
  TransferTaskList,
} from './types';

/** Records are replaced and never changed, so they can be handed out as they are. */
type Stored = Readonly<TransferTask>;
type Sources = readonly TransferSource[];

const IDLE = { termId: null, bytesPerSecond: 0 };

const FORMAT: QueueFormat<SftpTransferState, Stored> = {
  name: 'sftpTransfer',
  settings: 'sources',
  tasks: 'tasks',
  idOf: ({ taskId }) => taskId,
  empty: { schemaVersion: 1, revision: 0, sources: [], tasks: [] },
  parseTask(record) {
    const task = checkedTask(record);
    // The session of a task that had ended is gone by now.
    return isActive(task) ? task : { ...task, ...IDLE };
  },
  parse: parseSftpTransferState,
};

/** Reads the history little by little. Call this before the history is opened, see `readAhead`. */
export const readTransfersAhead = () => readAhead(FORMAT);

/** So many tasks are told of at once: thousands would keep every terminal's keys waiting. */
const REFRESHED_AT_ONCE = 50;

/**
 * A transfer that moves reports more often than this. So a transfer that was killed has ended within this
 * time after its last report.
 */
const LONGEST_SILENCE_MS = 2000;

/** What the history needs of the module that it belongs to. */
export interface HistoryOwner {
  publish(event: TransferEvent): void;
  /** Adds to a record what can be done about the task now. */
  decorate(task: Stored): TransferTaskDto;
  /** The ids of sources that open sessions belong to. They are kept without tasks, too. */
  protectedSources(): Iterable<string>;
}

/** All uploads and downloads of this device, and the servers that they belong to. */
export class TransferHistory {
  private readonly history: TaskHistory<Stored, Sources>;

  constructor(private readonly owner: HistoryOwner) {
    this.history = openStored(owner, (changed) => this.tell({ changed, removed: [] }));
  }

  source(sourceId: string): TransferSource {
    const source = this.history.settings.find((candidate) => candidate.sourceId === sourceId);
    if (!source) throw new TransferError('SFTP_TRANSFER_NOT_FOUND');
    return source;
  }

  /** The sources in the order in which they were made. */
  listSources(connectedTermIds: (sourceId: string) => string[]): TransferSourceList {
    const sources = this.history.settings.map(({ fingerprint: _, ...source }) => ({
      ...source,
      connectedTermIds: connectedTermIds(source.sourceId),
    }));
    return { revision: this.history.revision, sources };
  }

  /** The newest source of a saved host; with a fingerprint, the one of the very server that the host led to. */
  findSource(serverId: string, fingerprint?: string): TransferSource | undefined {
    return this.history.settings.findLast(
      (source) =>
        source.serverId === serverId && (fingerprint === undefined || source.fingerprint === fingerprint),
    );
  }

  /** Makes a source. A saved host keeps the one that it has. */
  createSource(input: Pick<TransferSource, 'serverId' | 'kind' | 'label' | 'fingerprint'>): TransferSource {
    const known = input.serverId === null ? undefined : this.findSource(input.serverId, input.fingerprint);
    if (known) return known;
    const source = checkedSource({ ...input, sourceId: randomUUID(), createdAt: Date.now() });
    this.save({ settings: [...this.history.settings, source], admits: true });
    return source;
  }

  /** Lists the newest task first; those that were queued together stay in their order. */
  list(sourceId: string): TransferTaskList<Stored[]> {
    this.source(sourceId);
    this.save({});
    return { sourceId, revision: this.history.revision, tasks: this.tasksOf(sourceId) };
  }

  /** Gives the task's record, with what can be done about the task now. */
  view(task: Stored): TransferTaskDto {
    return this.owner.decorate(task);
  }

  get({ sourceId, taskId, attempt }: TransferIdentity): Stored {
    const task = this.history.find(taskId);
    if (!task) throw new TransferError('SFTP_TRANSFER_NOT_FOUND');
    if (task.sourceId !== sourceId) throw new TransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
    if (task.attempt !== attempt) throw new TransferError('SFTP_TRANSFER_STALE_ATTEMPT');
    return task;
  }

  /** Stores all of the tasks or, where that fails, none. */
  enqueue(tasks: TransferTask[]): TransferTaskDto[] {
    for (const sourceId of new Set(tasks.map((task) => task.sourceId))) this.source(sourceId);
    return this.save({ changed: tasks, admits: true });
  }

  update(identity: TransferIdentity, change: Partial<TransferTask>): TransferTaskDto {
    const before = this.get(identity);
    const task = { ...before, ...change, updatedAt: Date.now() };
    const [view] = this.save({ changed: [task], admits: isActive(task) && !isActive(before) });
    return view ?? this.owner.decorate(task);
  }

  /**
   * Tells the page anew what can be done about each task of a source. Each task is stored as changed, or the
   * page would pass over it.
   */
  async refresh(sourceId: string): Promise<void> {
    this.save({});
    const all = this.tasksOf(sourceId).map(({ taskId }) => taskId);
    while (all.length > 0) {
      const some = all.splice(0, REFRESHED_AT_ONCE).flatMap((taskId) => this.history.find(taskId) ?? []);
      const updatedAt = Date.now();
      this.save({ changed: some.map((task) => ({ ...task, updatedAt })) });
      if (all.length > 0) await nextTurn();
    }
  }

  /** Tells of a task whose files are closed only now, and how it really ended if the person still wants to know. */
  tellLate({ taskId, attempt }: TransferIdentity, end: Partial<TransferTask>): void {
    const task = this.history.find(taskId);
    if (task?.attempt !== attempt) return;
    const isAsked = task.state === 'unknown' && task.tracking && end.state !== 'unknown';
    this.save({ changed: [{ ...task, ...(isAsked && end), updatedAt: Date.now() }] });
  }

  /** Forgets a task that has ended, and touches no file. */
  remove(identity: TransferIdentity): RemovedTransfer {
    const task = this.get(identity);
    if (!isTransferHistory(task)) throw new TransferError('SFTP_TRANSFER_UNSUPPORTED');
    this.save({ removed: [task] });
    return this.removed(task);
  }

  private save(change: HistoryChange<Stored, Sources>): TransferTaskDto[] {
    this.history.assertHealthy();
    try {
      return this.tell(this.history.save(change));
    } catch (error) {
      // A record that contradicts itself is a mistake of this program, which would lose what follows, too.
      const isMistake = error instanceof TransferError && error.code === 'SFTP_TRANSFER_STATE_INVALID';
      throw isMistake ? this.history.fail(error) : error;
    }
  }

  /** Tells the page of a change, and gives the changed tasks as the page sees them. */
  private tell({ changed, removed }: StoredChange<Stored>): TransferTaskDto[] {
    const completed = changed.filter(({ state }) => state === 'completed');
    if (completed.length > 0 || removed.length > 0 || changed.some(({ state }) => state === 'canceled'))
      forgetParts((taskId) => this.isDone(taskId, completed));
    for (const task of removed) {
      forgetArrived(task.taskId);
      this.owner.publish({ type: 'removed', ...this.removed(task) });
    }
    const { revision } = this.history;
    return changed.map((stored) => {
      const task = this.owner.decorate(stored);
      this.owner.publish({ type: 'upsert', sourceId: task.sourceId, revision, task });
      return task;
    });
  }

  private removed({ sourceId, taskId }: Stored): RemovedTransfer {
    return { sourceId, taskId, revision: this.history.revision };
  }

  /**
   * Tells whether no attempt at the task follows. That is also so when the person has sent the same file anew
   * since, as one of these `completed`.
   */
  private isDone(taskId: string, completed: Stored[]): boolean {
    const task = this.history.find(taskId);
    if (!task || task.state === 'completed' || task.state === 'canceled') return true;
    const isLater = ({ endedAt }: Stored) => (endedAt ?? 0) > (task.endedAt ?? 0);
    return !isActive(task) && completed.some((other) => isLater(other) && hasSameTarget(other, task));
  }

  private tasksOf(sourceId: string): Stored[] {
    return this.history
      .all()
      .filter((task) => task.sourceId === sourceId)
      .sort((a, b) => b.createdAt - a.createdAt);
  }
}

const hasSameTarget = (one: Stored, other: Stored): boolean =>
  one.sourceId === other.sourceId && one.direction === other.direction && one.targetPath === other.targetPath;

const isSettled = ({ state }: Stored) => state === 'completed' || state === 'canceled';

const policyOf = (
  { publish, protectedSources }: HistoryOwner,
  onRecovered: (changed: Stored[]) => void,
): TaskPolicy<Stored, Sources> => ({
  idOf: FORMAT.idOf,
  checked: checkedTask,
  numbered: (task, revision) => ({ ...task, sequence: revision }),
  /** A task that waited for its turn never began, so its end is known. */
  cutOff(task) {
    if (!isActive(task)) return undefined;
    const end =
      task.state === 'queued'
        ? ({ state: 'failed', errorCode: 'SFTP_TRANSFER_NOT_BEGUN' } as const)
        : ({ state: 'unknown', errorCode: 'SFTP_TRANSFER_UNKNOWN' } as const);
    const now = Date.now();
    const endedAt = Math.min(now, task.updatedAt + LONGEST_SILENCE_MS);
    return { ...task, ...IDLE, ...end, endedAt, updatedAt: now };
  },
  isEnded: isTransferHistory,
  isSettled,
  // The end of a task that nobody could confirm is the time at which it was given up.
  endOf: ({ state, updatedAt, endedAt }) => (state === 'unknown' ? updatedAt : (endedAt ?? 0)),
  // Tasks that ended badly stay, so that they can be sent again.
  memory: () => ({ keptMs: KEPT_MS, most: MAX_SETTLED, isCounted: isSettled }),
  tidySettings: (sources, tasks) => tidySources(sources, protectedSources(), tasks),
  roomToGrow,
  refusal: (reason) =>
    new TransferError(reason === 'full' ? 'SFTP_TRANSFER_LIMIT' : 'SFTP_TRANSFER_WRITE_FAILED'),
  onFault: (error, revision) =>
    publish({ type: 'storage-error', sourceId: '', revision, errorCode: transferErrorCode(error) }),
  onRecovered,
});

function openStored(
  owner: HistoryOwner,
  onRecovered: (changed: Stored[]) => void,
): TaskHistory<Stored, Sources> {
  try {
    const { state, rows } = openQueue(FORMAT);
    const { revision, sources, tasks } = state;
    return new TaskHistory({ rows, revision, settings: sources, tasks }, policyOf(owner, onRecovered));
  } catch (error) {
    if (error instanceof TransferError) throw error;
    console.error(error);
    if (!common.deviceStore) throw new TransferError('SFTP_TRANSFER_DEVICE_STATE_INVALID');
    const code = (error as { code?: unknown }).code;
    const isDamaged = typeof code !== 'string' || /^SQLITE_(NOTADB|CORRUPT)/.test(code);
    if (isDamaged) throw new TransferError('SFTP_TRANSFER_STATE_INVALID');
    const errorCode: TransferErrorCode = 'SFTP_TRANSFER_WRITE_FAILED';
    owner.publish({ type: 'storage-error', sourceId: '', revision: 0, errorCode });
    throw new TransferError(errorCode);
  }
}
