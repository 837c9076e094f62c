import { randomUUID } from 'node:crypto';
import type {
  LocalTransferAction,
  LocalTransferCapabilities,
  LocalTransferEvent,
  LocalTransferList,
  LocalTransferPreferences,
  LocalTransferRequest,
  LocalTransferTask,
  LocalTransferTaskView,
} from '../../types/local_transfer';
import { requireLocalProfileId } from '../local/checks';
import { withDeadline } from '../local/deadline';
import { requireFields, requireOneOf } from '../local/requests';
import type { LocalTransferExecution, LocalTransferOutcome } from './execution';
import { AT_REST, LocalTransferHistory, type Stored } from './history';
import {
  actionOf,
  parseLocalTransferAction,
  parseLocalTransferPreferences,
  parseLocalTransferRequest,
} from './records';
import { LocalTransferRun } from './run';
import {
  EMPTY_PROGRESS,
  isActive,
  isWhole,
  LOCAL_TRANSFER_ACTIVE_LIMIT,
  MAX_PREVIOUS_ATTEMPTS,
} from './state';
import { canRun, viewTask } from './task_view';
import { LocalTransferError, type LocalTransferErrorCode, localTransferErrorCode } from './transfer_error';

/** How long somebody waits for a copy to stop, or for a folder to be shown. */
const CONTROL_MS = 5000;
const MAX_REVEALS = 8;

export interface TasksDependencies {
  deviceId: string;
  /** Settles when nothing of the work goes on or is open any more. */
  execute(execution: LocalTransferExecution): Promise<LocalTransferOutcome>;
  /** Shows a path in the system's file manager. */
  reveal(path: string): Promise<void>;
  publish(event: LocalTransferEvent): void;
  controlMs?: number;
}

/** Milliseconds. */
const TRY_AGAIN_AFTER = 5000;

/**
 * The copies and moves of this device, in the order in which they were asked for. They belong to the
 * device: a page that goes leaves them running. What can't be confirmed is "unknown", never guessed.
 */
export class LocalTransferTasks {
  private readonly runs = new Map<string, LocalTransferRun>();
  /** Somebody waits for them to stop. */
  private readonly stopping = new Set<string>();
  private opened: LocalTransferHistory | null = null;
  private listener: AbortSignal | null = null;
  private reveals = 0;
  private fault: LocalTransferError | null = null;
  private tryingAgain: NodeJS.Timeout | undefined;
  private isShutDown = false;

  constructor(private readonly dependencies: TasksDependencies) {}

  get deviceId(): string {
    return this.dependencies.deviceId;
  }

  /** From now on the page that asks, whose signal it is, hears of every change. */
  list(listener: AbortSignal): LocalTransferList {
    const { history } = this;
    this.listener = listener;
    history.prune();
    return {
      deviceId: this.deviceId,
      revision: history.revision,
      tasks: history.all().reverse().map(this.view),
      preferences: history.preferences,
    };
  }

  get(input: unknown): LocalTransferTaskView {
    return this.view(this.history.find(parseLocalTransferAction(input)));
  }

  getPreferences(): LocalTransferPreferences {
    return this.history.preferences;
  }

  updatePreferences(input: unknown): LocalTransferPreferences {
    this.history.setPreferences(parseLocalTransferPreferences(input));
    this.startNext();
    return this.history.preferences;
  }

  /** Only for who has checked the paths. */
  enqueue(input: LocalTransferRequest): LocalTransferTaskView {
    const { history } = this;
    const { deviceId } = this;
    const parsed = parseLocalTransferRequest(input, deviceId);
    const conflictPolicy = parsed.conflictPolicy ?? history.preferences.conflictPolicy;
    const request = { ...parsed, conflictPolicy };
    if (!canRun(request)) throw new LocalTransferError('LOCAL_TRANSFER_UNSUPPORTED');
    this.requireRoom();
    const { operation, source, target, sourcePaths, targetPath } = request;
    const action = { taskId: randomUUID(), attempt: 1 };
    const task: LocalTransferTask = {
      deviceId,
      ...action,
      operation,
      source,
      target,
      sourceSummary: sourcePaths[0] ?? '',
      targetSummary: targetPath,
      createdAt: Date.now(),
      retryCount: 0,
      conflictPolicy,
      previousAttempts: [],
      ...newAttempt(),
    };
    history.put({ task, request, resumeVerified: false });
    try {
      this.startNext();
    } catch (error) {
      // It is stored, so that nobody may take it for refused and ask again.
      this.fail(new LocalTransferError(localTransferErrorCode(error)));
      throw new LocalTransferError('LOCAL_TRANSFER_STATE_UNKNOWN');
    }
    return this.get(action);
  }

