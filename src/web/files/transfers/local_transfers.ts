/*
 * Keeps the list of local copies and moves in step with the process that runs them, and sends it
 * the person's actions. Events and the loaded list both carry revisions, and receive drops an
 * event that is old or from another device. Events that arrive before the list has an owner wait
 * in a map; load adopts the device, takes the list and then replays them. Answers to actions enter
 * the list through taken, unless their signal was aborted.
 */
import type { LocalTransferEvent, LocalTransferTaskView } from '../../../types/local_transfer';
import type { ServiceResult } from '../../../types/service_result';
import { type TransferActionKey, TransferClient } from './transfer_client';

type TaskEvent = Extract<LocalTransferEvent, { taskId: string }>;

/** The copies and moves between folders of this machine. */
class LocalTransferList extends TransferClient<LocalTransferTaskView, TransferActionKey> {
  protected readonly generalCode = 'LOCAL_INTERNAL_ERROR';
  /** The newest event of each task from before the first list came. */
  private readonly early = new Map<string, TaskEvent>();

  protected listen(): () => void {
    const stop = window.local_transfer_callbacks.on((event) => this.receive(event));
    return () => {
      stop();
      this.early.clear();
    };
  }

  private receive(event: LocalTransferEvent): void {
    if (event.type === 'storage-error') this.stopAll(event.errorCode);
    // A storage error may come without a task, and then there is nothing more to do.
    if (!('taskId' in event)) return;
    // An event means that there is room to store tasks again.
    if (this.state.error !== null && !this.state.loading) void this.refresh();
    const { taskId, revision } = event;
    if (this.state.ownerId === null) {
      // With revision 4 stored, a 3 is dropped and a 4 or 5 replaces it. The -1 lets a first event
      // with revision 0 in.
      if ((this.early.get(taskId)?.revision ?? -1) <= revision) this.early.set(taskId, event);
    } else if (event.deviceId !== this.state.ownerId || this.isOld(revision)) return;
    else if (event.type === 'removed') this.remove(taskId, revision, event);
    else this.take(event.task, revision);
  }

  /** A load that is running is enough, since events tell of all that it misses. */
  override async refresh(): Promise<void> {
    if (!this.state.loading) await super.refresh();
  }

  protected async load(signal: AbortSignal): Promise<ServiceResult<unknown>> {
    const list = await window.localTransfer.list();
    // After an abort or a failure the early events stay in the map, so that the next load can
    // replay them.
    if (signal.aborted || !list.ok) return list;
    this.adopt(list.data.deviceId);
    this.takeList(list.data.revision, list.data.tasks);
    // Copied and emptied before the replay, because receive writes to this same map while there is
    // no owner.
    const early = [...this.early.values()];
    this.early.clear();
    for (const event of early) this.receive(event);
    return list;
  }

  protected offers(task: LocalTransferTaskView, action: TransferActionKey): boolean {
    const { state, tracking, capabilities: may } = task;
    switch (action) {
      case 'pause':
        return state === 'running' && may.pause;
      case 'resume':
        // A resume that is already queued isn't offered a second time.
        return ['paused', 'unknown'].includes(state) && tracking && !task.resumeQueued && may.resume;
      case 'cancel':
        return ['queued', 'running', 'paused'].includes(state) && may.cancel;
      case 'retry':
        return (['failed', 'canceled'].includes(state) || (state === 'unknown' && tracking)) && may.retry;
      case 'probe':
      case 'stopTracking':
        return state === 'unknown' && tracking && may[action];
      case 'clear':
        // A task that is no longer tracked can be cleared in any state, as with an 'unknown' one,
        // for which resume, retry and probe are then no longer offered.
        return (['completed', 'failed', 'canceled'].includes(state) || !tracking) && may.clear;
      case 'resolveConflict':
        return tracking && task.pendingConflict !== null;
      default:
        // Left for the two reveal actions, which depend on the capability alone and not on the
        // state.
        return may[action];
    }
  }

  /** Runs an action on a task. True when it was done. */
  async act(
    task: LocalTransferTaskView,
    action: Exclude<TransferActionKey, 'resolveConflict'>,
  ): Promise<boolean> {
    const { taskId, attempt } = task;
    const identity = { taskId, attempt };
    const { localTransfer } = window;
    const done = await this.perform<unknown>(task, action, async (signal) => {
      if (action === 'revealSource') return localTransfer.reveal({ ...identity, side: 'source' });
      if (action === 'revealTarget') return localTransfer.reveal({ ...identity, side: 'target' });
      // The remaining actions are called by their own key, so each key needs a method of that name
      // which answers with the changed task. Reveal and clear return no task to take in.
      if (action !== 'clear') return this.taken(await localTransfer[action](identity), signal);
      const cleared = await localTransfer.clear(identity);
      // A 'removed' event may have come before this answer, so the task is looked up again first.
      if (cleared.ok && this.find(task) && !signal.aborted) this.remove(taskId);
      return cleared;
    });
    return done !== undefined;
  }

  /** Answers the question that a task waits for. True when the task goes on. */
  async resolveConflict(
    task: LocalTransferTaskView,
    conflictId: string,
    decision: 'overwrite' | 'skip' | 'keep-both',
  ): Promise<boolean> {
    const { taskId, attempt } = task;
    // The person may answer a question that has since been settled or replaced by another. Such an
    // answer is dropped here without a call.
    if (this.find(task)?.pendingConflict?.conflictId !== conflictId) return false;
    const done = await this.perform(task, 'resolveConflict', async (signal) => {
      const answer = { taskId, attempt, conflictId, decision };
      return this.taken(await window.localTransfer.resolveConflict(answer), signal);
    });
    return done !== undefined;
  }

  private taken(
    answer: ServiceResult<LocalTransferTaskView>,
    signal: AbortSignal,
  ): ServiceResult<LocalTransferTaskView> {
    if (answer.ok && !signal.aborted) this.take(answer.data);
    return answer;
  }
}

export const LocalTransferClient = new LocalTransferList();
