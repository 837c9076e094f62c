import { lstat } from 'node:fs/promises';
import { posix } from 'node:path';
import { systemPath } from '../../common/byte_names';
import { requireHandle } from '../../common/common';
import type { SftpSession } from '../sftp/session';
import { sftpSessions } from '../sftp/sessions';
import { assertUnchanged, parseConfirmation } from './batches';
import { transferStat } from './bounded_wait';
import { capabilitiesOf } from './capabilities';
import { SftpTransferError } from './errors';
import type { TransferInspection } from './execution';
import type { SftpTransferHistory } from './history';
import { assertLive, requireLiveSession } from './live_session';
import { inspectSftpTransferTarget } from './preflight';
import { Preparations } from './preparations';
import type { TransferQueue } from './queue';
import { parseTransferIdentity, transferRecord } from './requests';
import { isNoMatch, type TransferSources } from './sources';
import { isActive } from './state';
import type {
  RemovedTransfer,
  TransferAction,
  TransferDirection,
  TransferIdentity,
  TransferRemoteLocation,
  TransferRetryPreparation,
  TransferTask,
  TransferTaskDto,
} from './types';

const ACTIONS: readonly unknown[] = ['pause', 'resume', 'cancel', 'stop-tracking'] satisfies TransferAction[];

/** A retry that the person is asked about. */
interface RetryPreparation {
  identity: TransferIdentity;
  session: SftpSession;
  inspection: TransferInspection;
  /** The attempt that the answer has begun. */
  acceptedAttempt?: number;
}

/** What a person does about one transfer. The page names it, and never a path or a server. */
export class TransferControl {
  private readonly preparations = new Preparations<RetryPreparation>();
  /** Ids of the tasks about which something is being done. */
  private readonly busy = new Set<string>();

  constructor(
    private readonly history: () => SftpTransferHistory,
    private readonly sources: TransferSources,
    private readonly queue: TransferQueue,
  ) {}

  /** Also what can be done about it now. */
  view(task: TransferTask): TransferTaskDto {
    const isConnected = this.sources.connectedTermIds(task.sourceId).length > 0;
    const execution = this.queue.find(task.taskId)?.execution;
    return { ...task, capabilities: capabilitiesOf(task, execution, isConnected) };
  }

