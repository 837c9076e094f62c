import type {
  TransferEvent,
  TransferRemoteLocation,
  TransferRetryPreparation,
  TransferTaskDto,
} from '../../../class/transfer/types';
import type { ServiceResult } from '../../../types/service_result';
import type { Chosen, Conflict } from '../use_conflict_question';
import { type TransferActionKey, TransferClient } from './transfer_client';

/** The server that a page has open, or one that this device once moved files to or from. */
export type TransferScope = { connectionKey: string } | { sourceId: string };

export type RemoteTransferAction = Exclude<TransferActionKey, 'probe' | 'resolveConflict'>;

interface ActionQuestions {
  /** Asked before anything is done. */
  confirm?: (() => Promise<boolean>) | undefined;
  /** Asked before a retry, which may find something at its target. */
  confirmRetry?: (preparation: TransferRetryPreparation) => Promise<boolean>;
}

interface ActionOutcome {
  ok: boolean;
  /** The place on the server that the page is to show, if the action asked for one. */
  location: TransferRemoteLocation | null;
}

const isLocalSide = ({ direction }: TransferTaskDto, action: RemoteTransferAction) =>
  (direction === 'upload') === (action === 'revealSource');

/** Whether the transfer's outcome is unknown and the person hasn't given it up. */
const isTracked = ({ state, tracking }: TransferTaskDto) => state === 'unknown' && tracking;

type Settle = (targets: Conflict[]) => Promise<Chosen[] | undefined>;

/** The uploads and downloads of one server. */
class RemoteTransferClient extends TransferClient<TransferTaskDto, RemoteTransferAction> {
  protected readonly generalCode = 'SFTP_TRANSFER_FAILED';

  constructor(
    private readonly scope: TransferScope,
    private readonly onIdle: () => void,
  ) {
    super();
    if ('sourceId' in scope) this.adopt(scope.sourceId);
  }

  protected override rest(): void {
    this.onIdle();
  }

  protected listen(): () => void {
    return window.sftp_transfer_callbacks.on((event) => this.receive(event));
  }

  private receive(event: TransferEvent): void {
    const { ownerId } = this.state;
    if (event.type === 'storage-error') this.stopAll(event.errorCode);
    // An event means that there is room to store transfers again.
    else if (this.state.error !== null && !this.state.loading) void this.refresh();
    // The server's first transfer has just created its history.
    else if (ownerId === null) void this.refresh();
    else if (event.sourceId !== ownerId || this.isOld(event.revision)) return;
    else if (event.type === 'removed') this.remove(event.taskId, event.revision);
    else this.take(event.task, event.revision);
  }

  protected async load(signal: AbortSignal): Promise<ServiceResult<unknown>> {
    if ('connectionKey' in this.scope) {
      const source = await window.sftp.resolveTransferSource(this.scope);
      if (signal.aborted || !source.ok) return source;
      this.adopt(source.data?.sourceId ?? null);
    }
    const { ownerId: sourceId } = this.state;
    if (sourceId === null) {
      this.state.loaded = true;
      return { ok: true, data: null };
    }
    const list = await window.sftp.listTransferTasks({ sourceId });
    if (!signal.aborted && list.ok && list.data.sourceId === sourceId) {
      this.takeList(list.data.revision, list.data.tasks);
    }
    return list;
  }

  protected offers(task: TransferTaskDto, action: RemoteTransferAction): boolean {
    const { state, tracking, capabilities: may } = task;
    switch (action) {
      case 'pause':
        return state === 'running' && may.pause;
      case 'resume':
        return state === 'paused' && may.resume;
      case 'cancel':
        return ['queued', 'running', 'paused'].includes(state) && may.cancel;
      case 'retry':
        return !['queued', 'running', 'paused'].includes(state) && may.retry;
      case 'stopTracking':
        return isTracked(task) && may.stopTracking;
      case 'clear':
        if (isTracked(task)) return may.stopTracking;
        return (['completed', 'failed', 'canceled'].includes(state) || !tracking) && may.remove;
      default:
        return isLocalSide(task, action) ? may.openLocal : may.openRemote;
    }
  }

  async act(
    task: TransferTaskDto,
    action: RemoteTransferAction,
    questions: ActionQuestions = {},
  ): Promise<ActionOutcome> {
    const done = await this.perform(task, action, async (signal) => {
      if (questions.confirm && !(await questions.confirm())) return undefined;
      return this.isStill(task, action, signal) ? this.run(task, action, questions, signal) : undefined;
    });
    return { ok: done !== undefined, location: done?.data ?? null };
  }

  /** Transfers that ended badly and could be sent again, unless a newer one had the same target. */
  unfinished(): TransferTaskDto[] {
    const newest = {
      upload: new Map<string, TransferTaskDto>(),
      download: new Map<string, TransferTaskDto>(),
    };
    for (const task of this.state.tasks) {
      const ofTarget = newest[task.direction];
      const other = ofTarget.get(task.targetPath);
      if (!other || other.createdAt <= task.createdAt) ofTarget.set(task.targetPath, task);
    }
    const busy = new Set(this.state.pending.keys());
    return [...newest.upload.values(), ...newest.download.values()].filter(
      (task) =>
        (task.state === 'failed' || isTracked(task)) && !busy.has(task.taskId) && this.offers(task, 'retry'),
    );
  }