  /** Copies on this machine can't rest halfway. */
  pause(input: unknown): LocalTransferTaskView {
    this.history.find(parseLocalTransferAction(input));
    throw new LocalTransferError('LOCAL_TRANSFER_NOT_RESUMABLE');
  }

  resume(input: unknown): LocalTransferTaskView {
    return this.pause(input);
  }

  /** Answers when the copy has stopped, or has come to its end first. */
  async cancel(input: unknown): Promise<LocalTransferTaskView> {
    const action = parseLocalTransferAction(input);
    const { task } = this.findIdle(action);
    if (task.state === 'canceled') return this.get(action);
    this.requireCapability(action, 'cancel', 'LOCAL_TRANSFER_INVALID_TRANSITION');
    const run = this.runs.get(action.taskId);
    if (!run) {
      const errorCode = 'LOCAL_OPERATION_CANCELED';
      this.history.update(action, { ...AT_REST, state: 'canceled', errorCode, endedAt: Date.now() });
      return this.get(action);
    }
    run.store();
    this.stopping.add(action.taskId);
    try {
      run.stop();
      await this.waitFor(run.done);
    } catch (error) {
      this.giveUp(run, localTransferErrorCode(error));
      throw error;
    } finally {
      this.stopping.delete(action.taskId);
    }
    const view = this.get(action);
    if (view.state === 'unknown') throw new LocalTransferError('LOCAL_TRANSFER_STATE_UNKNOWN');
    return view;
  }

  /** Begins again from the start, and deletes nothing of what is there. */
  retry(input: unknown): LocalTransferTaskView {
    const action = parseLocalTransferAction(input);
    const { task, request } = this.findIdle(action);
    this.requireCapability(action, 'retry', 'LOCAL_TRANSFER_INVALID_TRANSITION');
    const { attempt, state, endedAt, errorCode, items, partialFiles, completedFiles, completedBytes } = task;
    if ((state !== 'failed' && state !== 'canceled') || endedAt === null)
      throw new LocalTransferError('LOCAL_TRANSFER_INVALID_TRANSITION');
    if (task.previousAttempts.length >= MAX_PREVIOUS_ATTEMPTS)
      throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
    this.requireRoom();
    const ended = { attempt, state, endedAt, errorCode, items, partialFiles, completedFiles, completedBytes };
    const next = {
      ...task,
      ...newAttempt(),
      attempt: attempt + 1,
      retryCount: attempt,
      previousAttempts: [...task.previousAttempts, ended],
    };
    this.history.put({ task: next, request, resumeVerified: false });
    this.startNext();
    return this.get({ taskId: action.taskId, attempt: attempt + 1 });
  }

  /**
   * Nothing that stands on the disk proves that an attempt has ended, or how: the record keeps no trace of
   * the files' content. So an unknown task stays unknown.
   */
  probe(input: unknown): LocalTransferTaskView {
    const action = parseLocalTransferAction(input);
    this.findIdle(action);
    this.requireCapability(action, 'probe', 'LOCAL_TRANSFER_UNSUPPORTED');
    if (!this.hasPlace(this.history)) throw new LocalTransferError('LOCAL_TRANSFER_BUSY');
    this.history.update(action, { errorCode: 'LOCAL_TRANSFER_STATE_UNKNOWN', lastConfirmedAt: Date.now() });
    return this.get(action);
  }

