import { QUEUE_BYTES, type QueueChange, QueueLimitError, type TaskRows } from './task_rows';

/** Milliseconds after which a disk that took nothing is tried again, so that the person hears when there is room. */
const TRY_AGAIN_AFTER = 5000;

/** How many ended tasks are remembered, and for how long. */
export interface Memory<Task> {
  /** How long tasks are remembered, in milliseconds. */
  keptMs: number;
  most: number;
  /** Whether a task counts among the `most` that are remembered. */
  isCounted(task: Task): boolean;
}

/** What differs between the kinds of tasks. */
export interface TaskPolicy<Task, Settings> {
  idOf(task: Task): string;
  /** Checks a record. Fails on one that would make the next start refuse them all. */
  checked(task: Task): Task;
  /** Adds the number of the task's newest change, by which the page knows an older record. */
  numbered(task: Task, revision: number): Task;
  /** What becomes of a task that is under way when nobody can see its end; undefined for all others. */
  cutOff(task: Task): Task | undefined;
  /** The task has come to its end, so it may be forgotten. */
  isEnded(task: Task): boolean;
  /** For an ended task: nobody will want to try it again, so it is forgotten ahead of the others. */
  isSettled(task: Task): boolean;
  /** For an ended task: the time from which on it is remembered, in milliseconds since 1970. */
  endOf(task: Task): number;
  memory(settings: Settings): Memory<Task>;
  /**
   * Gives the settings without what none of the tasks needs any more; the same object where nothing changes.
   */
  tidySettings?(settings: Settings, tasks: Iterable<Task>): Settings;
  /** The bytes by which the records of these tasks may still grow until they have ended. */
  roomToGrow?(tasks: Iterable<Task>): number;
  /**
   * The error for a change that can't be stored, because the queue is full or because the disk takes nothing.
   */
  refusal(reason: 'full' | 'not stored'): Error;
  /** Called when nothing can be recorded any more, so that nothing may go on. */
  onFault(error: Error, revision: number): void;
  /** Called when the disk takes something again, with the tasks that have changed meanwhile. */
  onRecovered(changed: Task[]): void;
}

/** A queue as it was left. */
export interface OpenedTasks<Task, Settings> {
  rows: TaskRows<Task>;
  revision: number;
  settings: Settings;
  tasks: Task[];
}

export interface HistoryChange<Task, Settings> {
  /** New tasks go last, the others keep their place. */
  changed?: Task[];
  removed?: Task[];
  settings?: Settings;
  /** The change brings new work, which must leave room for the end of all that is under way. */
  admits?: boolean;
}

export interface StoredChange<Task> {
  /** The changed tasks that are still remembered. */
  changed: Task[];
  /** The removed tasks, with those that had to make room or were remembered long enough. */
  removed: Task[];
}

/**
 * The tasks of one queue, waiting, running and ended. A change is on the disk before anybody hears of it.
 * After a write that failed everything stops, and the next request tries again. Records are replaced and
 * never changed, so they can be handed out as they are.
 */
export class TaskHistory<Task extends object, Settings> {
  private readonly rows: TaskRows<Task>;
  private readonly tasks = new Map<string, Task>();
  /**
   * The ended tasks, which may be forgotten. There are few of them, however many tasks there are, so that
   * each change can look through them.
   */
  private readonly ended = new Map<string, Task>();
  private storedSettings: Settings;
  private storedRevision: number;
  private fault: Error | undefined;
  /** The fault is a disk that took nothing, and may do so again. */
  private mayRecover = false;
  private tryingAgain: NodeJS.Timeout | undefined;

  constructor(
    { rows, revision, settings, tasks }: OpenedTasks<Task, Settings>,
    private readonly policy: TaskPolicy<Task, Settings>,
  ) {
    this.rows = rows;
    this.storedRevision = revision;
    this.storedSettings = settings;
    for (const task of tasks) this.keep(task);
    try {
      this.letGo();
    } catch (error) {
      // While the disk is full, every later request fails and says so.
      if (!this.fault) throw error;
    }
  }

  /** Grows with every change. */
  get revision(): number {
    return this.storedRevision;
  }

  get settings(): Settings {
    this.assertHealthy();
    return this.storedSettings;
  }

  /** All tasks, in the order in which they were made. */
  all(): Task[] {
    this.assertHealthy();
    return [...this.tasks.values()];
  }

  find(taskId: string): Task | undefined {
    this.assertHealthy();
    return this.tasks.get(taskId);
  }

  /**
   * Fails while nothing can be stored. A disk that was full may have room again; the tasks that were under
   * way then have been stopped.
   */
  assertHealthy(): void {
    if (!this.fault) return;
    if (!this.mayRecover) throw this.fault;
    // The settings are written in any case, so that it shows whether there is room.
    const { changed } = this.save({ changed: this.cutOff(), settings: this.storedSettings });
    this.fault = undefined;
    this.mayRecover = false;
    // One task is enough for the page, which then reads all of them.
    this.policy.onRecovered(changed.length > 0 ? changed : this.all().slice(-1));
  }

  /**
   * Stops everything for a fault that more room on the disk doesn't mend. Gives the first fault, which every
   * request then reports.
   */
  fail(error: Error): Error {
    if (!this.fault) {
      this.fault = error;
      this.policy.onFault(error, this.revision);
    }
    return this.fault;
  }

