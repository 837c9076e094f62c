import { sep } from 'node:path';
import { LocalTransferError, type LocalTransferErrorCode } from '../../local/transfer_error';
import type { LocalTransferItem } from '../../types/local_transfer';
import { BesideNotes } from '../beside_notes';
import type { Progress } from '../operations';
import {
  ITEMS_BYTES,
  itemBytes,
  type LocalTransferAnswer,
  type LocalTransferQuestion,
  type TransferNews,
} from './messages';

const PARTIAL_BYTES = 16 * 1024;

/** Notes what a transfer has done so far, and what may lie about half done. */
export class Ledger {
  private readonly partialFiles = new Set<string>();
  readonly beside = new BesideNotes(() => this.tell());
  completedBytes = 0;
  private totals: { totalFiles: number; totalBytes: number } | null = null;
  private completedFiles = 0;
  private newItems: LocalTransferItem[] = [];
  private itemBytes = 0;
  private moved: [from: string, to: string][] = [];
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

  /** Called when a folder that was to move whole has to go name by name, so that its files count as well. */
  addTotals(files: number, bytes: number): void {
    if (!this.totals) return;
    this.totals.totalFiles += files;
    this.totals.totalBytes += bytes;
  }

  /** Called when a file has another size than when it was counted. */
  changeTotal(bytes: number): void {
    if (this.totals) this.totals.totalBytes += bytes;
  }

  add(item: LocalTransferItem): void {
    if (item.status === 'completed' || item.status === 'skipped') this.completedFiles += 1;
    this.firstError ??= item.errorCode;
    if (item.status === 'completed' || this.itemBytes > ITEMS_BYTES) return;
    this.itemBytes += itemBytes(item);
    this.newItems.push(item);
  }

  addMoved(from: string, to: string): void {
    this.moved.push([from, to]);
  }

  markPartial(path: string): void {
    this.partialFiles.add(path);
  }

  /** Whether something half done lies at the path, or in the folder there. */
  hasPartialIn(path: string): boolean {
    return [...this.partialFiles].some((partial) => partial === path || partial.startsWith(path + sep));
  }

  markWhole(path: string): void {
    this.partialFiles.delete(path);
  }

  /** Belongs between any two steps that take their time: it sends news, and fails after a cancel. */
  async breathe(): Promise<void> {
    await this.tellIfDue();
    this.requireWanted();
  }

  /** Sends news without looking for a cancel, during work that must not stop halfway. */
  async tellIfDue(): Promise<void> {
    if (this.progress.isDue) await this.tell();
  }

  requireWanted(): void {
    if (this.progress.canceled.aborted) throw new LocalTransferError('LOCAL_OPERATION_CANCELED');
  }

  async tell(): Promise<void> {
    const { completedFiles, completedBytes, newItems, moved } = this;
    this.newItems = [];
    this.moved = [];
    const { totalFiles, totalBytes } = this.totals ?? { totalFiles: null, totalBytes: null };
    const partialFiles = asManyAs(PARTIAL_BYTES, this.partialFiles);
    const beside = this.beside.files;
    await this.progress.tell({
      step: { totalFiles, totalBytes, completedFiles, completedBytes, partialFiles, newItems, moved, beside },
    });
  }

  async ask(question: LocalTransferQuestion): Promise<LocalTransferAnswer> {
    await this.tell();
    const answer = await this.progress.tell({ question });
    if (!answer) throw new LocalTransferError('LOCAL_OPERATION_CANCELED');
    return answer;
  }
}

function asManyAs(bytes: number, paths: Iterable<string>): string[] {
  const some: string[] = [];
  let room = bytes;
  for (const path of paths) {
    room -= Buffer.byteLength(path);
    if (room < 0) break;
    some.push(path);
  }
  return some;
}
