import type { SftpSession } from '../sftp/session';
import { sizeIfArrived } from './arrived';
import { assertUnchanged, parseConfirmation } from './batches';
import { SftpTransferError, transferErrorCode } from './errors';
import type { TransferInspection } from './execution';
import type { SftpTransferHistory } from './history';
import { assertLive } from './live_session';
import { inspectSftpTransferTarget, severalAtOnce } from './preflight';
import { PREPARED_MS, Preparations } from './preparations';
import type { QueuedTransfer, TransferQueue } from './queue';
import { parseTransferIdentity, transferRecord } from './requests';
import type { TransferSources } from './sources';
import { agreementOn, MAX_PREVIOUS_ATTEMPTS } from './state';
import type {
  TransferIdentity,
  TransferRetryCheck,
  TransferRetryPreparation,
  TransferTask,
  TransferTaskDto,
} from './types';

/** One of the transfers that the person is asked about. */
interface RetryItem {
  identity: TransferIdentity;
  inspection: TransferInspection;
}

interface RetryPreparation {
  session: SftpSession;
  items: RetryItem[];
  /** The session may end by itself, after its transfers. */
  letGo(): void;
  /** What the answer has begun. */
  accepted?: Promise<TransferIdentity[]>;
}

/** Tries again what ended badly: one transfer, or all that are left of many. */
export class TransferRetries {
  private readonly preparations = new Preparations<RetryPreparation>();

  constructor(
    private readonly history: () => SftpTransferHistory,
    private readonly sources: TransferSources,
    private readonly queue: TransferQueue,
    private readonly view: (task: TransferTask) => TransferTaskDto,
  ) {}

  async prepareOne(request: unknown): Promise<TransferRetryPreparation> {
    const task = this.requireRetry(parseTransferIdentity(request));
    const { termId } = transferRecord(request);
    const { token, items } = await this.prepare([task], termId, (error) => {
      throw error;
    });
    const [item] = items;
    // It had arrived.
    if (!item) throw new SftpTransferError('SFTP_TRANSFER_UNSUPPORTED');
    const { sourcePath, targetPath } = task;
    const { isDirectory } = item.inspection;
    const conflict = needsAnswer(task, item.inspection);
    return { token, conflict, risksOld: risksOld(task), sourcePath, targetPath, isDirectory };
  }

  /** Of one server. Those that can't be tried again now stay as they are. */
  async prepareSeveral(request: unknown): Promise<TransferRetryCheck> {
    const identities = parseIdentities(transferRecord(request).tasks);
    const tasks = identities.map((identity) => this.requireRetry(identity));
    const refused: TransferRetryCheck['refused'] = [];
    const { token, items } = await this.prepare(tasks, undefined, (error, { taskId }) => {
      refused.push({ taskId, errorCode: transferErrorCode(error) });
    });
    const conflicts = items.map(({ identity, inspection }) => {
      const task = this.history().get(identity);
      return { taskId: task.taskId, path: task.targetPath, conflict: needsAnswer(task, inspection) };
    });
    return { token, conflicts, refused };
  }

  async retryOne(request: unknown): Promise<TransferTaskDto> {
    const identity = parseTransferIdentity(request);
    const { token, allowOverwrite } = parseConfirmation(request);
    const { termId } = transferRecord(request);
    const preparation = this.preparations.find(token);
    const isMeant =
      preparation?.items.length === 1 &&
      JSON.stringify(preparation.items[0]?.identity) === JSON.stringify(identity) &&
      (isNone(termId) || termId === preparation.session.id);
    if (!isMeant) throw new SftpTransferError('SFTP_TRANSFER_RETRY_EXPIRED');
    const { session, items } = preparation;
    if (!preparation.accepted) {
      const [{ inspection }] = items as [RetryItem];
      const task = this.requireRetry(identity);
      await assertUnchanged(task.direction, { ...task, ...inspection }, session);
    }
    const [begun] = await this.begin(preparation, preparation.items, allowOverwrite);
    return this.view(this.history().get(begun as TransferIdentity));
  }

  /** Those that are named, of the ones that were asked about. */
  async retrySeveral(request: unknown): Promise<void> {
    const { token, allowOverwrite } = parseConfirmation(request);
    const { taskIds } = transferRecord(request);
    const preparation = this.preparations.find(token);
    if (!preparation) throw new SftpTransferError('SFTP_TRANSFER_RETRY_EXPIRED');
    if (!Array.isArray(taskIds)) throw new SftpTransferError('SFTP_TRANSFER_INVALID');
    const chosen = new Set(taskIds);
    const items = preparation.items.filter(({ identity }) => chosen.has(identity.taskId));
    await this.begin(preparation, items, allowOverwrite);
  }

  private async prepare(
    tasks: Readonly<TransferTask>[],
    termId: unknown,
    refuse: (error: unknown, task: TransferTask) => void,
  ): Promise<{ token: string; items: RetryItem[] }> {
    const [{ sourceId }] = tasks as [TransferTask];
    const { session, letGo } = await this.openSession(sourceId, termId);
    try {
      await session.settle();
      const found = await severalAtOnce(tasks, async (task) => {
        try {
          const assertCurrent = () => assertLive(session);
          const inspection = await inspectSftpTransferTarget(task.direction, task, session, assertCurrent);
          if (await this.isDone(task, inspection, session)) return [];
          return [{ identity: parseTransferIdentity(task), inspection }];
        } catch (error) {
          assertLive(session);
          refuse(error, task);
          return [];
        }
      });
      const items = found.flat();
      const bytes = Buffer.byteLength(JSON.stringify(items));
      const token = this.preparations.add({ session, items, letGo }, bytes);
      // The person may never answer.
      setTimeout(letGo, PREPARED_MS).unref();
      return { token, items };
    } catch (error) {
      letGo();
      throw error;
    }
  }