  /** Stores the tasks under way as cut off, since nobody will see how they end. */
  letGo(): StoredChange<Task> {
    return this.save({ changed: this.cutOff() });
  }

  private cutOff(): Task[] {
    return [...this.tasks.values()].flatMap((task) => this.policy.cutOff(task) ?? []);
  }

  /** Stores the whole change, or nothing of it. Tasks that were remembered long enough go with it. */
  save({
    changed = [],
    removed = [],
    settings,
    admits = false,
  }: HistoryChange<Task, Settings>): StoredChange<Task> {
    const { checked, numbered, tidySettings } = this.policy;
    const tasks = changed.map((task, index) => checked(numbered(task, this.revision + 1 + index)));
    const wanted = settings ?? this.storedSettings;
    const gone = new Set(removed);
    for (const task of this.outlived(this.endedAfter(tasks, gone), wanted)) gone.add(task);
    this.makeRoom({ tasks, gone, settings, admits });

    const tidied = tidySettings?.(wanted, this.remaining(tasks, gone)) ?? wanted;
    const newSettings = tidied === wanted ? settings : tidied;
    const steps = tasks.length + gone.size + (newSettings === undefined ? 0 : 1);
    const stored = { changed: tasks.filter((task) => !gone.has(task)), removed: [...gone] };
    if (steps === 0) return stored;
    const revision = this.revision + steps;
    this.write(this.toRows(revision, stored, newSettings));
    this.storedRevision = revision;
    this.storedSettings = tidied;
    for (const task of stored.removed) {
      this.tasks.delete(this.policy.idOf(task));
      this.ended.delete(this.policy.idOf(task));
    }
    for (const task of stored.changed) this.keep(task);
    return stored;
  }

  /** The ended tasks that are no longer remembered. */
  private outlived(ended: Task[], settings: Settings): Task[] {
    const { keptMs, most, isCounted } = this.policy.memory(settings);
    const since = Date.now() - keptMs;
    const counted = ended.filter(isCounted);
    const surplus = new Set(counted.length > most ? this.byWorth(counted).slice(most) : undefined);
    return ended.filter((task) => this.policy.endOf(task) < since || surplus.has(task));
  }

  /** Adds ended tasks to those that are gone until there is room for the rest. */
  private makeRoom(change: { tasks: Task[]; gone: Set<Task>; settings?: Settings; admits: boolean }): void {
    const { tasks, gone, settings, admits } = change;
    const { roomToGrow, refusal } = this.policy;
    const stored = { changed: tasks.filter((task) => !gone.has(task)), removed: [...gone] };
    let size = this.rows.bytesAfter(this.toRows(Number.MAX_SAFE_INTEGER, stored, settings));
    if (admits && roomToGrow) size += roomToGrow(this.remaining(tasks, gone));
    if (size <= QUEUE_BYTES) return;
    const ended = this.byWorth(this.endedAfter(tasks, gone));
    while (size > QUEUE_BYTES) {
      const last = ended.pop();
      if (!last) throw refusal('full');
      size -= Buffer.byteLength(JSON.stringify(last)) + 1;
      gone.add(last);
    }
  }

  /** Tasks that ended badly come first, then the others, each from the newest on. */
  private byWorth(ended: Task[]): Task[] {
    const { isSettled, endOf } = this.policy;
    return ended.toSorted((a, b) => Number(isSettled(a)) - Number(isSettled(b)) || endOf(b) - endOf(a));
  }

  private endedAfter(changed: Task[], gone: ReadonlySet<Task>): Task[] {
    const ended = new Map(this.ended);
    for (const task of changed) this.keepIfEnded(ended, task);
    return [...ended.values()].filter((task) => !gone.has(task));
  }

  /** All tasks that will be there after a change, in no order. */
  private *remaining(changed: Task[], gone: ReadonlySet<Task>): Iterable<Task> {
    const { idOf } = this.policy;
    const replaced = new Set(changed.map(idOf));
    for (const task of changed) if (!gone.has(task)) yield task;
    for (const [taskId, task] of this.tasks) if (!replaced.has(taskId) && !gone.has(task)) yield task;
  }

  private toRows(revision: number, { changed, removed }: StoredChange<Task>, settings?: Settings) {
    const change: QueueChange<Task> = { revision, changed, removed: removed.map(this.policy.idOf) };
    return settings === undefined ? change : { ...change, settings };
  }

  private write(change: QueueChange<Task>): void {
    try {
      this.rows.save(change);
    } catch (error) {
      if (error instanceof QueueLimitError) throw this.policy.refusal('full');
      if (!this.fault) {
        console.error(error);
        this.mayRecover = true;
      }
      this.tryAgainLater();
      throw this.fail(this.policy.refusal('not stored'));
    }
  }

  private tryAgainLater(): void {
    clearTimeout(this.tryingAgain);
    const tryAgain = () => {
      try {
        this.assertHealthy();
      } catch {
        // The attempt has planned the next one itself.
      }
    };
    this.tryingAgain = setTimeout(tryAgain, TRY_AGAIN_AFTER).unref();
  }

  private keep(task: Task): void {
    this.tasks.set(this.policy.idOf(task), task);
    this.keepIfEnded(this.ended, task);
  }

  private keepIfEnded(ended: Map<string, Task>, task: Task): void {
    if (this.policy.isEnded(task)) ended.set(this.policy.idOf(task), task);
    else ended.delete(this.policy.idOf(task));
  }
}
