/*
 * Answers requests about single transfers: what can be done about one, pausing, resuming or
 * canceling it, removing its record, and finding its files here or on the server. The record comes
 * from the history, the running attempt from the queue and the connection from the sources. Paths
 * are taken from the record, not from the request. Actions on a task go through `alone`, which
 * refuses a second one while the first is under way.
 */
import { lstat } from 'node:fs/promises';
import { posix } from 'node:path';
import { systemPath } from '../../common/byte_names';
import { requireHandle } from '../../common/common';
import { TransferError } from '../../common/transfer_error';
import { capabilitiesOf } from './capabilities';
import { assertLive } from './connections';
import type { TransferHistory } from './history';
import type { TransferQueue } from './queue';
import { parseTransferIdentity, transferRecord } from './requests';
import type { TransferSources } from './sources';
import { isActive } from './state';
import type {
  RemovedTransfer,
  TransferAction,
  TransferDirection,
  TransferIdentity,
  TransferRemoteLocation,
  TransferTask,
  TransferTaskDto,
} from './types';

const ACTIONS: readonly unknown[] = ['pause', 'resume', 'cancel', 'stop-tracking'] satisfies TransferAction[];

/** What a person can do about one transfer. The page names it by its ids, and never by a path or a server. */
export class TransferControl {
  /** The ids of the tasks about which something is being done. */
  private readonly busy = new Set<string>();

  constructor(
    private readonly history: () => TransferHistory,
    private readonly sources: TransferSources,
    private readonly queue: TransferQueue,
  ) {}

  /** Gives the task's record, with what can be done about the task now. */
  view(task: TransferTask): TransferTaskDto {
    // A saved server counts as reachable without a session: with no open session and a `serverId`,
    // a retry can be offered while opening the remote place can't.
    const isConnected = this.sources.connectedTermIds(task.sourceId).length > 0;
    const isReachable = isConnected || this.history().source(task.sourceId).serverId !== null;
    const execution = this.queue.find(task.taskId)?.execution;
    return {
      ...task,
      isWaiting: execution?.isWaiting ?? false,
      capabilities: capabilitiesOf(task, execution, isReachable, isConnected),
    };
  }

  async control(request: unknown): Promise<TransferTaskDto> {
    const identity = parseTransferIdentity(request);
    const { action } = transferRecord(request);
    if (!isAction(action)) throw new TransferError('SFTP_TRANSFER_INVALID');
    this.history().get(identity);
    return this.alone(identity, async () => {
      if (action === 'stop-tracking') return this.stopTracking(identity);
      const execution = this.queue.find(identity.taskId)?.execution;
      // A request made for attempt 1 is refused once attempt 2 runs, and so is one for a task that
      // has no execution. The record is read again here, because the task may be over by now.
      const isCurrent = execution?.task.attempt === identity.attempt;
      if (!isCurrent || !isActive(this.history().get(identity))) {
        throw new TransferError('SFTP_TRANSFER_UNSUPPORTED');
      }
      // Only pause, resume and cancel get here, and each is the name of a method of the execution.
      // A new entry in `ACTIONS` needs such a method, or a branch of its own above.
      await execution[action]();
      return this.view(this.history().get(identity));
    });
  }

  /** Finds a running task by its session, its direction and its id alone. */
  async controlRunning(
    termId: string,
    taskId: string,
    direction: TransferDirection,
    action: TransferAction,
  ): Promise<TransferTaskDto> {
    // A task that isn't in the queue gives undefined here, so it fails with the same error as one
    // of another session.
    const running = this.queue.find(taskId);
    if (running?.connection.id !== termId || running.execution.task.direction !== direction) {
      throw new TransferError('SFTP_TRANSFER_NOT_FOUND');
    }
    const { sourceId, attempt } = running.execution.task;
    return this.control({ sourceId, taskId, attempt, action });
  }

  async remove(request: unknown): Promise<RemovedTransfer> {
    return this.history().remove(parseTransferIdentity(request));
  }

  async openLocal(request: unknown): Promise<void> {
    const { direction, sourcePath, targetPath } = this.history().get(parseTransferIdentity(request));
    const path = direction === 'upload' ? sourcePath : targetPath;
    // Fails for a path that is gone before the file manager is asked for. A link is not followed,
    // so one whose target is missing still passes.
    await lstat(systemPath(path));
    await requireHandle('shell').showInFileManager(path);
  }

  async remoteLocation(request: unknown): Promise<TransferRemoteLocation> {
    const task = this.history().get(parseTransferIdentity(request));
    const connection = this.sources.requireConnection(task.sourceId, transferRecord(request).termId);
    const path = task.direction === 'upload' ? task.targetPath : task.sourcePath;
    const isDirectory = async (location: string) => {
      const found = await connection.side(() => assertLive(connection)).find(location);
      if (!found) throw new TransferError('SFTP_TRANSFER_PATH_MISSING');
      return found.kind === 'directory';
    };
    // A file is shown by its parent: `/srv/a.txt` gives `/srv`, which must then be a directory
    // itself. A path that is missing fails at once, without falling back to the parent.
    const directory = (await isDirectory(path)) ? path : posix.dirname(path);
    if (directory !== path && !(await isDirectory(directory))) {
      throw new TransferError('SFTP_TRANSFER_TYPE_MISMATCH');
    }
    return { termId: connection.id, connectionKey: connection.connectionKey, path: directory };
  }

  private stopTracking(identity: TransferIdentity): TransferTaskDto {
    if (this.history().get(identity).state !== 'unknown') {
      throw new TransferError('SFTP_TRANSFER_UNSUPPORTED');
    }
    return this.history().update(identity, { tracking: false });
  }

  /** Does one thing at a time about a task: another request meanwhile is refused. */
  private async alone<T>({ taskId }: TransferIdentity, work: () => Promise<T> | T): Promise<T> {
    // Nothing is awaited between this check and the `add`, so two requests can't both get past it.
    if (this.busy.has(taskId)) throw new TransferError('SFTP_TRANSFER_BUSY');
    this.busy.add(taskId);
    try {
      // The `await` is needed: without it `finally` would free the task while the work is still
      // going on.
      return await work();
    } finally {
      this.busy.delete(taskId);
    }
  }
}

const isAction = (action: unknown): action is TransferAction => ACTIONS.includes(action);
