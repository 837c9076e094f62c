import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { common } from '../../common/common';
import {
  openQueue,
  QUEUE_BYTES,
  type QueueFormat,
  QueueLimitError,
  readAhead,
  type TaskRows,
} from '../storage/task_rows';
import { forgetParts } from './connections';
import { SftpTransferError } from './errors';
import { byWorth, outlivedOf, roomToGrow, sortOutSources } from './retention';
import {
  checkedSource,
  checkedTask,
  isActive,
  isTransferHistory,
  MAX_SOURCES,
  parseSftpTransferState,
  type SftpTransferState,
} from './state';
import type {
  RemovedTransfer,
  TransferErrorCode,
  TransferEvent,
  TransferIdentity,
  TransferSource,
  TransferSourceList,
  TransferTask,
  TransferTaskDto,
  TransferTaskList,
} from './types';

const FORMAT: QueueFormat<SftpTransferState, TransferTask> = {
  name: 'sftpTransfer',
  settings: 'sources',
  tasks: 'tasks',
  idOf: ({ taskId }) => taskId,
  empty: { schemaVersion: 1, revision: 0, sources: [], tasks: [] },
  parseTask: checkedTask,
  parse: parseSftpTransferState,
};

/** Belongs before the history is opened, see `readAhead`. */
export const readTransfersAhead = () => readAhead(FORMAT);

/** Thousands would keep every terminal's keys waiting. */
const REFRESHED_AT_ONCE = 50;

/** Milliseconds after which a disk that took nothing is tried again, so that the person hears when there is room. */
const TRY_AGAIN_AFTER = 5000;

/** What moves says so more often: a transfer that was killed has ended that soon after its last word. */
const LONGEST_SILENCE_MS = 2000;

/** Whom the history tells and asks. */
export interface HistoryOwner {
  publish(event: TransferEvent): void;
  /** Adds what can be done about a task now. */
  decorate(task: Stored): TransferTaskDto;
  /** Sources that open sessions belong to; they are kept without tasks, too. */
  protectedSources(): Iterable<string>;
}

/** Records are replaced and never changed, so they can be handed out as they are. */
type Stored = Readonly<TransferTask>;

interface Change {
  tasks?: Stored[];
  sources?: readonly TransferSource[];
  /** It brings new work, which must leave room for its own end. */
  admits?: boolean;
}

interface Commit {
  revision: number;
  sources: readonly TransferSource[];
  changed: Stored[];
  removed: Stored[];
}

const IDLE = { termId: null, bytesPerSecond: 0 };

/**
 * All transfers of this device, waiting, running and ended. A change is on the disk before anybody hears of
 * it. After a write that failed everything stops, and whoever asks next tries again.
 */
export class SftpTransferHistory {
  private readonly rows: TaskRows<TransferTask>;
  private readonly tasks = new Map<string, Stored>();
  /** Those among them that may be forgotten: few, however many there are, so that each change can look through them. */
  private readonly ended = new Map<string, Stored>();
  private sources: readonly TransferSource[];
  private revision: number;
  private fault: TransferErrorCode | undefined;
  private tryingAgain: NodeJS.Timeout | undefined;

  constructor(private readonly owner: HistoryOwner) {
    const { state, rows } = openStored(owner.publish);
    this.rows = rows;
    this.revision = state.revision;
    this.sources = state.sources;
    for (const task of state.tasks) {
      // Thousands may have ended with one session, which is gone. Nobody else has these records yet.
      if (!isActive(task)) {
        task.termId = null;
        task.bytesPerSecond = 0;
      }
      this.keep(task);
    }
    this.letGo();
  }

  /** A disk that was full may have room again. What was under way then has been stopped. */
  assertHealthy(): void {
    if (!this.fault) return;
    if (this.fault !== 'SFTP_TRANSFER_WRITE_FAILED') throw new SftpTransferError(this.fault);
    const stopped = this.letGo();
    this.fault = undefined;
    this.tell(stopped);
  }

  source(sourceId: string): TransferSource {
    this.assertHealthy();
    const source = this.sources.find((candidate) => candidate.sourceId === sourceId);
    if (!source) throw new SftpTransferError('SFTP_TRANSFER_NOT_FOUND');
    return source;
  }

