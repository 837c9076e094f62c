import { relative, sep } from 'node:path';
import { sendToPage } from '../../../common/common';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { TransferErrorCode } from '../../../common/transfer_error';
import { isTargetChanged, TransferError, transferErrorCode } from '../../../common/transfer_error';
import { untilAborted } from '../../../common/until_aborted';
import { FTP_CANCELED, type FtpTransferEvent, FtpTransferStatus } from '../../../types/ftp_session';
import { FtpRefusal } from '../../ftp/refusals';
import type { FtpSession } from '../../ftp/sessions';
import { NameTaken, PartRemains } from '../../ftp/store_file';
import type { TransferLine } from '../../ftp/transfer_lines';
import { IN_TASK } from '../../storage/files_beside';
import { KeptPart } from '../../storage/kept_part';
import { type ArrivedFiles, arrivedFiles, forgetArrived } from '../arrived_files';
import type { TransferOrder } from '../execution';
import { choiceOf, FOLDER_ITSELF, leftToMove } from '../left_out';
import { RunningTransfer } from '../running_transfer';
import { AGREED_BEFOREHAND, agreedOnListed } from '../state';
import type { Attempt, MovedItem, PreparedItem } from './moved_item';
import { trackProgress } from './progress';
import { SkippedFiles } from './skipped_files';
import { FolderGone } from './store_local';

/** The numbers of a server's refusals, and what they mean. */
const FAILED_THERE = 451;
const REPLIES: Record<number, TransferErrorCode> = {
  452: 'SFTP_TRANSFER_NO_SPACE',
  530: 'SFTP_TRANSFER_PERMISSION',
  550: 'SFTP_TRANSFER_REFUSED',
  552: 'SFTP_TRANSFER_NO_SPACE',
  553: 'SFTP_TRANSFER_NAME_REFUSED',
};

/** Sends or fetches a file or a folder over FTP, and tells the FTP screen how far it is. */
export class FtpTransfer extends RunningTransfer {
  /** Transfers can't pause, since a server hangs up on a file that rests. */
  override readonly mayPause = false;
  /**
   * The reason of a failure in the words that the person reads; undefined where the screen has been told
   * already.
   */
  failure: unknown;
  readonly whenOver: Promise<void>;
  private sayOver = () => {};
  private counted = 0;
  /** Files of the target folder that somebody has changed since the person was asked, by their paths in it. */
  private changed: ReadonlySet<string> = new Set();

  constructor(
    order: TransferOrder,
    private readonly session: FtpSession,
    /** The line that the item goes over. */
    private readonly line: TransferLine,
    private readonly item: MovedItem,
  ) {
    super(order);
    this.whenOver = new Promise((resolve) => {
      this.sayOver = resolve;
    });
  }

  protected override hasOnlyLostLine(code: TransferErrorCode): boolean {
    return code === 'SFTP_TRANSFER_DISCONNECTED' && this.session.isOpen && this.isWorthAnother;
  }

  override start(): Promise<void> {
    const run = super.start();
    run.then(this.sayOver, this.sayOver);
    return run;
  }

  protected async transfer(): Promise<void> {
    const { session, line, item, signal } = this;
    const cut = new AbortController();
    const stop = () => {
      const reason = new Refusal(session.isOpen ? FTP_CANCELED : say('FTP_CLOSED'));
      cut.abort(reason);
      line.giveUp(reason);
    };
    signal.addEventListener('abort', stop);
    try {
      this.changed = new Set(this.isAsked ? await this.checkTarget() : []);
      this.tell({ status: FtpTransferStatus.pending });
      const skipped = new SkippedFiles();
      for (const inTree of this.changed) skipped.add('REPLACED_CHANGED', `${this.task.sourcePath}/${inTree}`);
      // Until it is prepared, an item may wait for others, and changes nothing.
      const prepared = await untilAborted(cut.signal, item.prepare(cut.signal, skipped, this.attempt));
      if (typeof prepared === 'string') {
        this.tell({ status: FtpTransferStatus.failed, error: prepared });
        return this.refuse(skipped);
      }
      this.agreeOn(prepared);
      await this.move(prepared, skipped, cut.signal);
    } catch (error) {
      if (!(error instanceof TellsItself)) this.failure = error;
      const coded = this.coded(error);
      if (isTargetChanged(coded)) this.askAgain();
      throw coded;
    } finally {
      signal.removeEventListener('abort', stop);
    }
  }

  private agreeOn({ replaced, isDirectory }: PreparedItem): void {
    const { agreement } = this.task;
    if (replaced && agreement === AGREED_BEFOREHAND) this.update({ agreement: agreedOnListed(replaced) });
    // What this attempt leaves in a new folder is its own, so the next one needs no question about it.
    else if (isDirectory && !agreement) this.update({ agreement: AGREED_BEFOREHAND });
  }

