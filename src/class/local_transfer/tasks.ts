import { randomUUID } from 'node:crypto';
import { requireUuid } from '../../local/checks';
import { withDeadline } from '../../local/deadline';
import { requireFields, requireOneOf } from '../../local/requests';
import {
  LocalTransferError,
  type LocalTransferErrorCode,
  localTransferErrorCode,
} from '../../local/transfer_error';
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
import { AT_REST, type LocalTransferHistory, type Stored } from './history';
import { LocalTransferQueue, type QueueDependencies } from './queue';
import {
  actionOf,
  parseLocalTransferAction,
  parseLocalTransferPreferences,
  parseLocalTransferRequest,
} from './records';
import { EMPTY_PROGRESS, isActive, LOCAL_TRANSFER_ACTIVE_LIMIT, MAX_PREVIOUS_ATTEMPTS } from './state';
import { canRun } from './task_view';

/** The longest wait for a copy to stop, or for a folder to be shown. */
const CONTROL_MS = 5000;
const MAX_REVEALS = 8;
/** The number of results and partial files that are kept of an earlier attempt. */
const KEPT_ITEMS = 10;

export interface TasksDependencies extends QueueDependencies {
  /** Shows a path in the system's file manager. */
  reveal(path: string): Promise<void>;
  controlMs?: number;
}

/**
 * The copies and moves of this device, as the page sees and controls them. They belong to the device: if the
 * page goes, they keep running.
 */
export class LocalTransferTasks {
  private readonly queue: LocalTransferQueue;
  /** Tasks that are being canceled, while somebody waits for that. */
  private readonly stopping = new Set<string>();
  private listener: AbortSignal | null = null;
  private reveals = 0;

  constructor(private readonly dependencies: TasksDependencies) {
    this.queue = new LocalTransferQueue({ ...dependencies, publish: (event) => this.publish(event) });
  }

  get deviceId(): string {
    return this.dependencies.deviceId;
  }

  /** Lists all tasks. From now on the page is told of every change, until its signal fires. */
  list(listener: AbortSignal): LocalTransferList {
    const { history } = this;
    this.listener = listener;
    history.prune();
    return {
      deviceId: this.deviceId,
      revision: history.revision,
      tasks: history.all().reverse().map(this.queue.view),
      preferences: history.preferences,
    };
  }

  get(input: unknown): LocalTransferTaskView {
    return this.queue.view(this.history.find(parseLocalTransferAction(input)));
  }

  getPreferences(): LocalTransferPreferences {
    return this.history.preferences;
  }

  updatePreferences(input: unknown): LocalTransferPreferences {
    this.history.setPreferences(parseLocalTransferPreferences(input));
    this.queue.startNext();
    return this.history.preferences;
  }

  /** Adds a task. The caller must have checked the paths. */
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
      this.queue.startNext();
    } catch (error) {
      // The task is stored already. So the error says that its state is unknown: if it said "refused", the
      // person would ask again.
      this.queue.fail(error);
      throw new LocalTransferError('LOCAL_TRANSFER_STATE_UNKNOWN');
    }
    return this.get(action);
  }

  /** Always fails, since copies on this machine can't be paused. */
  pause(input: unknown): LocalTransferTaskView {
    this.history.find(parseLocalTransferAction(input));
    throw new LocalTransferError('LOCAL_TRANSFER_NOT_RESUMABLE');
  }

  resume(input: unknown): LocalTransferTaskView {
    return this.pause(input);
  }

  /** Cancels a copy, and settles when it has stopped, or has ended before that. */
  async cancel(input: unknown): Promise<LocalTransferTaskView> {
    const action = parseLocalTransferAction(input);
    const { task } = this.findIdle(action);
    if (task.state === 'canceled') return this.get(action);
    this.requireCapability(action, 'cancel', 'LOCAL_TRANSFER_INVALID_TRANSITION');
    const run = this.queue.runOf(action.taskId);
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
      this.queue.giveUp(run, localTransferErrorCode(error));
      throw error;
    } finally {
      this.stopping.delete(action.taskId);
    }
    const view = this.get(action);
    if (view.state === 'unknown') throw new LocalTransferError('LOCAL_TRANSFER_STATE_UNKNOWN');
    return view;
  }

  /**
   * Starts a task again. What has been done is skipped if that is known, and nothing on the disk is deleted.
   */
  retry(input: unknown): LocalTransferTaskView {
    const action = parseLocalTransferAction(input);
    const { task, request } = this.findIdle(action);
    this.requireCapability(action, 'retry', 'LOCAL_TRANSFER_INVALID_TRANSITION');
    const { attempt, state, endedAt, errorCode, items, partialFiles, completedFiles, completedBytes } = task;
    if (task.previousAttempts.length >= MAX_PREVIOUS_ATTEMPTS)
      throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
    this.requireRoom();
    const ended = {
      ...{ attempt, errorCode, completedFiles, completedBytes },
      state: state === 'canceled' ? state : 'failed',
      // If a crash ended the attempt, its end wasn't recorded.
      endedAt: endedAt ?? Date.now(),
      items: items.slice(0, KEPT_ITEMS),
      partialFiles: partialFiles.slice(0, KEPT_ITEMS),
    } as const;
    const next = {
      ...task,
      ...newAttempt(),
      attempt: attempt + 1,
      retryCount: attempt,
      previousAttempts: [...task.previousAttempts, ended],
    };
    this.queue.keepDone(task);
    this.history.put({ task: next, request, resumeVerified: false });
    this.queue.startNext();
    return this.get({ taskId: action.taskId, attempt: attempt + 1 });
  }

  /**
   * Answers whether an unknown task has ended. Files on the disk can't prove that, since the record has no
   * trace of their content, so the task stays unknown.
   */
  probe(input: unknown): LocalTransferTaskView {
    const action = parseLocalTransferAction(input);
    this.findIdle(action);
    this.requireCapability(action, 'probe', 'LOCAL_TRANSFER_UNSUPPORTED');
    if (!this.queue.hasPlace(this.history)) throw new LocalTransferError('LOCAL_TRANSFER_BUSY');
    this.history.update(action, { errorCode: 'LOCAL_TRANSFER_STATE_UNKNOWN', lastConfirmedAt: Date.now() });
    return this.get(action);
  }

  /** Gives up an unknown task when the person wants that. Everything that is known of it is kept. */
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
    const conflictId = requireUuid(fields.conflictId);
    const run = this.queue.runOf(action.taskId);
    if (pendingConflict?.conflictId !== conflictId || !run?.isAsked(conflictId))
      throw new LocalTransferError('LOCAL_TRANSFER_CONFLICT');
    const decision = requireOneOf(fields.decision, ['overwrite', 'skip', 'keep-both']);
    if (decision === 'overwrite' && pendingConflict.kind === 'type-mismatch')
      throw new LocalTransferError('LOCAL_TRANSFER_CONFLICT');
    run.answer(decision);
    return this.get(action);
  }

  /** Shows the folder that a task copies from or to. */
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

  /** Called when the program quits. The page is told nothing any more. */
  shutdown(): Promise<void> {
    this.listener = null;
    return this.waitFor(this.queue.shutdown());
  }

  private get history(): LocalTransferHistory {
    return this.queue.history;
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
}

function newAttempt() {
  return {
    ...EMPTY_PROGRESS,
    ...AT_REST,
    sequence: 0,
    state: 'queued',
    startedAt: null,
    endedAt: null,
    lastConfirmedAt: null,
    errorCode: null,
    tracking: true,
  } as const;
}
