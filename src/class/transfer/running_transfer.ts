import { setMaxListeners } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { CodedError } from '../../common/errors';
import type { TransferErrorCode } from '../../common/transfer_error';
import { TransferError, transferErrorCode } from '../../common/transfer_error';
import type { TransferExecution, TransferOrder, TransferReport } from './execution';
import { LeftOut } from './left_out';
import { kindOf } from './node_kind';
import { MAX_FAILED_FILE_LENGTH } from './state';
import { TreeMemory } from './tree_memory';
import type { TransferPhase, TransferTask, TransferTaskState } from './types';

/** A pause waits so long for its transfer, and a connection that closes for the end of its transfers. */
const STOP_LIMIT_MS = 2000;
/**
 * A person's cancel waits so long for the end. Nothing depends on it, and a far server closes and tidies up
 * for some seconds.
 */
const CANCEL_LIMIT_MS = 10_000;
/** Milliseconds between reports of progress, since each is stored and drawn. */
const REPORT_EVERY_MS = 400;
/**
 * After so long without a byte the speed is shown as zero. Over FTP a far server takes three seconds for each small
 * file.
 */
const STANDSTILL_MS = 5000;
/** How soon the list tells that a server has fallen silent. */
const LOOK_MS = 1000;

/**
 * So many attempts in a row may get no further. Some servers lose every line at the same place. Others keep a
 * file that was cut off from everybody while they wait for the rest, so that the first attempt after it
 * fails, too.
 */
const FRUITLESS_ATTEMPTS = 3;

/** How a transfer has ended, by its error code. Every other code means "failed". */
const END_STATES: Partial<Record<TransferErrorCode, TransferTaskState>> = {
  SFTP_TRANSFER_CANCELED: 'canceled',
  SFTP_TRANSFER_UNKNOWN: 'unknown',
  SFTP_TRANSFER_TIMEOUT: 'unknown',
  SFTP_TRANSFER_DISCONNECTED: 'unknown',
  SFTP_TRANSFER_WRITE_FAILED: 'unknown',
};

type Found = Parameters<typeof kindOf>[0] & { size: number };

/** What all transfers share, whatever their protocol: how they begin, rest and end, and what they report. */
export abstract class RunningTransfer implements TransferExecution {
  readonly task: TransferTask;
  isOver = false;
  isCutOff = false;
  isWaiting = false;
  readonly mayPause: boolean = true;

  private readonly stopping = new AbortController();
  private stopCode: TransferErrorCode = 'SFTP_TRANSFER_CANCELED';
  private run: Promise<void> | undefined;
  /** The end has been reported, and nothing is reported after it. */
  private isFinal = false;

  /** Counts what is remembered of the folder that is moved. */
  protected readonly memory = new TreeMemory();

  /** The files of a folder that can't come along. */
  protected readonly leftOut = new LeftOut();

  protected isPausing = false;
  private readonly atGate: (() => void)[] = [];
  private moving = 0;
  private completedBytes = 0;
  private lastReport = { at: 0, bytes: 0 };
  /** When the last byte moved, where the transfer has waited for a line after that. */
  private endedAt: number | undefined;
  /** Runs out when no byte has arrived for a while. */
  private standstill: NodeJS.Timeout | undefined;

  constructor(protected readonly order: TransferOrder) {
    this.task = { ...order.task };
    // No limit for listeners, since each piece that is on its way adds one.
    setMaxListeners(0, this.signal);
  }

  /** Moves everything, and ends when all files are closed on both sides. */
  protected abstract transfer(): Promise<void>;

  /** Tells whether all is well but for the line, so that the next attempt can go on over another one. */
  protected hasOnlyLostLine(_code: TransferErrorCode): boolean {
    return false;
  }

  /** The last attempts have got further than those before them, so that another one may as well. */
  protected get isWorthAnother(): boolean {
    const { previousAttempts } = this.task;
    const reached = [...previousAttempts.map((earlier) => earlier.completedBytes), this.completedBytes];
    const fruitless = reached.length - 1 - reached.indexOf(Math.max(...reached));
    return fruitless < FRUITLESS_ATTEMPTS;
  }

  /** Called when the transfer begins to use its line. Gives the function that lets go of the line. */
  protected holdLine(): () => void {
    return () => {};
  }

  /** The line that the transfer goes over has ended. */
  protected get isLineOver(): boolean {
    return this.order.connection.ended.aborted;
  }

  /** The server answers nothing over the line that the transfer uses. */
  protected get isSilent(): boolean {
    return this.order.connection.isSilent;
  }

  start(): Promise<void> {
    this.run ??= this.execute();
    return this.run;
  }

  async pause(): Promise<void> {
    const { state, phase } = this.task;
    const isMoving = state === 'running' && phase === 'transferring';
    if (!this.mayPause || !isMoving || this.isPausing) throw unsupported();
    this.isPausing = true;
    try {
      const end = performance.now() + STOP_LIMIT_MS;
      // After this time, pieces that are on their way over a far or silent line may still arrive, but nothing
      // follows them.
      while (this.moving > 0 && performance.now() < end) await wait(10);
      if (this.isFinal || this.signal.aborted || !this.isPausing) throw unsupported();
      this.update({ state: 'paused', completedBytes: this.completedBytes, bytesPerSecond: 0 });
    } catch (error) {
      this.openGate();
      throw error;
    }
  }

