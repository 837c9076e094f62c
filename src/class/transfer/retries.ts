import { TransferError, type TransferErrorCode, transferErrorCode } from '../../common/transfer_error';
import { sizeIfArrived } from './arrived';
import { findChanged, parseConfirmation } from './batches';
import type { TransferConnection } from './connection';
import { assertLive } from './connections';
import type { TransferInspection } from './execution';
import type { TransferHistory } from './history';
import { leftToMove } from './left_out';
import { inspectSftpTransferTarget, severalAtOnce } from './preflight';
import { PREPARED_MS, Preparations } from './preparations';
import type { LastAnswer, QueuedTransfer, TransferQueue } from './queue';
import { parseTransferIdentity, transferRecord } from './requests';
import type { TransferSources } from './sources';
import { AGREED_BEFOREHAND, agreedOnListed, agreementOn, MAX_PREVIOUS_ATTEMPTS } from './state';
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
  connection: TransferConnection;
  items: RetryItem[];
  /** Lets the connection end, once its transfers are over and nobody shows it. */
  letGo(): void;
  /** The transfers that the person's answer has begun. */
  accepted?: Promise<TransferIdentity[]>;
}

/** Tries transfers again that ended badly: a single one, or all that are left of many. */
export class TransferRetries {
  private readonly preparations = new Preparations<RetryPreparation>();

  constructor(
    private readonly history: () => TransferHistory,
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
    // The file had arrived after all, and is noted as completed.
    if (!item) throw new TransferError('SFTP_TRANSFER_UNSUPPORTED');
    const { sourcePath, targetPath } = task;
    const { isDirectory } = item.inspection;
    const conflict = needsAnswer(task, item.inspection);
    return { token, conflict, risksOld: risksOld(task), sourcePath, targetPath, isDirectory };
  }

  /**
   * Tries a transfer again that has lost nothing but its line. Nobody is asked: what has changed at the target since the
   * last answer stays as it is.
   */
  async goOn(cut: QueuedTransfer): Promise<void> {
    const { connection } = cut;
    const letGo = connection.startWork();
    try {
      await this.beginNext(cut);
    } catch (error) {
      // The next line may have been lost as well.
      if (connection.isOpen && connection.isSilent) return await this.goOn(cut);
      // The transfer stays as it ended, and the person can try again.
      if (transferErrorCode(error) === 'SFTP_TRANSFER_FAILED') console.error(error);
    } finally {
      letGo();
    }
  }

  private async beginNext({ makeExecution: _, ...cut }: QueuedTransfer): Promise<void> {
    const { connection } = cut;
    await connection.untilReached();
    await connection.settle();
    // Removes what the cut has left there: it may take long until somebody logs in again and finds it.
    await connection.tidy();
    const task = this.requireRetry(parseTransferIdentity(cut.task));
    const [item] = await this.inspect([task], connection, (error) => {
      throw error;
    });
    if (!item) return;
    if (isAnswered(task, item.inspection)) {
      // The person's answer to the last attempt still counts.
      const next = { ...nextAttempt(task, connection), leftOut: leftToMove(task) };
      this.queue.admit(this.history().source(task.sourceId), [{ ...cut, allowOverwrite: true, task: next }]);
    } else if (!needsAnswer(task, item.inspection)) await this.admit(connection, [item], false);
    // A new folder whose name is taken stays unknown: it may be this very one, whole, whose last step had no answer.
    else if (!item.inspection.isDirectory) this.note(task, 'failed', 'SFTP_TRANSFER_TARGET_CHANGED');
  }