  async control(request: unknown): Promise<TransferTaskDto> {
    const identity = parseTransferIdentity(request);
    const { action } = transferRecord(request);
    if (!isAction(action)) throw new SftpTransferError('SFTP_TRANSFER_INVALID');
    this.history().get(identity);
    return this.alone(identity, async () => {
      if (action === 'stop-tracking') return this.stopTracking(identity);
      const execution = this.queue.find(identity.taskId)?.execution;
      const isCurrent = execution?.task.attempt === identity.attempt;
      if (!isCurrent || !isActive(this.history().get(identity))) {
        throw new SftpTransferError('SFTP_TRANSFER_UNSUPPORTED');
      }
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
    const running = this.queue.find(taskId);
    if (running?.session.id !== termId || running.execution.task.direction !== direction) {
      throw new SftpTransferError('SFTP_TRANSFER_NOT_FOUND');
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
    await lstat(systemPath(path));
    await requireHandle('shell').showInFileManager(path);
  }

  async remoteLocation(request: unknown): Promise<TransferRemoteLocation> {
    const { task, session } = this.findSession(request);
    const path = task.direction === 'upload' ? task.targetPath : task.sourcePath;
    const isDirectory = async (location: string) => {
      assertLive(session);
      return (await transferStat(session.files, location)).isDirectory();
    };
    const directory = (await isDirectory(path)) ? path : posix.dirname(path);
    if (directory !== path && !(await isDirectory(directory))) {
      throw new SftpTransferError('SFTP_TRANSFER_TYPE_MISMATCH');
    }
    return { termId: session.id, connectionKey: session.connectionKey, path: directory };
  }

  async prepareRetry(request: unknown): Promise<TransferRetryPreparation> {
    const { task, session } = this.findSession(request);
    this.requireRetry(task);
    const inspection = await inspectSftpTransferTarget(task.direction, task, session, () =>
      assertLive(session),
    );
    const identity = parseTransferIdentity(task);
    const token = this.preparations.add({ identity, session, inspection });
    const { sourcePath, targetPath } = task;
    const { conflict, isDirectory } = inspection;
    return { token, conflict, risksOld: risksOld(task), sourcePath, targetPath, isDirectory };
  }

  async retry(request: unknown): Promise<TransferTaskDto> {
    const identity = parseTransferIdentity(request);
    const { token, allowOverwrite } = parseConfirmation(request);
    const { termId } = transferRecord(request);
    const preparation = this.preparations.find(token);
    const isMeant =
      preparation !== undefined &&
      JSON.stringify(preparation.identity) === JSON.stringify(identity) &&
      (isNone(termId) || termId === preparation.session.id);
    if (!isMeant) throw new SftpTransferError('SFTP_TRANSFER_RETRY_EXPIRED');
    if (preparation.acceptedAttempt !== undefined) {
      return this.view(this.history().get({ ...identity, attempt: preparation.acceptedAttempt }));
    }
    return this.alone(identity, () => this.beginRetry(preparation, allowOverwrite));
  }

  private async beginRetry(preparation: RetryPreparation, allowOverwrite: boolean): Promise<TransferTaskDto> {
    const { identity, session, inspection } = preparation;
    const choice = { ...identity, termId: session.id };
    const { task } = this.findSession(choice);
    this.requireRetry(task);
    const { direction, sourcePath, targetPath } = task;
    const item = { sourcePath, targetPath, ...inspection };
    await assertUnchanged(direction, item, session);
    assertLive(session);
    if (inspection.conflict && !allowOverwrite) throw new SftpTransferError('SFTP_TRANSFER_CONFLICT');

    const claims = this.queue.claim(direction, this.history().source(task.sourceId), [targetPath]);
    const [claim] = claims ?? [];
    if (claim === undefined) throw new SftpTransferError('SFTP_TRANSFER_BUSY');
    let view: TransferTaskDto;
    try {
      view = this.history().update(identity, nextAttempt(task, session));
    } catch (error) {
      this.queue.release([claim]);
      throw error;
    }
    const { attempt } = view;
    preparation.acceptedAttempt = attempt;
    this.queue.add({
      task: this.history().get({ ...identity, attempt }),
      claim,
      session,
      allowOverwrite: inspection.conflict,
      // The question said so.
      mayRiskOld: risksOld(task),
      checkTarget: async (signal) => {
        this.findSession({ ...choice, attempt });
        await assertUnchanged(direction, item, session, signal);
      },
    });
    return view;
  }

  private stopTracking(identity: TransferIdentity): TransferTaskDto {
    if (this.history().get(identity).state !== 'unknown') {
      throw new SftpTransferError('SFTP_TRANSFER_UNSUPPORTED');
    }
    const view = this.history().update(identity, { tracking: false });
    this.queue.giveUp(identity.taskId);
    return view;
  }

  /** An open session with the task's own server: the one that is named, or any. */
  private findSession(request: unknown): { task: Readonly<TransferTask>; session: SftpSession } {
    const task = this.history().get(parseTransferIdentity(request));
    const { termId } = transferRecord(request);
    const isItsOwn = (session: SftpSession) => this.sources.find(session)?.sourceId === task.sourceId;
    if (!isNone(termId)) {
      const session = requireLiveSession(termId);
      if (!isItsOwn(session)) throw new SftpTransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
      return { task, session };
    }
    for (const session of sftpSessions().all()) {
      try {
        if (isItsOwn(session)) return { task, session };
      } catch (error) {
        if (!isNoMatch(error)) throw error;
      }
    }
    throw new SftpTransferError('SFTP_TRANSFER_DISCONNECTED');
  }

  private requireRetry(task: TransferTask): void {
    if (!this.view(task).capabilities.retry) throw new SftpTransferError('SFTP_TRANSFER_UNSUPPORTED');
  }

  /** One thing at a time is done about a task; who comes meanwhile is told so. */
  private async alone<T>({ taskId }: TransferIdentity, work: () => Promise<T> | T): Promise<T> {
    if (this.busy.has(taskId)) throw new SftpTransferError('SFTP_TRANSFER_BUSY');
    this.busy.add(taskId);
    try {
      return await work();
    } finally {
      this.busy.delete(taskId);
    }
  }
}

/** All else has been tried. */
const risksOld = ({ errorCode }: Readonly<TransferTask>) => errorCode === 'SFTP_TRANSFER_NO_ROOM_BESIDE';

const isAction = (action: unknown): action is TransferAction => ACTIONS.includes(action);

/** A task that has ended names none. */
const isNone = (termId: unknown) => termId === undefined || termId === null;

/** The attempt that has ended moves to the earlier ones. */
function nextAttempt(task: Readonly<TransferTask>, session: SftpSession): Partial<TransferTask> {
  const { attempt, state, endedAt, completedBytes, errorCode, previousAttempts } = task;
  if ((state !== 'failed' && state !== 'canceled') || endedAt === null) {
    throw new SftpTransferError('SFTP_TRANSFER_UNSUPPORTED');
  }
  return {
    previousAttempts: [...previousAttempts, { attempt, state, endedAt, completedBytes, errorCode }],
    attempt: attempt + 1,
    state: 'queued',
    phase: 'queued',
    termId: session.id,
    startedAt: null,
    endedAt: null,
    errorCode: null,
    failedFile: undefined,
    totalBytes: null,
    completedBytes: 0,
    bytesPerSecond: 0,
  };
}
