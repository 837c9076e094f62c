import { randomUUID } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { join, sep } from 'node:path';
import { LocalTransferError, type LocalTransferErrorCode } from '../../class/local_transfer/transfer_error';
import { systemPath } from '../../common/byte_names';
import type { LocalTransferItem } from '../../types/local_transfer';
import type { Progress } from '../operations';
import type { LocalTransferAnswer, LocalTransferQuestion, TransferNews } from './messages';

const MAX_PARTIAL_PATHS = 1000;

/** What a file is called that isn't whole yet, or that is about to go. */
const WORK_FILES = ['part', 'backup', 'source'] as const;
type WorkFile = (typeof WORK_FILES)[number];

/**
 * What a transfer has done so far, and what of it may lie about half done. Each such path is known to the
 * program before it exists, so that no crash leaves a file which nobody can name.
 */
export class Ledger {
  private readonly partialFiles = new Set<string>();
  completedBytes = 0;
  /** How many files for the time being will stay. */
  leftBehind = 0;
  private totals: { totalFiles: number; totalBytes: number } | null = null;
  private completedFiles = 0;
  private newItems: LocalTransferItem[] = [];
  private firstError: LocalTransferErrorCode | null = null;
  /** One name for the time being serves all files of a folder in turn. By folder and kind. */
  private readonly workFiles = new Map<string, string>();

  constructor(private readonly progress: Progress<TransferNews, LocalTransferAnswer | null>) {}

  /** The code of the first item that went wrong. */
  get errorCode(): LocalTransferErrorCode | null {
    return this.firstError;
  }

  async setTotals(totalFiles: number, totalBytes: number): Promise<void> {
    this.totals = { totalFiles, totalBytes };
    await this.tell();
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

  /** A free name in the folder, of which the program knows. */
  async workFile(folder: string, kind: WorkFile): Promise<string> {
    const key = `${kind} ${folder}`;
    const present = this.workFiles.get(key);
    if (present) return present;
    const name = this.newName(folder, kind);
    this.workFiles.set(key, name);
    await this.tell();
    return name;
  }

  /** The turn of a part has come that was written ahead. */
  takeOver(folder: string, partName: string): void {
    const key = `part ${folder}`;
    const present = this.workFiles.get(key);
    if (present) this.markWhole(join(folder, present));
    this.workFiles.set(key, partName);
  }

  /** Of which the program has to be told before the file exists. */
  newName(folder: string, kind: WorkFile): string {
    const name = `.kv-transfer-${randomUUID()}.${kind}`;
    this.markPartial(join(folder, name));
    return name;
  }

  /** Something went wrong: what it has left in the folder stays there, and stays known. */
  leaveWorkFiles(folder: string): void {
    for (const kind of WORK_FILES) {
      const key = `${kind} ${folder}`;
      const name = this.workFiles.get(key);
      if (!name || !mayExist(join(folder, name))) continue;
      this.workFiles.delete(key);
      this.leftBehind += 1;
    }
  }

  /** No further file of the folder needs a name for the time being. */
  closeFolder(folder: string): void {
    for (const kind of WORK_FILES) {
      const key = `${kind} ${folder}`;
      const name = this.workFiles.get(key);
      if (name) this.markWhole(join(folder, name));
      this.workFiles.delete(key);
    }
  }

  /** Belongs between any two things that take their time: news go out, and a cancel comes in. */
  async breathe(): Promise<void> {
    if (this.progress.isDue) await this.tell();
    this.requireWanted();
  }

  requireWanted(): void {
    if (this.progress.canceled.aborted) throw new LocalTransferError('LOCAL_OPERATION_CANCELED');
  }

  async tell(): Promise<void> {
    const { completedFiles, completedBytes, newItems } = this;
    this.newItems = [];
    const { totalFiles, totalBytes } = this.totals ?? { totalFiles: null, totalBytes: null };
    const partialFiles = [...this.partialFiles];
    await this.progress.tell({
      step: { totalFiles, totalBytes, completedFiles, completedBytes, partialFiles, newItems },
    });
  }

  async ask(question: LocalTransferQuestion): Promise<LocalTransferAnswer> {
    await this.tell();
    const answer = await this.progress.tell({ question });
    if (!answer) throw new LocalTransferError('LOCAL_OPERATION_CANCELED');
    return answer;
  }
}

function mayExist(path: string): boolean {
  try {
    return lstatSync(systemPath(path), { throwIfNoEntry: false }) !== undefined;
  } catch {
    return true;
  }
}
