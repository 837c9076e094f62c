import {
  LocalTransferError,
  type LocalTransferErrorCode,
  localTransferErrorCode,
} from '../../local/transfer_error';
import type { LeftItem } from '../../native/transfer/messages';
import type { LocalTransferEvent, LocalTransferRequest, LocalTransferTask } from '../../types/local_transfer';
import type { LocalTransferExecution, LocalTransferOutcome } from './execution';
import { AT_REST, LocalTransferHistory, type Stored } from './history';
import { leftItems } from './left_items';
import { LocalTransferRun } from './run';
import { isWhole } from './state';
import { canRun, viewTask } from './task_view';

export interface QueueDependencies {
  deviceId: string;
  /** Settles when nothing of the work goes on or is open any more. */
  execute(execution: LocalTransferExecution): Promise<LocalTransferOutcome>;
  publish(event: LocalTransferEvent): void;
}

/**
 * Runs the copies and moves of this device, in the order in which they were asked for, and writes down how each ends.
 * What can't be confirmed is "unknown", never guessed.
 */
export class LocalTransferQueue {
  private readonly runs = new Map<string, LocalTransferRun>();
  /** By the ids of tasks that are tried again, all that they are to do. After a start of the program it is everything. */
  private readonly left = new Map<string, LeftItem[]>();
  private opened: LocalTransferHistory | null = null;
  private isShutDown = false;

  constructor(private readonly dependencies: QueueDependencies) {}

  /** Whoever wants anything of the copies comes through here first. */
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

  /** The next attempt at it leaves alone what this one has done. */
  keepDone(task: Readonly<LocalTransferTask>): void {
    const left = leftItems(task);
    if (left) this.left.set(task.taskId, left);
  }

  hasPlace({ preferences }: LocalTransferHistory): boolean {
    const isMoving = (run: LocalTransferRun) => !run.isStuck && !run.isAsking;
    return [...this.runs.values()].filter(isMoving).length < preferences.concurrency;
  }

  /** The oldest waiting task takes each place that is free. */
  startNext(): void {
    const { history } = this;
    while (this.hasPlace(history)) {
      const next = history.all().find(({ task }) => task.state === 'queued' && !this.runs.has(task.taskId));
      if (!next) return;
      this.start(next);
    }
  }

  /** Nobody can tell how the run will end. It keeps its place until it has. */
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

  /** What became of a task is unknown to its record, so nothing may go on. */
  fail(error: unknown): void {
    this.opened?.fail(new LocalTransferError(localTransferErrorCode(error)));
  }

  /**
   * The program ends. What runs stops in order, but nobody waits to see how, so that it is stored as unknown
   * ahead of the first wait.
   */
  async shutdown(): Promise<void> {
    this.isShutDown = true;
    const runs = [...this.runs.values()];
    for (const run of runs) {
      try {
        if (!run.isSealed) run.store();
      } catch {
        // Then the rest can't be stored either, and says so.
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
      const { state, errorCode, progress } = await this.dependencies.execute({
        request: {
          operation,
          sourcePaths,
          targetPath,
          conflictPolicy,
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
      // A task that was given up stays as it is, but can now be done with.
      this.history.update(run.action, run.isSealed ? {} : { ...AT_REST, ...end, endedAt });
      this.startNext();
    } catch (error) {
      this.fail(error);
    }
  }

  /** A share that has gone may hold its last call for ever. It does nothing else any more, so another takes its place. */
  private leaveStuck(run: LocalTransferRun): void {
    run.isStuck = true;
    this.giveUp(run, 'LOCAL_TRANSFER_STATE_UNKNOWN');
    this.startOthers();
  }

  /** One that rests gives its place to whoever waits. */
  private startOthers(): void {
    if (this.isShutDown) return;
    try {
      this.startNext();
    } catch (error) {
      this.fail(error);
    }
  }
}
