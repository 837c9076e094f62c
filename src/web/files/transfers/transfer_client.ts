import { shallowReactive } from 'vue';
import type { ServiceResult } from '../../../types/service_result';
import { codeOf } from '../../failure';
import { readAgain } from '../../read_again';

/** Tells which of two records of a task is newer. */
interface Version {
  /** Rises with each retry. */
  attempt: number;
  /** Rises with every change of the attempt. */
  sequence: number;
}

export interface LiveTask extends Version {
  taskId: string;
  state: string;
}

/**
 * The newest version that is known of a task. Removed tasks keep theirs, so that late events don't bring them
 * back.
 */
interface Mark extends Version {
  /** The revision of the whole list when this version was told; -1 where it is unknown. */
  revision: number;
  removed: boolean;
}

/**
 * Many small files cause a hundred events a second. The page draws them together, after this many
 * milliseconds.
 */
const DRAW_AFTER = 100;

/** Above 0 when `one` is newer. */
function compare(one: Version, other: Version): number {
  return one.attempt - other.attempt || one.sequence - other.sequence;
}

export type TransferActionKey =
  | 'pause'
  | 'resume'
  | 'cancel'
  | 'retry'
  | 'probe'
  | 'stopTracking'
  | 'clear'
  | 'revealSource'
  | 'revealTarget'
  | 'resolveConflict';

interface TransferState<Task, Action> {
  /** The id of the server or device whose tasks these are. Null until it is known. */
  ownerId: string | null;
  tasks: readonly Task[];
  /** Whether a list has come. Only then does an empty one mean that there are no tasks. */
  loaded: boolean;
  loading: boolean;
  /** `error` is the error code of the list; `taskErrors` has those of each task's last action, by its id. */
  error: string | null;
  taskErrors: Map<string, string>;
  /** The running action of each task, by the task's id. A task has one at a time. */
  pending: Map<string, Action>;
}

/**
 * A list of transfers that keeps itself up to date while somebody holds it. Lists, events and answers come in
 * any order: what counts is the version that each carries, never when it came.
 */
export abstract class TransferClient<Task extends LiveTask, Action extends TransferActionKey> {
  readonly state: TransferState<Task, Action> = shallowReactive({
    ownerId: null,
    tasks: [],
    loaded: false,
    loading: false,
    error: null,
    taskErrors: shallowReactive(new Map()),
    pending: shallowReactive(new Map()),
  });

  private holders = 0;
  /** Aborted when the last holder lets go, since nobody wants the answers that are still to come. */
  private holding: AbortController | undefined;
  private stopListening: (() => void) | undefined;
  /** Loads the list for the present holders. */
  private readList: () => Promise<void> = async () => {};
  /** The revision of the last list. */
  private revision = -1;
  private readonly tasks = new Map<string, Task>();
  private readonly marks = new Map<string, Mark>();
  private drawTimer: ReturnType<typeof setTimeout> | undefined;

  /** The error code for failures that have none of their own. */
  protected abstract readonly generalCode: string;
  /** Listens to events. Gives the function that stops it. */
  protected abstract listen(): () => void;
  /** Loads a list and takes it over. A failed result is shown. */
  protected abstract load(signal: AbortSignal): Promise<ServiceResult<unknown>>;
  /** Whether the task offers an action, whatever else is being done with it. */
  protected abstract offers(task: Task, action: Action): boolean;
  /** Called when nobody holds the list and no action is running. */
  protected rest(): void {}

  protected get isHeld(): boolean {
    return this.holding !== undefined;
  }

  /** Keeps the list up to date for as long as somebody shows it. Gives the function that lets go. */
  retain(): () => void {
    this.holders += 1;
    if (!this.holding) {
      this.holding = new AbortController();
      const { signal } = this.holding;
      this.readList = readAgain(() => this.read(signal));
      // Listen before the list is asked for, so that no event is missed between the two.
      this.stopListening = this.listen();
      void this.refresh();
    }
    let isHolder = true;
    return () => {
      if (!isHolder) return;
      isHolder = false;
      this.holders -= 1;
      if (this.holders === 0) this.letGo();
    };
  }

  private letGo(): void {
    this.holding?.abort();
    this.holding = undefined;
    this.stopListening?.();
    this.stopListening = undefined;
    this.state.loading = false;
    this.restIfIdle();
  }

  private restIfIdle(): void {
    if (!this.isHeld && this.state.pending.size === 0) this.rest();
  }

  async refresh(): Promise<void> {
    if (this.isHeld) await this.readList();
  }

  private async read(signal: AbortSignal): Promise<void> {
    if (signal.aborted) return;
    Object.assign(this.state, { loading: true, error: null });
    const result = await this.load(signal);
    if (signal.aborted) return;
    this.state.loading = false;
    if (!result.ok) this.state.error = codeOf(result, this.generalCode);
  }