  resume(): void {
    if (this.task.state !== 'paused' || !this.isPausing || this.isFinal) throw unsupported();
    this.update({ state: 'running' });
    this.lastReport = { at: performance.now(), bytes: this.completedBytes };
    this.openGate();
  }

  /**
   * Cancels a transfer. One that still waits for its turn is started for this, and ends before it has opened
   * anything.
   */
  async cancel(code?: TransferErrorCode): Promise<void> {
    if (this.isFinal) return;
    this.stop(code ?? 'SFTP_TRANSFER_CANCELED');
    const limit = code ? STOP_LIMIT_MS : CANCEL_LIMIT_MS;
    await Promise.race([this.start(), wait(limit, undefined, { ref: false })]);
    if (!this.isFinal) this.finish(this.endWith('SFTP_TRANSFER_TIMEOUT', this.task.phase));
  }

  protected get signal(): AbortSignal {
    return this.stopping.signal;
  }

  protected update(change: TransferReport): void {
    if (this.isFinal) return;
    this.order.report(change);
    Object.assign(this.task, change);
  }

  /** Called between all steps: ends a transfer that was stopped, and holds one that is paused. */
  protected async checkpoint(): Promise<void> {
    this.checkCanceled();
    while (this.isPausing) {
      await new Promise<void>((go) => this.atGate.push(go));
      this.checkCanceled();
    }
  }

  private async unlessStopped(work: Promise<unknown>): Promise<void> {
    const waiting = new AbortController();
    const stopped = new Promise<void>((stop) => {
      this.signal.addEventListener('abort', () => stop(), { signal: waiting.signal });
    });
    await Promise.race([work, stopped]).finally(() => waiting.abort());
    this.checkCanceled();
  }

  protected checkCanceled(): void {
    if (this.signal.aborted) throw new TransferError(this.stopCode);
  }

  /** Tells whether a whole folder is to be moved. What exists at the target must be of the source's kind. */
  protected async isFolder(source: Found, target: Found | null): Promise<boolean> {
    const kind = kindOf(source);
    if (kind === 'other' || (target && kindOf(target) !== kind)) {
      throw new TransferError('SFTP_TRANSFER_TYPE_MISMATCH');
    }
    const isDirectory = kind === 'directory';
    this.update({ isDirectory, totalBytes: isDirectory ? null : source.size });
    this.checkCanceled();
    return isDirectory;
  }

  protected enter(phase: TransferPhase): void {
    this.update({ phase, completedBytes: this.completedBytes });
  }

  /**
   * Fails rather than write over something that the person hasn't been asked about. For a folder it gives
   * what has come or changed at the target since, by the paths there.
   */
  protected async checkTarget(): Promise<string[]> {
    const changed = await this.order.checkTarget(this.signal);
    await this.checkpoint();
    return changed;
  }

  /**
   * Begins to count the bytes, perhaps a second time when another way is tried. `completedBytes` have arrived
   * in an earlier attempt.
   */
  protected startMoving(totalBytes: number, completedBytes = 0): void {
    this.completedBytes = completedBytes;
    this.lastReport = { at: performance.now(), bytes: completedBytes };
    this.update({ phase: 'transferring', completedBytes, totalBytes });
  }

  /**
   * Counts bytes that an earlier attempt has moved for a file in a folder. They say nothing about the speed.
   */
  protected countEarlier(bytes: number): void {
    this.completedBytes += bytes;
    this.lastReport.bytes += bytes;
  }

  protected async count(piece: Promise<void>, length: number): Promise<void> {
    this.moving += 1;
    try {
      await piece;
      this.progress(length);
    } finally {
      this.moving -= 1;
    }
  }

  private progress(bytes: number): void {
    // Bytes that were refused on one way are sent, and counted, once more on the next one.
    this.completedBytes = Math.min(
      this.completedBytes + bytes,
      this.task.totalBytes ?? Number.POSITIVE_INFINITY,
    );
    this.standstill ??= setTimeout(() => this.showStandstill(), STANDSTILL_MS).unref();
    this.standstill.refresh();
    const now = performance.now();
    const elapsed = now - this.lastReport.at;
    if (elapsed < REPORT_EVERY_MS) return;
    const { completedBytes } = this;
    const speed = Math.round(((completedBytes - this.lastReport.bytes) * 1000) / elapsed);
    this.update({ completedBytes, bytesPerSecond: this.task.state === 'paused' ? 0 : speed });
    this.lastReport = { at: now, bytes: completedBytes };
  }

  private showStandstill(): void {
    // The time of the last report stays, so that the next piece is reported as soon as it has arrived.
    if (this.task.bytesPerSecond > 0) this.tellStandstill();
  }

  private tellStandstill(): void {
    try {
      this.update({ completedBytes: this.completedBytes, bytesPerSecond: 0 });
    } catch (error) {
      // If a record can't be stored, the next piece ends the transfer.
      console.error(error);
    }
  }