  private async move(
    { isDirectory, totalBytes: total, move }: PreparedItem,
    skipped: SkippedFiles,
    signal: AbortSignal,
  ): Promise<void> {
    this.update({ isDirectory });
    this.startMoving(total);
    const progress = trackProgress(
      total,
      (news) => this.tell({ ...news, type: this.task.direction, total, status: FtpTransferStatus.running }),
      (bytes) => this.countUpTo(bytes),
    );
    await move({ signal, progress, attempt: this.attempt });
    const error = skipped.told || undefined;
    this.tell({ status: FtpTransferStatus.success, total, progress: 100, error });
    if (!isDirectory && skipped.count > 0) this.refuse(skipped);
    for (const { path, errorCode } of skipped.files) {
      this.leftOut.add(this.inTree(path) || FOLDER_ITSELF, errorCode);
      this.arrived.delete(path);
      if (errorCode === 'SFTP_TRANSFER_TARGET_CHANGED') this.askAgain();
    }
    const { record } = this.leftOut;
    // The next attempt takes only the files that were left out.
    if (record?.count === record?.files.length) forgetArrived(this.task.taskId);
  }

  /** Has the next attempt ask about what is at the target now. */
  private askAgain(): void {
    this.update({ agreement: undefined });
  }

  /**
   * Tells whether the whole target is looked at. After an earlier attempt has brought many files, each one is
   * looked at by itself instead.
   */
  private get isAsked(): boolean {
    const { allowOverwrite, agreedAt } = this.order;
    return allowOverwrite && agreedAt > (this.task.previousAttempts.at(-1)?.endedAt ?? 0);
  }

  private get attempt(): Attempt {
    const { task } = this;
    const { createdAt, startedAt, previousAttempts, agreement } = task;
    const last = previousAttempts.at(-1);
    const { agreedAt: asked } = this.order;
    // Before a retry nobody is asked about files that had been changed by the end of the last attempt.
    const isUnseen = agreement === AGREED_BEFOREHAND && last && asked > last.endedAt;
    const seen = isUnseen ? createdAt : asked;
    const isChosen = choiceOf(leftToMove(task));
    return {
      earlier: last && { since: createdAt, until: last.endedAt, asked, seen },
      begunAt: last ? (startedAt ?? last.endedAt) : asked,
      arrived: this.arrived,
      memory: this.memory,
      isChosen: (path) => isChosen(this.inTree(path)) && !this.changed.has(this.inTree(path)),
      keepPart: (from, part) => {
        const inTree = this.inTree(from);
        return new KeptPart({
          ...part,
          task: inTree ? `${task.taskId}${IN_TASK}${inTree}` : task.taskId,
          maySurvive: (error) => (this.signal.aborted ? this.maySurvive(error) : this.line.isLost),
        });
      },
    };
  }

  private get arrived(): ArrivedFiles {
    return arrivedFiles(this.task);
  }

  private countUpTo(bytes: number): void {
    const more = bytes - this.counted;
    if (more <= 0) return;
    this.counted = bytes;
    // A count that can't be stored ends every transfer by itself.
    this.count(Promise.resolve(), more).catch(() => {});
  }

  private inTree(path: string): string {
    return relative(this.task.sourcePath, path).replaceAll(sep, '/');
  }

  private tell(news: DistributiveOmit<FtpTransferEvent, 'ftpId' | 'name' | 'fileName'>): void {
    const { name } = this.item;
    const about = { ftpId: this.session.id, name, fileName: name };
    sendToPage(`ftp_${this.task.direction}`, { ...about, ...news } as FtpTransferEvent);
  }

  /** Ends a transfer whose reason the screen has been told already. */
  private refuse({ files: [first] }: SkippedFiles): never {
    throw new TellsItself(first?.errorCode ?? 'SFTP_TRANSFER_TYPE_MISMATCH');
  }

  private coded(error: unknown): unknown {
    if (this.signal.aborted) return error;
    if (this.line.isLost) return new TransferError('SFTP_TRANSFER_DISCONNECTED', { cause: error });
    if (error instanceof FolderGone) return new TransferError('SFTP_TRANSFER_PATH_MISSING');
    if (error instanceof PartRemains) return new TransferError('SFTP_TRANSFER_INCOMPLETE');
    if (error instanceof NameTaken) return new TransferError('SFTP_TRANSFER_CONFLICT');
    const reply = error instanceof FtpRefusal ? (error.code ?? 0) : 0;
    const isNotStored = reply === FAILED_THERE && this.task.direction === 'upload';
    const code = isNotStored ? 'SFTP_TRANSFER_NOT_STORED' : REPLIES[reply];
    return new TransferError(code ?? transferErrorCode(error), { cause: error });
  }
}

class TellsItself extends TransferError {}

type DistributiveOmit<T, K extends PropertyKey> = T extends unknown ? Omit<T, K> : never;