  /**
   * Looks at several transfers with one server. Those that can't be tried again now are named, and stay as
   * they are.
   */
  async prepareSeveral(request: unknown): Promise<TransferRetryCheck> {
    const identities = parseIdentities(transferRecord(request).tasks);
    const tasks = identities.map((identity) => this.requireRetry(identity));
    const refused: TransferRetryCheck['refused'] = [];
    const { token, items } = await this.prepare(tasks, undefined, (error, { taskId }) => {
      refused.push({ taskId, errorCode: transferErrorCode(error) });
    });
    const conflicts = items.map(({ identity, inspection }) => {
      const task = this.history().get(identity);
      const { taskId, targetPath: path } = task;
      return {
        taskId,
        path,
        conflict: needsAnswer(task, inspection),
        isDirectory: inspection.isDirectory,
      };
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
      (isNone(termId) || termId === preparation.connection.id);
    if (!isMeant) throw new TransferError('SFTP_TRANSFER_RETRY_EXPIRED');
    const { connection, items } = preparation;
    if (!preparation.accepted) {
      const [{ inspection }] = items as [RetryItem];
      const task = this.requireRetry(identity);
      await findChanged(task.direction, { ...task, ...inspection, leftOut: leftToMove(task) }, connection);
    }
    const [begun] = await this.begin(preparation, preparation.items, allowOverwrite);
    return this.view(this.history().get(begun as TransferIdentity));
  }

  /** Begins those transfers that the person has chosen among the ones in the question. */
  async retrySeveral(request: unknown): Promise<void> {
    const { token, allowOverwrite } = parseConfirmation(request);
    const { taskIds } = transferRecord(request);
    const preparation = this.preparations.find(token);
    if (!preparation) throw new TransferError('SFTP_TRANSFER_RETRY_EXPIRED');
    if (!Array.isArray(taskIds)) throw new TransferError('SFTP_TRANSFER_INVALID');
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
    const { connection, letGo } = await this.openConnection(sourceId, termId);
    try {
      await connection.settle();
      const items = await this.inspect(tasks, connection, refuse);
      const bytes = Buffer.byteLength(JSON.stringify(items));
      const token = this.preparations.add({ connection, items, letGo }, bytes);
      // The person may never answer.
      setTimeout(letGo, PREPARED_MS).unref();
      return { token, items };
    } catch (error) {
      letGo();
      throw error;
    }
  }

  /** Looks at what the next attempts would replace. Attempts that aren't needed any more are left out. */
  private async inspect(
    tasks: Readonly<TransferTask>[],
    connection: TransferConnection,
    refuse: (error: unknown, task: TransferTask) => void,
  ): Promise<RetryItem[]> {
    const found = await severalAtOnce(tasks, async (task) => {
      try {
        const assertCurrent = () => assertLive(connection);
        const item = { ...task, leftOut: leftToMove(task) };
        const inspection = await inspectSftpTransferTarget(task.direction, item, connection, assertCurrent);
        if (await this.isDone(task, inspection, connection)) return [];
        return [{ identity: parseTransferIdentity(task), inspection }];
      } catch (error) {
        assertLive(connection);
        refuse(error, task);
        return [];
      }
    });
    return found.flat();
  }

  /** Tells whether a file whose end nobody could confirm has arrived whole. The task is then completed. */
  private async isDone(
    task: TransferTask,
    inspection: TransferInspection,
    connection: TransferConnection,
  ): Promise<boolean> {
    if (task.state !== 'unknown' || !inspection.conflict || inspection.isDirectory) return false;
    // The file at the target is still the old one, which the person agreed to replace.
    if (stillStands(task, inspection)) return false;
    assertLive(connection);
    const size = await sizeIfArrived(
      task,
      connection.side(() => assertLive(connection)),
    );
    if (size === null) return false;
    this.note(task, 'completed', null, { completedBytes: size, totalBytes: size });
    return true;
  }

  /** Notes how a transfer has ended, when nobody could tell that before. */
  private note(
    task: Readonly<TransferTask>,
    state: 'completed' | 'failed',
    errorCode: TransferErrorCode | null,
    sizes = {},
  ): void {
    this.history().update(task, { ...sizes, state, phase: 'finished', errorCode, tracking: true });
  }

  /**
   * Gives a connection that is open to the task's own server, or else a new one that no page shows and that
   * ends with its work.
   */
  private async openConnection(
    sourceId: string,
    termId: unknown,
  ): Promise<Pick<RetryPreparation, 'connection' | 'letGo'>> {
    const open = isNone(termId)
      ? this.sources.connectionOf(sourceId)
      : this.sources.requireConnection(sourceId, termId);
    const connection = open ?? (await this.sources.openFor(sourceId));
    const letGo = connection.startWork();
    if (!open) connection.abandon();
    return { connection, letGo };
  }

  /** Begins what the person has chosen. An answer that comes twice counts once. */
  private begin(
    preparation: RetryPreparation,
    ...answer: [RetryItem[], boolean]
  ): Promise<TransferIdentity[]> {
    const begin = async () => {
      try {
        const begun = await this.admit(preparation.connection, ...answer);
        preparation.letGo();
        return begun;
      } catch (error) {
        delete preparation.accepted;
        throw error;
      }
    };
    preparation.accepted ??= begin();
    return preparation.accepted;
  }

  private async admit(
    connection: TransferConnection,
    items: RetryItem[],
    allowOverwrite: boolean,
  ): Promise<TransferIdentity[]> {
    const prepare = ({ identity, inspection }: RetryItem): QueuedTransfer => {
      const task = this.requireRetry(identity);
      const { direction, sourcePath, targetPath, sourceId } = task;
      // Where the folder at the target has gone meanwhile, all of it is moved anew.
      const leftOut = inspection.conflict ? leftToMove(task) : undefined;
      const answer = this.answerFor(task, inspection);
      const item = { sourcePath, targetPath, leftOut, ...inspection, ...answer };
      if (needsAnswer(task, inspection) && !allowOverwrite) {
        throw new TransferError('SFTP_TRANSFER_CONFLICT');
      }
      return {
        task: {
          ...nextAttempt(task, connection),
          ...(task.agreement === AGREED_BEFOREHAND || isAnswered(task, inspection)
            ? {}
            : agreementOn(inspection)),
          leftOut,
        },
        connection,
        allowOverwrite: inspection.conflict,
        ...answer,
        // The question has named the risk.
        mayRiskOld: risksOld(task),
        checkTarget: async (signal) => {
          this.sources.requireConnection(sourceId, connection.id);
          return findChanged(direction, item, connection, signal);
        },
      };
    };
    assertLive(connection);
    const [first] = items;
    const begun = first
      ? this.queue.admit(this.history().source(first.identity.sourceId), items.map(prepare))
      : [];
    return begun.map(parseTransferIdentity);
  }

  /**
   * What the person has agreed to replace by now. The question before a retry names a folder and none of its files, so
   * what has changed in there since the first answer isn't agreed on. Files that were left out are named, each one.
   */
  private answerFor(task: Readonly<TransferTask>, inspection: TransferInspection): LastAnswer {
    const { taskId, state, createdAt, previousAttempts, agreedUpTo = createdAt } = task;
    const { isDirectory, standing } = inspection;
    const now = { standing, agreedAt: Date.now() };
    if (!isDirectory || !standing || state === 'completed') return now;
    const last = this.queue.lastAnswer(taskId);
    const agreed = last?.standing ?? standing.asOld(agreedUpTo);
    if (!isAnswered(task, inspection)) return { ...now, standing: agreed };
    // After a new start of the program, the answer is known to be no older than this.
    const since = previousAttempts.findLast((attempt) => attempt.state === 'completed')?.endedAt ?? createdAt;
    return { standing: agreed, agreedAt: last?.agreedAt ?? since };
  }

  private requireRetry(identity: TransferIdentity): Readonly<TransferTask> {
    const task = this.history().get(identity);
    if (!this.view(task).capabilities.retry) throw new TransferError('SFTP_TRANSFER_UNSUPPORTED');
    return task;
  }
}

/** Tells whether the only way left is to write over the old file, which a lost line would leave half done. */
const risksOld = ({ errorCode }: Readonly<TransferTask>) => errorCode === 'SFTP_TRANSFER_NO_ROOM_BESIDE';

/**
 * Tells whether the person's answer to the last attempt still counts: it was about this folder, and the attempt hasn't
 * done all that it could.
 */
const isAnswered = (
  { state, agreement, errorCode }: Readonly<TransferTask>,
  { isDirectory, conflict }: TransferInspection,
): boolean =>
  isDirectory &&
  conflict &&
  agreement !== undefined &&
  state !== 'completed' &&
  errorCode !== 'SFTP_TRANSFER_TARGET_CHANGED';

/**
 * Tells whether the person has to be asked before this attempt. One yes is enough while the target stays as
 * it was.
 */
function needsAnswer(task: Readonly<TransferTask>, inspection: TransferInspection): boolean {
  if (isAnswered(task, inspection)) return false;
  const { newest, listed } = inspection;
  const { agreement = '', endedAt } = task;
  const isAsBefore = agreement === AGREED_BEFOREHAND || agreement === agreedOnListed(listed ?? '');
  const isAgreed = agreement.startsWith(AGREED_BEFOREHAND)
    ? isAsBefore && Math.floor(newest) <= (endedAt ?? 0)
    : stillStands(task, inspection);
  return risksOld(task) || (inspection.replaces && !isAgreed);
}

const stillStands = (task: Readonly<TransferTask>, inspection: TransferInspection): boolean =>
  agreementOn(inspection).agreement === task.agreement;

/** The page hands over a task's own `termId`, which is null once the task has ended. */
const isNone = (termId: unknown) => termId === undefined || termId === null;

function parseIdentities(input: unknown): TransferIdentity[] {
  if (!Array.isArray(input) || input.length === 0) throw new TransferError('SFTP_TRANSFER_INVALID');
  const identities = input.map(parseTransferIdentity);
  if (new Set(identities.map(({ sourceId }) => sourceId)).size > 1) {
    throw new TransferError('SFTP_TRANSFER_SOURCE_MISMATCH');
  }
  return identities;
}

/**
 * The record of a task's next attempt. The one that has ended moves to the earlier attempts, of which the
 * oldest are forgotten.
 */
function nextAttempt(task: Readonly<TransferTask>, connection: TransferConnection): TransferTask {
  const { attempt, state, endedAt, completedBytes, errorCode, previousAttempts } = task;
  if (endedAt === null || state === 'queued' || state === 'running' || state === 'paused') {
    throw new TransferError('SFTP_TRANSFER_UNSUPPORTED');
  }
  const last = { attempt, state, endedAt, completedBytes, errorCode };
  return {
    ...task,
    previousAttempts: [...previousAttempts, last].slice(-MAX_PREVIOUS_ATTEMPTS),
    attempt: attempt + 1,
    tracking: true,
    state: 'queued',
    phase: 'queued',
    termId: connection.id,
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