  private async execute(): Promise<void> {
    let code: TransferErrorCode | null = null;
    let failedFile: string | undefined;
    let watch: NodeJS.Timeout | undefined;
    try {
      this.checkCanceled();
      this.update({ state: 'running', phase: 'preparing', startedAt: Date.now() });
      this.lastReport.at = performance.now();
      watch = setInterval(() => this.lookForSilence(), LOOK_MS).unref();
      const { connection } = this.order;
      // A connection that has gone for good shows that when it is used.
      await this.unlessStopped(connection.untilReached().catch(() => {}));
      await this.unlessStopped(connection.settle());
      // From here on only `transfer` looks for a cancel: one that comes after all is done changes nothing.
      const letGo = this.holdLine();
      await this.transfer().finally(letGo);
    } catch (error) {
      code = this.codeOf(error);
      if (transferErrorCode(error) === code) failedFile = fileOf(error)?.slice(-MAX_FAILED_FILE_LENGTH);
      if (!this.signal.aborted && this.hasOnlyLostLine(code)) code = await this.outlastSilence(code);
    }
    clearInterval(watch);
    this.isOver = true;
    this.memory[Symbol.dispose]();
    clearTimeout(this.standstill);
    const isLate = this.isFinal;
    const end = this.endWith(code, 'finished', failedFile);
    try {
      if (!isLate) this.finish(end);
    } finally {
      this.order.settled(isLate ? end : undefined);
    }
  }

  /**
   * Waits for the next line, over which another attempt goes on. Gives the code with which this attempt ends.
   */
  private async outlastSilence(code: TransferErrorCode): Promise<TransferErrorCode> {
    this.endedAt = Date.now();
    // The piece that failed has let a paused transfer go on. The next attempt, too, must wait for the person.
    this.isPausing = this.task.state === 'paused';
    try {
      this.update({ completedBytes: this.completedBytes, bytesPerSecond: 0 });
      await this.unlessStopped(this.order.connection.untilReached());
      await this.checkpoint();
      this.isCutOff = true;
      return code;
    } catch {
      return this.signal.aborted ? this.stopCode : code;
    }
  }

  /** Tells the list whether the transfer waits for the server. While it does, others get its turn. */
  private lookForSilence(): void {
    const { isSilent } = this;
    if (isSilent === this.isWaiting || this.isFinal) return;
    this.isWaiting = isSilent;
    if (isSilent) this.order.rest();
    this.tellStandstill();
  }

  /**
   * Tells whether another attempt may go on with what has arrived: only the line or the program has ended,
   * and nobody has said no.
   */
  protected maySurvive(error: unknown): boolean {
    return END_STATES[this.codeOf(error)] === 'unknown';
  }

  private codeOf(error: unknown): TransferErrorCode {
    const code = transferErrorCode(error);
    if (this.task.startedAt === null && this.stopCode !== 'SFTP_TRANSFER_CANCELED') {
      return 'SFTP_TRANSFER_NOT_BEGUN';
    }
    // A file that is left incomplete is what the person has to know, whatever has stopped the transfer.
    if (code === 'SFTP_TRANSFER_INCOMPLETE') return code;
    if (this.isLineOver) return this.signal.aborted ? this.stopCode : 'SFTP_TRANSFER_DISCONNECTED';
    if (code === 'SFTP_TRANSFER_UNKNOWN' || code === 'SFTP_TRANSFER_TIMEOUT') return code;
    return this.signal.aborted ? this.stopCode : code;
  }

  private endWith(
    errorCode: TransferErrorCode | null,
    phase: TransferPhase,
    failedFile?: string,
  ): TransferReport {
    const state = errorCode ? (END_STATES[errorCode] ?? 'failed') : 'completed';
    // A completed transfer has moved everything, though files of a folder in use may be longer or shorter
    // than when they were listed.
    const completedBytes = errorCode ? this.completedBytes : (this.task.totalBytes ?? this.completedBytes);
    const end = {
      state,
      phase,
      endedAt: this.endedAt ?? Date.now(),
      termId: null,
      completedBytes,
      bytesPerSecond: 0,
    };
    // A failed attempt leaves the list of files as it was, so that the next one takes the same files.
    const told = errorCode ? {} : { leftOut: this.leftOut.record };
    return { ...end, errorCode, ...told, ...(failedFile !== undefined && { failedFile }) };
  }

  private finish(end: TransferReport): void {
    try {
      this.update(end);
    } finally {
      this.isFinal = true;
    }
  }

  private stop(code: TransferErrorCode): void {
    this.stopCode = code;
    this.stopping.abort();
    this.openGate();
  }

  protected openGate(): void {
    this.isPausing = false;
    for (const go of this.atGate.splice(0)) go();
  }
}

/** The file of a folder that an error names. Each protocol has errors of its own that do. */
function fileOf(error: unknown): string | undefined {
  const file = error instanceof CodedError && 'file' in error ? error.file : undefined;
  return typeof file === 'string' ? file : undefined;
}

const unsupported = () => new TransferError('SFTP_TRANSFER_UNSUPPORTED');