  /** In the order in which they were made. */
  listSources(connectedTermIds: (sourceId: string) => string[]): TransferSourceList {
    this.assertHealthy();
    const sources = this.sources.map(({ fingerprint: _, ...source }) => ({
      ...source,
      connectedTermIds: connectedTermIds(source.sourceId),
    }));
    return { revision: this.revision, sources };
  }

  /** The newest of a saved host; with a fingerprint, of the very server that the host then meant. */
  findSource(serverId: string, fingerprint?: string): TransferSource | undefined {
    this.assertHealthy();
    return this.sources.findLast(
      (source) =>
        source.serverId === serverId && (fingerprint === undefined || source.fingerprint === fingerprint),
    );
  }

  /** A saved host keeps the source that it has. */
  createSource(input: Pick<TransferSource, 'serverId' | 'kind' | 'label' | 'fingerprint'>): TransferSource {
    this.assertHealthy();
    const known = input.serverId === null ? undefined : this.findSource(input.serverId, input.fingerprint);
    if (known) return known;
    const source = checkedSource({ ...input, sourceId: randomUUID(), createdAt: Date.now() });
    this.save({ sources: [...this.sources, source], admits: true });
    return source;
  }

  /** The newest task comes first; those that were queued together stay in their order. */
  list(sourceId: string): TransferTaskList<Stored[]> {
    this.source(sourceId);
    this.save({});
    return { sourceId, revision: this.revision, tasks: this.tasksOf(sourceId) };
  }

  /** With what can be done about it now. */
  view(task: Stored): TransferTaskDto {
    return this.owner.decorate(task);
  }

  get({ sourceId, taskId, attempt }: TransferIdentity): Stored {
    this.assertHealthy();
    const task = this.tasks.get(taskId);
    if (!task) throw new SftpTransferError('SFTP_TRANSFER_NOT_FOUND');
    if (task.sourceId !== sourceId) throw new SftpTransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
    if (task.attempt !== attempt) throw new SftpTransferError('SFTP_TRANSFER_STALE_ATTEMPT');
    return task;
  }

  /** All of them or none. */
  enqueue(tasks: TransferTask[]): TransferTaskDto[] {
    for (const sourceId of new Set(tasks.map((task) => task.sourceId))) this.source(sourceId);
    return this.save({ tasks, admits: true });
  }

  update(identity: TransferIdentity, change: Partial<TransferTask>): TransferTaskDto {
    const before = this.get(identity);
    const task = { ...before, ...change, updatedAt: Date.now() };
    const [view] = this.save({ tasks: [task], admits: isActive(task) && !isActive(before) });
    return view ?? this.owner.decorate(task);
  }

  /** Tells anew what can be done about each task of a source, as of something newer than what was told before. */
  async refresh(sourceId: string): Promise<void> {
    this.assertHealthy();
    this.save({});
    const all = this.tasksOf(sourceId).map(({ taskId }) => taskId);
    while (all.length > 0) {
      const some = all.splice(0, REFRESHED_AT_ONCE).flatMap((taskId) => this.tasks.get(taskId) ?? []);
      const updatedAt = Date.now();
      this.save({ tasks: some.map((task) => ({ ...task, updatedAt })) });
      if (all.length > 0) await nextTurn();
    }
  }

  /** The same for one task, if it is still there, and how it ended if the person still wants to know. */
  tellLate({ taskId, attempt }: TransferIdentity, end: Partial<TransferTask>): void {
    const task = this.tasks.get(taskId);
    if (task?.attempt !== attempt) return;
    const isAsked = task.state === 'unknown' && task.tracking && end.state !== 'unknown';
    this.save({ tasks: [{ ...task, ...(isAsked && end), updatedAt: Date.now() }] });
  }

  /** Forgets what has ended; touches no file. */
  remove(identity: TransferIdentity): RemovedTransfer {
    const task = this.get(identity);
    if (!isTransferHistory(task)) throw new SftpTransferError('SFTP_TRANSFER_UNSUPPORTED');
    this.commit({ revision: this.revision + 1, sources: this.sources, changed: [], removed: [task] });
    return this.tellRemoved(task);
  }