  /** Sends all unfinished transfers again. `settle` asks which of them may replace something. */
  async retryAll(settle: Settle): Promise<ServiceResult<null>> {
    const tried = new Set<string>();
    for (;;) {
      // When a connection has just been lost, its transfers end one after the other. So look for more of them
      // each time.
      const tasks = this.unfinished().filter(({ taskId }) => !tried.has(taskId));
      if (tasks.length === 0) return { ok: true, data: null };
      for (const { taskId } of tasks) tried.add(taskId);
      const result = await this.retrySeveral(tasks, settle);
      if (!result.ok) return result;
    }
  }

  private async retrySeveral(tasks: TransferTaskDto[], settle: Settle): Promise<ServiceResult<null>> {
    const done: ServiceResult<null> = { ok: true, data: null };
    const identities = tasks.map(({ sourceId, taskId, attempt }) => ({ sourceId, taskId, attempt }));
    const check = await window.sftp.prepareTransferRetries({ tasks: identities });
    if (!check.ok) return check;
    const { token, conflicts, refused } = check.data;
    for (const { taskId, errorCode } of refused) this.state.taskErrors.set(taskId, errorCode);
    const chosen = await settle(conflicts.map((item) => ({ ...item, merges: item.isDirectory })));
    if (!chosen?.length) return done;
    const paths = new Set(chosen.map(({ path }) => path));
    const taskIds = conflicts.filter(({ path }) => paths.has(path)).map(({ taskId }) => taskId);
    const allowOverwrite = chosen.some(({ replace }) => replace);
    const begun = await window.sftp.retryTransfers({ token, taskIds, allowOverwrite });
    return begun.ok ? done : begun;
  }

  /** Whether an action is still possible after a question, during which the task went on. */
  private isStill(task: TransferTaskDto, action: RemoteTransferAction, signal: AbortSignal): boolean {
    const now = this.find(task);
    return !signal.aborted && now !== undefined && this.can(now, action, true);
  }

  private async run(
    task: TransferTaskDto,
    action: RemoteTransferAction,
    { confirmRetry }: ActionQuestions,
    signal: AbortSignal,
  ): Promise<ServiceResult<TransferRemoteLocation | null> | undefined> {
    const { sourceId, taskId, attempt } = task;
    const identity = { sourceId, taskId, attempt };
    const { sftp } = window;
    switch (action) {
      case 'clear': {
        if (isTracked(task)) {
          const givenUp = await sftp.controlTransfer({ ...identity, action: 'stop-tracking' });
          if (!givenUp.ok) return givenUp;
        }
        const removed = await sftp.removeTransfer(identity);
        if (!removed.ok) return removed;
        if (!signal.aborted) this.remove(taskId, removed.data.revision);
        return { ok: true, data: null };
      }
      case 'revealSource':
      case 'revealTarget': {
        if (!isLocalSide(task, action)) return sftp.getTransferRemoteLocation(identity);
        const opened = await sftp.openTransferLocal(identity);
        return opened.ok ? { ok: true, data: null } : opened;
      }
      case 'retry': {
        const prepared = await sftp.prepareTransferRetry(identity);
        if (!prepared.ok) return prepared;
        const { token, conflict } = prepared.data;
        // Where there is nothing to ask, the person may have gone elsewhere meanwhile.
        if (conflict) {
          const isAgreed = this.isStill(task, action, signal) && (await confirmRetry?.(prepared.data));
          if (!isAgreed || !this.isStill(task, action, signal)) return undefined;
        }
        return this.taken(await sftp.retryTransfer({ ...identity, token, allowOverwrite: conflict }), signal);
      }
      default: {
        const name = action === 'stopTracking' ? 'stop-tracking' : action;
        return this.taken(await sftp.controlTransfer({ ...identity, action: name }), signal);
      }
    }
  }

  private taken(answer: ServiceResult<TransferTaskDto>, signal: AbortSignal): ServiceResult<null> {
    if (!answer.ok) return answer;
    if (!signal.aborted) this.take(answer.data, answer.data.sequence);
    return { ok: true, data: null };
  }
}

/** One client for each server, however many places show it. */
const clients = new Map<string, RemoteTransferClient>();

const workspaceKey = (connectionKey: string) => `workspace:${connectionKey}`;

export function historyClientFor(scope: TransferScope): RemoteTransferClient {
  const key = 'connectionKey' in scope ? workspaceKey(scope.connectionKey) : `source:${scope.sourceId}`;
  const known = clients.get(key);
  if (known) return known;
  const client = new RemoteTransferClient(scope, () => {
    if (clients.get(key) === client) clients.delete(key);
  });
  clients.set(key, client);
  return client;
}

/** Loads a server's history again when a session begins. When one ends, events tell what changed. */
export function refreshWorkspaceHistory(connectionKey: string): void {
  void clients.get(workspaceKey(connectionKey))?.refresh();
}