  /** The person gives up an unknown task, which keeps all that is known of it. */
  stopTracking(input: unknown): LocalTransferTaskView {
    const action = parseLocalTransferAction(input);
    const { task } = this.history.find(action);
    if (task.state === 'unknown' && !task.tracking) return this.get(action);
    this.requireCapability(action, 'stopTracking', 'LOCAL_TRANSFER_INVALID_TRANSITION');
    this.history.update(action, { ...AT_REST, tracking: false, endedAt: Date.now() });
    return this.get(action);
  }

  clear(input: unknown): void {
    const action = parseLocalTransferAction(input);
    this.findIdle(action);
    this.requireCapability(action, 'clear', 'LOCAL_TRANSFER_INVALID_TRANSITION');
    this.history.remove(action);
  }

  resolveConflict(input: unknown): LocalTransferTaskView {
    const fields = requireFields(input, ['taskId', 'attempt', 'conflictId', 'decision']);
    const action = actionOf(fields);
    const { pendingConflict } = this.history.find(action).task;
    const conflictId = requireLocalProfileId(fields.conflictId);
    const run = this.runs.get(action.taskId);
    if (pendingConflict?.conflictId !== conflictId || !run?.isAsked(conflictId))
      throw new LocalTransferError('LOCAL_TRANSFER_CONFLICT');
    const decision = requireOneOf(fields.decision, ['overwrite', 'skip', 'keep-both']);
    if (decision === 'overwrite' && pendingConflict.kind === 'type-mismatch')
      throw new LocalTransferError('LOCAL_TRANSFER_CONFLICT');
    run.answer(decision);
    return this.get(action);
  }

  /** Shows where a task has its files from, or has put them. */
  async reveal(input: unknown): Promise<void> {
    const { history } = this;
    if (this.reveals >= MAX_REVEALS) throw new LocalTransferError('LOCAL_TRANSFER_BUSY');
    const fields = requireFields(input, ['taskId', 'attempt', 'side']);
    const { request } = history.find(actionOf(fields));
    const side = requireOneOf(fields.side, ['source', 'target']);
    const [path] = side === 'source' ? request.sourcePaths : [request.targetPath];
    if (!path || !canRun(request)) throw new LocalTransferError('LOCAL_TRANSFER_UNSUPPORTED');
    this.reveals += 1;
    const shown = this.dependencies.reveal(path).finally(() => {
      this.reveals -= 1;
    });
    await this.waitFor(shown);
  }

  /**
   * The program ends. What runs stops in order, but nobody waits to see how, so that it is stored as unknown
   * ahead of the first wait.
   */
  async shutdown(): Promise<void> {
    this.isShutDown = true;
    this.listener = null;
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
    await Promise.all(runs.map((run) => this.waitFor(run.done)));
  }

  /** Every call comes through here ahead of all else. */
  private get history(): LocalTransferHistory {
    const mayHaveRoom = this.fault?.code === 'LOCAL_STATE_WRITE_FAILED' && this.runs.size === 0;
    if (mayHaveRoom) {
      // A disk that was full may have room again. All that ran has stopped, and is found as it was stored last.
      this.opened = null;
      this.fault = null;
    }
    if (this.fault) throw this.fault;
    if (this.isShutDown) throw new LocalTransferError('LOCAL_OPERATION_CANCELED');
    this.opened ??= new LocalTransferHistory(this.deviceId, {
      isRunning: (taskId) => this.runs.has(taskId),
      view: this.view,
      publish: (event) => this.publish(event),
      fail: (error) => this.fail(error),
    });
    if (mayHaveRoom) this.opened.tellAll();
    return this.opened;
  }

  /** The oldest waiting task takes each place that is free. */
  private startNext(): void {
    const { history } = this;
    while (this.hasPlace(history)) {
      const next = history.all().find(({ task }) => task.state === 'queued' && !this.runs.has(task.taskId));
      if (!next) return;
      this.start(next);
    }
  }