  /**
   * What was under way when the program ended, or could store nothing, has come to an end that nobody saw. What waited
   * for its turn never began. Gives those that it changed.
   */
  private letGo(): Stored[] {
    const now = Date.now();
    const changed: TransferTask[] = [];
    const idled: TransferTask[] = [];
    let { revision } = this;
    for (const task of this.tasks.values()) {
      if (isActive(task)) {
        const end =
          task.state === 'queued'
            ? ({ state: 'failed', errorCode: 'SFTP_TRANSFER_NOT_BEGUN' } as const)
            : ({ state: 'unknown', errorCode: 'SFTP_TRANSFER_UNKNOWN' } as const);
        revision += 1;
        const endedAt = Math.min(now, task.updatedAt + LONGEST_SILENCE_MS);
        changed.push({ ...task, ...IDLE, ...end, endedAt, updatedAt: now, sequence: revision });
      } else if (task.termId !== null || task.bytesPerSecond !== 0) idled.push({ ...task, ...IDLE });
    }
    this.write({ tasks: changed }, revision);
    // They need no place on the disk for that: the next start finds out by itself that their session is gone.
    for (const task of idled) if (this.tasks.has(task.taskId)) this.keep(task);
    return [...changed, ...idled];
  }

  /** Gives each task its place in the order of changes, stores them, and tells. Gives back those that are kept. */
  private save(change: Change): TransferTaskDto[] {
    const tasks = (change.tasks ?? []).map((task, index) => ({
      ...task,
      sequence: this.revision + 1 + index,
    }));
    const revision = this.revision + tasks.length + (change.sources ? 1 : 0);
    for (const task of this.write({ ...change, tasks }, revision)) this.tellRemoved(task);
    return this.tell(tasks);
  }

  private tell(tasks: Stored[]): TransferTaskDto[] {
    const views: TransferTaskDto[] = [];
    for (const { taskId, sourceId } of tasks) {
      const stored = this.tasks.get(taskId);
      if (!stored) continue;
      const task = this.owner.decorate(stored);
      views.push(task);
      this.owner.publish({ type: 'upsert', sourceId, revision: this.revision, task });
    }
    return views;
  }

  /** Stores a change without what has served its time by then; gives back the latter. */
  private write({ tasks = [], sources = this.sources, admits = false }: Change, revision: number): Stored[] {
    const ended = this.endedAfter(tasks);
    const outlived = outlivedOf(ended);
    const removed = new Map(outlived.map((task) => [task.taskId, task]));
    const stays = ({ taskId }: Stored) => !removed.has(taskId);

    const change = { revision: revision + 1, sources, changed: tasks.filter(stays), removed: outlived };
    let size = this.rows.bytesAfter(toRows(change, this.sources));
    if (admits) size += roomToGrow([...this.tasks.values(), ...tasks]);
    const kept = size > QUEUE_BYTES ? byWorth(ended.filter(stays)) : [];
    while (size > QUEUE_BYTES) {
      const oldest = kept.pop();
      if (!oldest) throw new SftpTransferError('SFTP_TRANSFER_LIMIT');
      size -= Buffer.byteLength(JSON.stringify(oldest)) + 1;
      removed.set(oldest.taskId, oldest);
    }

    const remaining = this.remaining(tasks, removed);
    const keptSources = sortOutSources(sources, this.owner.protectedSources(), remaining);
    if (keptSources.length > MAX_SOURCES) throw new SftpTransferError('SFTP_TRANSFER_LIMIT');
    const drops = removed.size > 0 || keptSources !== sources;
    if (tasks.length > 0 || drops || sources !== this.sources) {
      this.commit({
        revision: drops ? revision + 1 : revision,
        sources: keptSources,
        changed: tasks.filter(stays),
        removed: [...removed.values()],
      });
    }
    return [...removed.values()];
  }

  private endedAfter(changed: Stored[]): Stored[] {
    const ended = new Map(this.ended);
    for (const task of changed) keepIfEnded(ended, task);
    return [...ended.values()];
  }

  /** All that will be there, in no order. */
  private *remaining(changed: Stored[], removed: Map<string, Stored>): Iterable<Stored> {
    for (const tasks of [changed, this.tasks.values()]) {
      for (const task of tasks) if (!removed.has(task.taskId)) yield task;
    }
  }