  /** Notes whose tasks these are. If that has changed, all that is known is dropped. */
  protected adopt(ownerId: string | null): void {
    if (ownerId === this.state.ownerId) return;
    this.state.ownerId = ownerId;
    this.state.taskErrors.clear();
    this.tasks.clear();
    this.marks.clear();
    this.revision = -1;
    this.publish();
  }

  protected takeList(revision: number, tasks: readonly Task[]): void {
    if (revision < this.revision) return;
    const listed = new Set(tasks.map(({ taskId }) => taskId));
    for (const taskId of this.tasks.keys()) {
      const mark = this.marks.get(taskId);
      if (mark && !listed.has(taskId) && mark.revision <= revision) this.drop(taskId, mark, revision);
    }
    for (const task of tasks) this.put(task, revision, true);
    for (const [taskId, { removed, revision: told }] of this.marks) {
      if (removed && told <= revision && !this.state.pending.has(taskId)) this.marks.delete(taskId);
    }
    this.revision = revision;
    this.state.loaded = true;
    this.publish();
  }

  /** Whether the last list already includes what this event tells. */
  protected isOld(revision: number): boolean {
    return revision <= this.revision;
  }

  protected take(task: Task, revision = -1): void {
    this.put(task, revision, false);
    this.publishSoon();
  }

  /**
   * Takes over a task if it is newer. A list also replaces an equal version: what can be done about a task
   * may change without a new one.
   */
  private put(task: Task, revision: number, isListed: boolean): void {
    const mark = this.marks.get(task.taskId);
    if (mark?.removed) return;
    const lead = mark ? compare(mark, task) : -1;
    if (lead > 0 || (lead === 0 && !isListed)) return;
    const { attempt, sequence } = task;
    const told = Math.max(revision, mark?.revision ?? -1);
    // An action that failed while the task was running says nothing about how it has ended.
    const before = this.tasks.get(task.taskId);
    if (before && before.state !== task.state) this.state.taskErrors.delete(task.taskId);
    this.marks.set(task.taskId, { attempt, sequence, revision: told, removed: false });
    this.tasks.set(task.taskId, task);
  }

  /**
   * Called when nothing can be stored any more. All transfers stop, and nobody can tell how the running ones
   * end.
   */
  protected stopAll(errorCode: string): void {
    this.state.error = errorCode;
    for (const [taskId, task] of this.tasks) {
      if (task.state === 'running') this.tasks.set(taskId, { ...task, state: 'unknown' });
    }
    this.publish();
  }

  /** Without a revision, the removal counts as newer than all that is known of the task. */
  protected remove(taskId: string, revision?: number, version?: Version): void {
    const mark = this.marks.get(taskId);
    const told = revision ?? mark?.revision ?? this.revision;
    if (mark && (mark.revision > told || (version && compare(mark, version) > 0))) return;
    this.drop(taskId, version ?? mark ?? { attempt: 0, sequence: 0 }, told);
    this.publishSoon();
  }

  private drop(taskId: string, { attempt, sequence }: Version, revision: number): void {
    this.marks.set(taskId, { attempt, sequence, revision, removed: true });
    this.tasks.delete(taskId);
    this.state.taskErrors.delete(taskId);
  }

  private publishSoon(): void {
    this.drawTimer ??= setTimeout(() => this.publish(), DRAW_AFTER);
  }

  private publish(): void {
    clearTimeout(this.drawTimer);
    this.drawTimer = undefined;
    this.state.tasks = [...this.tasks.values()];
  }

  /** The task as it is now, if it is still the attempt that the caller saw. */
  find({ taskId, attempt }: Pick<LiveTask, 'taskId' | 'attempt'>): Task | undefined {
    const task = this.tasks.get(taskId);
    return task?.attempt === attempt ? task : undefined;
  }

  can(task: Task, action: Action, whileBusy = false): boolean {
    return (whileBusy || !this.state.pending.has(task.taskId)) && this.offers(task, action);
  }

  /**
   * Runs one action of a task, unless another is running. `work` gives nothing when it was called off. A
   * failure is shown with the task.
   */
  protected async perform<T>(
    { taskId, attempt }: Task,
    action: Action,
    work: (signal: AbortSignal) => Promise<ServiceResult<T> | undefined>,
  ): Promise<{ data: T } | undefined> {
    const signal = this.holding?.signal;
    const task = this.find({ taskId, attempt });
    if (!signal || !task || !this.can(task, action)) return undefined;
    const { pending, taskErrors } = this.state;
    pending.set(taskId, action);
    taskErrors.delete(taskId);
    const result = await work(signal);
    this.publish();
    pending.delete(taskId);
    if (signal.aborted) {
      // The present holders may have got a list from before the action.
      void this.refresh();
      this.restIfIdle();
      return undefined;
    }
    if (result && !result.ok) taskErrors.set(taskId, codeOf(result, this.generalCode));
    return result?.ok ? result : undefined;
  }
}
