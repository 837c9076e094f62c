import {
  LocalTransferError,
  type LocalTransferErrorCode,
  localTransferErrorCode,
} from '../../local/transfer_error';
import type { LeftItem } from '../../native/transfer/messages';
import type {
  LocalTransferEvent,
  LocalTransferItem,
  LocalTransferRequest,
  LocalTransferTask,
} from '../../types/local_transfer';
import type { LocalTransferExecution, LocalTransferOutcome } from './execution';
import { AT_REST, LocalTransferHistory, type Stored } from './history';
import { leftItems } from './left_items';
import { LocalTransferRun } from './run';
import { isWhole } from './state';
import { canRun, viewTask } from './task_view';

export interface QueueDependencies {
  deviceId: string;
  /** Settles when nothing of the work is running or open any more. */
  execute(execution: LocalTransferExecution): Promise<LocalTransferOutcome>;
  publish(event: LocalTransferEvent): void;
}

/**
 * Runs the copies and moves of this device, in the order in which they were asked for, and stores how each
 * ends. If that can't be confirmed, its state is "unknown".
 */
export class LocalTransferQueue {
  private readonly runs = new Map<string, LocalTransferRun>();
  /**
   * For tasks that are tried again, the items that are left to do, by task id. They aren't stored, so after a
   * restart of the program everything is done again.
   */
  private readonly left = new Map<string, LeftItem[]>();
  private opened: LocalTransferHistory | null = null;
  private isShutDown = false;

  constructor(private readonly dependencies: QueueDependencies) {}

  /** Opens the history at the first use. */
  get history(): LocalTransferHistory {
    if (this.isShutDown) throw new LocalTransferError('LOCAL_OPERATION_CANCELED');
    this.opened ??= new LocalTransferHistory(this.dependencies.deviceId, {
      isRunning: (taskId) => this.runs.has(taskId),
      view: this.view,
      publish: (event) => this.dependencies.publish(event),
      stopAll: () => {
        for (const run of this.runs.values()) run.seal();
      },
    });
    return this.opened;
  }

  runOf(taskId: string): LocalTransferRun | undefined {
    return this.runs.get(taskId);
  }

  readonly view = (record: Stored) => viewTask(record, this.runs.get(record.task.taskId));

  /** Notes what this attempt has done, so that the next one leaves it alone. */
  keepDone(task: Readonly<LocalTransferTask>): void {
    const left = leftItems(task);
    if (left) this.left.set(task.taskId, left);
  }

  hasPlace({ preferences }: LocalTransferHistory): boolean {
    const isMoving = (run: LocalTransferRun) => !run.isStuck && !run.isAsking;
    return [...this.runs.values()].filter(isMoving).length < preferences.concurrency;
  }

  /** Gives each free place to the task that has waited longest. */
  startNext(): void {
    const { history } = this;
    while (this.hasPlace(history)) {
      const next = history.all().find(({ task }) => task.state === 'queued' && !this.runs.has(task.taskId));
      if (!next) return;
      this.start(next);
    }
  }

  /**
   * Marks a run's task as "unknown", because nobody can tell how the run will end. It keeps its place until
   * it has ended.
   */
  giveUp(run: LocalTransferRun, errorCode: LocalTransferErrorCode): void {
    if (run.isSealed || this.isShutDown) return;
    try {
      run.store();
      run.seal();
      this.history.update(run.action, { ...AT_REST, state: 'unknown', errorCode });
    } catch (error) {
      this.fail(error);
    }
  }

  /** Stops everything when a task's outcome couldn't be stored, since its record is wrong from then on. */
  fail(error: unknown): void {
    this.opened?.fail(new LocalTransferError(localTransferErrorCode(error)));
  }

  /**
   * Called when the program quits. Running tasks are stopped in order. Their end can't be awaited here, so
   * they are stored as unknown first.
   */
  async shutdown(): Promise<void> {
    this.isShutDown = true;
    const runs = [...this.runs.values()];
    for (const run of runs) {
      try {
        if (!run.isSealed) run.store();
      } catch {
        // A run that can't be stored is sealed all the same. Storing the others will fail too, and reports
        // the error.
      }
      run.seal();
    }
    this.opened?.letGo();
    await Promise.all(runs.map((run) => run.done));
  }

  private start({ task: { taskId, attempt }, request }: Stored): void {
    const { history } = this;
    const action = { taskId, attempt };
    const run = new LocalTransferRun(action, {
      read: () => history.find(action).task,
      update: (change) => history.update(action, change),
      hasRoomFor: (progress) => history.hasRoomFor(action, progress),
      lost: (error) => this.giveUp(run, localTransferErrorCode(error)),
    });
    this.runs.set(taskId, run);
    try {
      history.update(action, { state: 'running', startedAt: Date.now() });
    } catch (error) {
      this.runs.delete(taskId);
      throw error;
    }
    run.done = this.execute(run, request);
  }

  private async execute(run: LocalTransferRun, request: LocalTransferRequest): Promise<void> {
    let end: Partial<LocalTransferTask>;
    try {
      if (!canRun(request)) throw new LocalTransferError('LOCAL_TRANSFER_UNSUPPORTED');
      const { operation, sourcePaths, targetPath, conflictPolicy } = request;
      const { createdAt, previousAttempts } = this.history.find(run.action).task;
      const isNewer = ({ errorCode }: LocalTransferItem) => errorCode === 'LOCAL_TRANSFER_TARGET_CHANGED';
      const { state, errorCode, progress } = await this.dependencies.execute({
        request: {
          operation,
          sourcePaths,
          targetPath,
          conflictPolicy,
          agreedAt: createdAt,
          asksAboutNewer: previousAttempts.some(({ items }) => items.some(isNewer)),
          left: this.left.get(run.action.taskId),
        },
        signal: run.signal,
        report: (reported) => run.report(reported),
        ask: (question) => {
          const answer = run.ask(question);
          this.startOthers();
          return answer;
        },
        onStuck: () => this.leaveStuck(run),
      });
      const isHalf = state === 'completed' && !isWhole(progress);
      end = { ...progress, state: isHalf ? 'failed' : state, errorCode, lastConfirmedAt: Date.now() };
    } catch (error) {
      end = { state: run.signal.aborted ? 'unknown' : 'failed', errorCode: localTransferErrorCode(error) };
    }
    this.runs.delete(run.action.taskId);
    if (end.state === 'completed') this.left.delete(run.action.taskId);
    if (this.isShutDown) return;
    try {
      if (!run.isSealed) run.store();
      const endedAt = end.state === 'unknown' ? null : Date.now();
      // If the task was given up, its record stays as it is. The update only tells the page that it can be
      // dealt with now.
      this.history.update(run.action, run.isSealed ? {} : { ...AT_REST, ...end, endedAt });
      this.startNext();
    } catch (error) {
      this.fail(error);
    }
  }

  /**
   * Gives up a run whose process is held by a network share that has gone. It does nothing else any more, so
   * another task gets its place.
   */
  private leaveStuck(run: LocalTransferRun): void {
    run.isStuck = true;
    this.giveUp(run, 'LOCAL_TRANSFER_STATE_UNKNOWN');
    this.startOthers();
  }

  /** Starts waiting tasks after a run has given up its place, for example while it waits for an answer. */
  private startOthers(): void {
    if (this.isShutDown) return;
    try {
      this.startNext();
    } catch (error) {
      this.fail(error);
    }
  }
}