  private commit(change: Commit): void {
    let changed: TransferTask[];
    try {
      changed = change.changed.map(checkedTask);
    } catch {
      throw this.fail('SFTP_TRANSFER_STATE_INVALID');
    }
    try {
      this.rows.save(toRows({ ...change, changed }, this.sources));
    } catch (error) {
      if (error instanceof QueueLimitError) throw new SftpTransferError('SFTP_TRANSFER_LIMIT');
      if (!this.fault) console.error(error);
      throw this.fail('SFTP_TRANSFER_WRITE_FAILED');
    }
    this.revision = change.revision;
    this.sources = change.sources;
    for (const { taskId } of change.removed) {
      this.tasks.delete(taskId);
      this.ended.delete(taskId);
    }
    for (const task of changed) this.keep(task);
    const completed = changed.filter(({ state }) => state === 'completed');
    const isOver = (taskId: string) => {
      const task = this.tasks.get(taskId);
      if (!task || task.state === 'completed' || task.state === 'canceled') return true;
      // The person has sent it anew since.
      const isLater = ({ endedAt }: Stored) => (endedAt ?? 0) > (task.endedAt ?? 0);
      return !isActive(task) && completed.some((other) => isLater(other) && hasSameTarget(other, task));
    };
    if (
      completed.length > 0 ||
      change.removed.length > 0 ||
      changed.some(({ state }) => state === 'canceled')
    )
      forgetParts(isOver);
  }

  private keep(task: Stored): void {
    this.tasks.set(task.taskId, task);
    keepIfEnded(this.ended, task);
  }

  private fail(errorCode: TransferErrorCode): SftpTransferError {
    const isNews = this.fault !== errorCode;
    this.fault = errorCode;
    if (errorCode === 'SFTP_TRANSFER_WRITE_FAILED') this.tryAgainLater();
    if (isNews)
      this.owner.publish({ type: 'storage-error', sourceId: '', revision: this.revision, errorCode });
    return new SftpTransferError(errorCode);
  }

  private tryAgainLater(): void {
    clearTimeout(this.tryingAgain);
    const tryAgain = () => {
      try {
        this.assertHealthy();
      } catch {
        // That has set the next time.
      }
    };
    this.tryingAgain = setTimeout(tryAgain, TRY_AGAIN_AFTER).unref();
  }

  private tellRemoved({ sourceId, taskId }: Stored): RemovedTransfer {
    const removed = { sourceId, taskId, revision: this.revision };
    this.owner.publish({ type: 'removed', ...removed });
    return removed;
  }

  private tasksOf(sourceId: string): Stored[] {
    return [...this.tasks.values()]
      .filter((task) => task.sourceId === sourceId)
      .sort((a, b) => b.createdAt - a.createdAt);
  }
}

const hasSameTarget = (one: Stored, other: Stored): boolean =>
  one.sourceId === other.sourceId && one.direction === other.direction && one.targetPath === other.targetPath;

function keepIfEnded(ended: Map<string, Stored>, task: Stored): void {
  if (isTransferHistory(task)) ended.set(task.taskId, task);
  else ended.delete(task.taskId);
}

/** The sources are written only when they have changed. */
function toRows({ revision, sources, changed, removed }: Commit, stored?: readonly TransferSource[]) {
  return {
    revision,
    changed,
    removed: removed.map(({ taskId }) => taskId),
    ...(sources !== stored && { settings: sources }),
  };
}

function openStored(tell: HistoryOwner['publish']) {
  try {
    return openQueue(FORMAT);
  } catch (error) {
    if (error instanceof SftpTransferError) throw error;
    console.error(error);
    if (!common.deviceStore) throw new SftpTransferError('SFTP_TRANSFER_FAILED');
    const code = (error as { code?: unknown }).code;
    const isDamaged = typeof code !== 'string' || /^SQLITE_(NOTADB|CORRUPT)/.test(code);
    if (isDamaged) throw new SftpTransferError('SFTP_TRANSFER_STATE_INVALID');
    tell({ type: 'storage-error', sourceId: '', revision: 0, errorCode: 'SFTP_TRANSFER_WRITE_FAILED' });
    throw new SftpTransferError('SFTP_TRANSFER_WRITE_FAILED');
  }
}