  private hasPlace({ preferences }: LocalTransferHistory): boolean {
    return [...this.runs.values()].filter((run) => !run.isStuck).length < preferences.concurrency;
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
        request: { operation, sourcePaths, targetPath, conflictPolicy },
        signal: run.signal,
        report: (reported) => run.report(reported),
        ask: (question) => run.ask(question),
        onStuck: () => this.leaveStuck(run),
      });
      const isHalf = state === 'completed' && !isWhole(progress);
      end = { ...progress, state: isHalf ? 'failed' : state, errorCode, lastConfirmedAt: Date.now() };
    } catch (error) {
      end = { state: run.signal.aborted ? 'unknown' : 'failed', errorCode: localTransferErrorCode(error) };
    }
    this.runs.delete(run.action.taskId);
    if (this.fault || this.isShutDown) return;
    try {
      if (!run.isSealed) run.store();
      const endedAt = end.state === 'unknown' ? null : Date.now();
      // A task that was given up stays as it is, but can now be done with.
      this.history.update(run.action, run.isSealed ? {} : { ...AT_REST, ...end, endedAt });
      this.startNext();
    } catch (error) {
      this.fail(new LocalTransferError(localTransferErrorCode(error)));
    }
  }

  /** A share that has gone may hold its last call for ever. It does nothing else any more, so another takes its place. */
  private leaveStuck(run: LocalTransferRun): void {
    run.isStuck = true;
    this.giveUp(run, 'LOCAL_TRANSFER_STATE_UNKNOWN');
    if (this.fault || this.isShutDown) return;
    try {
      this.startNext();
    } catch (error) {
      this.fail(new LocalTransferError(localTransferErrorCode(error)));
    }
  }

  /** Nobody can tell how the run will end. It keeps its place until it has. */
  private giveUp(run: LocalTransferRun, errorCode: LocalTransferErrorCode): void {
    if (run.isSealed || this.fault || this.isShutDown) return;
    try {
      run.store();
      run.seal();
      this.history.update(run.action, { ...AT_REST, state: 'unknown', errorCode });
    } catch (error) {
      this.fail(new LocalTransferError(localTransferErrorCode(error)));
    }
  }

  /** Without a record nothing may go on. The first fault is the one that everybody hears of. */
  private fail(error: LocalTransferError): LocalTransferError {
    this.fault ??= error;
    for (const run of this.runs.values()) run.seal();
    if (this.fault.code === 'LOCAL_STATE_WRITE_FAILED') this.tryAgainLater();
    return this.fault;
  }

  /** A copy can fill the very disk that its record is on, and makes room when it ends: the person is to hear of it. */
  private tryAgainLater(): void {
    clearTimeout(this.tryingAgain);
    const tryAgain = () => {
      try {
        if (this.fault && !this.isShutDown) void this.history;
      } catch {
        this.tryAgainLater();
      }
    };
    this.tryingAgain = setTimeout(tryAgain, TRY_AGAIN_AFTER).unref();
  }

  private publish(event: LocalTransferEvent): void {
    if (this.listener && !this.listener.aborted) this.dependencies.publish(event);
  }

  private requireRoom(): void {
    if (this.history.all().filter(isActive).length >= LOCAL_TRANSFER_ACTIVE_LIMIT)
      throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
  }

  private findIdle(action: LocalTransferAction): Stored {
    const record = this.history.find(action);
    if (this.stopping.has(action.taskId)) throw new LocalTransferError('LOCAL_TRANSFER_BUSY');
    return record;
  }

  private requireCapability(
    action: LocalTransferAction,
    name: keyof LocalTransferCapabilities,
    code: LocalTransferErrorCode,
  ): void {
    if (!this.get(action).capabilities[name]) throw new LocalTransferError(code);
  }

  private waitFor(work: Promise<void>): Promise<void> {
    const { controlMs = CONTROL_MS } = this.dependencies;
    return withDeadline(new AbortController().signal, controlMs, () => work);
  }

  private readonly view = (record: Stored) => viewTask(record, this.runs.get(record.task.taskId));
}

function newAttempt() {
  return {
    ...EMPTY_PROGRESS,
    ...AT_REST,
    sequence: 1,
    state: 'queued',
    startedAt: null,
    endedAt: null,
    lastConfirmedAt: null,
    errorCode: null,
    tracking: true,
  } as const;
}