  /** Of an end that nobody could confirm, what it left tells how it was. */
  private async isDone(
    task: TransferTask,
    inspection: TransferInspection,
    session: SftpSession,
  ): Promise<boolean> {
    if (task.state !== 'unknown' || !inspection.conflict || inspection.isDirectory) return false;
    // The old file still stands there, which the person agreed to replace.
    if (!needsAnswer(task, inspection)) return false;
    assertLive(session);
    const size = await sizeIfArrived(task, session.files);
    if (size === null) return false;
    const sizes = { completedBytes: size, totalBytes: size };
    this.history().update(task, {
      ...sizes,
      state: 'completed',
      phase: 'finished',
      errorCode: null,
      tracking: true,
    });
    return true;
  }

  /** A session that is open to the task's own server, or else one that no page shows and that ends with its work. */
  private async openSession(
    sourceId: string,
    termId: unknown,
  ): Promise<Pick<RetryPreparation, 'session' | 'letGo'>> {
    const open = isNone(termId)
      ? this.sources.sessionOf(sourceId)
      : this.sources.requireSession(sourceId, termId);
    const session = open ?? (await this.sources.openFor(sourceId));
    const letGo = session.startWork();
    if (!open) session.abandon();
    return { session, letGo };
  }

  /** An answer that comes twice counts once. */
  private begin(
    preparation: RetryPreparation,
    ...answer: [RetryItem[], boolean]
  ): Promise<TransferIdentity[]> {
    preparation.accepted ??= this.admit(preparation, ...answer).catch((error) => {
      delete preparation.accepted;
      throw error;
    });
    return preparation.accepted;
  }

  private async admit(
    { session, letGo }: RetryPreparation,
    items: RetryItem[],
    allowOverwrite: boolean,
  ): Promise<TransferIdentity[]> {
    const prepare = ({ identity, inspection }: RetryItem): QueuedTransfer => {
      const task = this.requireRetry(identity);
      const { direction, sourcePath, targetPath, sourceId } = task;
      const item = { sourcePath, targetPath, ...inspection };
      if (needsAnswer(task, inspection) && !allowOverwrite) {
        throw new SftpTransferError('SFTP_TRANSFER_CONFLICT');
      }
      return {
        task: { ...nextAttempt(task, session), ...agreementOn(inspection) },
        session,
        allowOverwrite: inspection.conflict,
        // The question said so.
        mayRiskOld: risksOld(task),
        checkTarget: async (signal) => {
          this.sources.requireSession(sourceId, session.id);
          await assertUnchanged(direction, item, session, signal);
        },
      };
    };
    assertLive(session);
    const [first] = items;
    const begun = first
      ? this.queue.admit(this.history().source(first.identity.sourceId), items.map(prepare))
      : [];
    letGo();
    return begun.map(parseTransferIdentity);
  }

  private requireRetry(identity: TransferIdentity): Readonly<TransferTask> {
    const task = this.history().get(identity);
    if (!this.view(task).capabilities.retry) throw new SftpTransferError('SFTP_TRANSFER_UNSUPPORTED');
    return task;
  }
}

/** All else has been tried. */
const risksOld = ({ errorCode }: Readonly<TransferTask>) => errorCode === 'SFTP_TRANSFER_NO_ROOM_BESIDE';

/** Once is enough, while the target stays as it was. */
function needsAnswer(task: Readonly<TransferTask>, inspection: TransferInspection): boolean {
  const isAgreed = agreementOn(inspection).agreement === task.agreement;
  return risksOld(task) || (inspection.conflict && !isAgreed);
}

/** A task that has ended names none. */
const isNone = (termId: unknown) => termId === undefined || termId === null;

function parseIdentities(input: unknown): TransferIdentity[] {
  if (!Array.isArray(input) || input.length === 0) throw new SftpTransferError('SFTP_TRANSFER_INVALID');
  const identities = input.map(parseTransferIdentity);
  if (new Set(identities.map(({ sourceId }) => sourceId)).size > 1) {
    throw new SftpTransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
  }
  return identities;
}

/** The attempt that has ended moves to the earlier ones, of which the oldest are forgotten. */
function nextAttempt(task: Readonly<TransferTask>, session: SftpSession): TransferTask {
  const { attempt, state, endedAt, completedBytes, errorCode, previousAttempts } = task;
  if (endedAt === null || (state !== 'failed' && state !== 'canceled' && state !== 'unknown')) {
    throw new SftpTransferError('SFTP_TRANSFER_UNSUPPORTED');
  }
  const last = { attempt, state, endedAt, completedBytes, errorCode };
  return {
    ...task,
    previousAttempts: [...previousAttempts, last].slice(-MAX_PREVIOUS_ATTEMPTS),
    attempt: attempt + 1,
    tracking: true,
    state: 'queued',
    phase: 'queued',
    termId: session.id,
    startedAt: null,
    updatedAt: Date.now(),
    endedAt: null,
    errorCode: null,
    failedFile: undefined,
    totalBytes: null,
    completedBytes: 0,
    bytesPerSecond: 0,
  };
}
