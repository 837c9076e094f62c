import { sep } from 'node:path';
import { LocalTransferError, type LocalTransferErrorCode } from '../../class/local_transfer/transfer_error';
import type { LocalTransferItem } from '../../types/local_transfer';
import { BesideNotes } from '../beside_notes';
import type { Progress } from '../operations';
import type { LocalTransferAnswer, LocalTransferQuestion, TransferNews } from './messages';

const MAX_PARTIAL_PATHS = 1000;

/** What a transfer has done so far, and what of it may lie about half done. */
export class Ledger {
  private readonly partialFiles = new Set<string>();
  readonly beside = new BesideNotes(() => this.tell());
  completedBytes = 0;
  private totals: { totalFiles: number; totalBytes: number } | null = null;
  private completedFiles = 0;
  private newItems: LocalTransferItem[] = [];
  private firstError: LocalTransferErrorCode | null = null;

  constructor(private readonly progress: Progress<TransferNews, LocalTransferAnswer | null>) {}

  /** The code of the first item that went wrong. */
  get errorCode(): LocalTransferErrorCode | null {
    return this.firstError;
  }

  async setTotals(totalFiles: number, totalBytes: number): Promise<void> {
    this.totals = { totalFiles, totalBytes };
    await this.tell();
  }

  /** A file has another size than when it was counted. */
  changeTotal(bytes: number): void {
    if (this.totals) this.totals.totalBytes += bytes;
  }

  add(item: LocalTransferItem): void {
    this.newItems.push(item);
    if (item.status === 'completed' || item.status === 'skipped') this.completedFiles += 1;
    this.firstError ??= item.errorCode;
  }

  markPartial(path: string): void {
    if (!this.partialFiles.has(path) && this.partialFiles.size >= MAX_PARTIAL_PATHS)
      throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
    this.partialFiles.add(path);
  }

  /** At the path, or in the folder there. */
  hasPartialIn(path: string): boolean {
    return [...this.partialFiles].some((partial) => partial === path || partial.startsWith(path + sep));
  }

  markWhole(path: string): void {
    this.partialFiles.delete(path);
  }

  /** Belongs between any two things that take their time: news go out, and a cancel comes in. */
  async breathe(): Promise<void> {
    await this.tellIfDue();
    this.requireWanted();
  }

  /** For what must not stop halfway. */
  async tellIfDue(): Promise<void> {
    if (this.progress.isDue) await this.tell();
  }

  requireWanted(): void {
    if (this.progress.canceled.aborted) throw new LocalTransferError('LOCAL_OPERATION_CANCELED');
  }

  async tell(): Promise<void> {
    const { completedFiles, completedBytes, newItems } = this;
    this.newItems = [];
    const { totalFiles, totalBytes } = this.totals ?? { totalFiles: null, totalBytes: null };
    const partialFiles = [...this.partialFiles];
    const beside = this.beside.files;
    await this.progress.tell({
      step: { totalFiles, totalBytes, completedFiles, completedBytes, partialFiles, newItems, beside },
    });
  }

  async ask(question: LocalTransferQuestion): Promise<LocalTransferAnswer> {
    await this.tell();
    const answer = await this.progress.tell({ question });
    if (!answer) throw new LocalTransferError('LOCAL_OPERATION_CANCELED');
    return answer;
  }
}
