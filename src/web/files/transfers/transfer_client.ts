import { shallowReactive } from 'vue';
import type { ServiceResult } from '../../../types/service_result';
import { codeOf } from '../../failure';
import { readAgain } from '../../read_again';

/** What tells the newer of two records of a task. */
interface Version {
  /** One more with each retry. */
  attempt: number;
  /** Grows with every change of the attempt. */
  sequence: number;
}

export interface LiveTask extends Version {
  taskId: string;
  state: string;
}

/** The newest that is known of a task. A removed one keeps its own, so that late news don't bring it back. */
interface Mark extends Version {
  /** Of the whole list, when this was told; -1 where nobody said. */
  revision: number;
  removed: boolean;
}

/** Many small files make a hundred news a second. The page draws them together, after this many milliseconds. */
const DRAW_AFTER = 100;

/** Above 0 when the first is the newer one. */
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
  /** Whose tasks these are: a server's or a device's. Null until that is known. */
  ownerId: string | null;
  tasks: readonly Task[];
  /** A list has come, so that no tasks means that there are none. */
  loaded: boolean;
  loading: boolean;
  /** The codes of what went wrong: with the list, and by id with a task's last action. */
  error: string | null;
  taskErrors: Map<string, string>;
  /** By id; a task has one at a time. */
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
  /** Ends with the last holder, and with it the interest in every answer that is still to come. */
  private holding: AbortController | undefined;
  private stopListening: (() => void) | undefined;
  /** Reads a list for those who hold it now. */
  private readList: () => Promise<void> = async () => {};
  /** Of the last list. */
  private revision = -1;
  private readonly tasks = new Map<string, Task>();
  private readonly marks = new Map<string, Mark>();
  private drawTimer: ReturnType<typeof setTimeout> | undefined;

  /** Stands for failures that have no code of their own. */
  protected abstract readonly generalCode: string;
  /** Listens to the news and gives the way to stop. */
  protected abstract listen(): () => void;
  /** Fetches and takes a list. A failed result is shown. */
  protected abstract load(signal: AbortSignal): Promise<ServiceResult<unknown>>;
  /** Whether an action is offered, whatever else goes on with the task. */
  protected abstract offers(task: Task, action: Action): boolean;
  /** Nobody holds it and nothing is under way. */
  protected rest(): void {}

  protected get isHeld(): boolean {
    return this.holding !== undefined;
  }

  /** For as long as somebody shows the tasks. Gives the way to let go. */
  retain(): () => void {
    this.holders += 1;
    if (!this.holding) {
      this.holding = new AbortController();
      const { signal } = this.holding;
      this.readList = readAgain(() => this.read(signal));
      // Before the list is asked for, so that nothing falls between the two.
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

  /** Of another owner nothing that is known holds. */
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

  /** The last list holds it already. */
  protected isOld(revision: number): boolean {
    return revision <= this.revision;
  }

  protected take(task: Task, revision = -1): void {
    this.put(task, revision, false);
    this.publishSoon();
  }

  /** What can be done about a task may change without a new version of it, which only a list then tells. */
  private put(task: Task, revision: number, isListed: boolean): void {
    const mark = this.marks.get(task.taskId);
    if (mark?.removed) return;
    const lead = mark ? compare(mark, task) : -1;
    if (lead > 0 || (lead === 0 && !isListed)) return;
    const { attempt, sequence } = task;
    const told = Math.max(revision, mark?.revision ?? -1);
    // What couldn't be done with a running one says nothing about how it has ended.
    const before = this.tasks.get(task.taskId);
    if (before && before.state !== task.state) this.state.taskErrors.delete(task.taskId);
    this.marks.set(task.taskId, { attempt, sequence, revision: told, removed: false });
    this.tasks.set(task.taskId, task);
  }

  /** Nothing can be stored any more, so that nothing goes on, and nobody sees how that ends which was running. */
  protected stopAll(errorCode: string): void {
    this.state.error = errorCode;
    for (const [taskId, task] of this.tasks) {
      if (task.state === 'running') this.tasks.set(taskId, { ...task, state: 'unknown' });
    }
    this.publish();
  }

  /** Without a revision the removal is as new as all that is known of the task. */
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
   * Runs an action of a task, one at a time. The work gives nothing when it was called off; a failure is
   * shown with the task.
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
      // Who holds it now may have got a list from before the action.
      void this.refresh();
      this.restIfIdle();
      return undefined;
    }
    if (result && !result.ok) taskErrors.set(taskId, codeOf(result, this.generalCode));
    return result?.ok ? result : undefined;
  }
}
