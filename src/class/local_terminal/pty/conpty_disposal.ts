import { LocalError } from '../../../local/local_error';
import { defaultClock } from '../clock';
import { type ConptyParts, requireConptyParts } from './conpty_parts';

/**
 * The time for all steps of one attempt: a little less than the program waits for its terminals when it
 * quits.
 */
const CLOSE_TIMEOUT_MS = 1800;
const EXIT_CODE_CHECK_MS = 10;

/**
 * Ends the terminal and gives the exit code that the system reports. A call during an attempt joins it, and
 * one after a failure tries again. Once a call has asked to discard the output, that holds for all later
 * ones.
 */
export type ConptyDisposer = (discardOutput?: boolean) => Promise<number>;

/** Throws if the library lacks the parts that an orderly end needs; the terminal is then left alone. */
export function localConptyDisposer(terminal: unknown): ConptyDisposer {
  const parts = requireConptyParts(terminal);
  let discarding = false;
  let attempt: ConptyClose | null = null;
  let completion: Promise<number> | null = null;
  return (discardOutput = false) => {
    discarding ||= discardOutput;
    if (completion) {
      if (discarding) attempt?.discardOutput();
      return completion;
    }
    parts.dropPendingCalls();
    const started = new Promise<number>((resolve, reject) => {
      attempt = new ConptyClose(parts, discarding, resolve, reject);
      attempt.start();
    });
    completion = started;
    started.catch(() => {
      completion = null;
    });
    return started;
  };
}

/**
 * One attempt to end the terminal. The order matters: closing the console waits for the thread that reads its
 * output. So the thread must be connected before, and may only be stopped afterwards, or this whole process
 * hangs.
 */
class ConptyClose {
  private settled = false;
  private consoleClosed = false;
  private readerExited: boolean;
  private readerStopped = false;
  private readonly subscriptions: (() => void)[] = [];
  private cancelCheck = () => {};

  constructor(
    private readonly parts: ConptyParts,
    private discarding: boolean,
    private readonly resolve: (exitCode: number) => void,
    private readonly reject: (error: LocalError) => void,
  ) {
    this.readerExited = parts.hasReaderExited();
  }

  start(): void {
    const { parts } = this;
    this.subscriptions.push(defaultClock.schedule(() => this.fail(), CLOSE_TIMEOUT_MS));
    this.listen(parts.reader, 'exit', () => this.onReaderExit());
    this.listen(parts.reader, 'error', (error) => this.fail(error));
    this.listen(parts.output, 'end', () => void this.stopReader());
    if (parts.exitCode() !== null || parts.isOutputOpen() || parts.isOutputEnded()) this.close();
    else this.listen(parts.output, 'connect', () => this.close());
  }

  discardOutput(): void {
    this.discarding = true;
    void this.stopReader();
  }

  private close(): void {
    if (this.settled || this.consoleClosed) return;
    const { parts } = this;
    try {
      parts.closeInput();
      parts.closeConsole();
      this.consoleClosed = true;
      if (this.readerExited || parts.hasReaderExited()) {
        this.onReaderExit();
        return;
      }
      if (!this.discarding) parts.drainOutput();
      if (this.discarding || parts.isOutputEnded()) void this.stopReader();
    } catch (error) {
      this.fail(error);
    }
  }

  /**
   * The answer only says that the thread has agreed to stop. The attempt goes on when the thread has really
   * ended.
   */
  private async stopReader(): Promise<void> {
    if (this.settled || !this.consoleClosed || this.readerExited || this.readerStopped) return;
    this.readerStopped = true;
    try {
      await this.parts.stopReader();
    } catch (error) {
      this.fail(error);
    }
  }

  private onReaderExit(): void {
    this.readerExited = true;
    this.checkExitCode();
  }

  private checkExitCode(): void {
    if (this.settled) return;
    this.cancelCheck();
    const exitCode = this.parts.exitCode();
    if (exitCode === null) {
      this.cancelCheck = defaultClock.schedule(() => this.checkExitCode(), EXIT_CODE_CHECK_MS);
    } else if (!this.consoleClosed) {
      // The program has ended before its output was connected. `close` leads back to this check.
      this.close();
    } else {
      this.settle();
      this.resolve(exitCode);
    }
  }

  private fail(cause?: unknown): void {
    if (this.settled) return;
    this.settle();
    this.reject(new LocalError('LOCAL_OPERATION_TIMEOUT', { cause }));
  }

  private settle(): void {
    this.settled = true;
    this.cancelCheck();
    for (const unsubscribe of this.subscriptions) unsubscribe();
  }

  private listen(source: ConptyParts['output'], event: string, listener: (argument?: unknown) => void): void {
    source.once(event, listener);
    this.subscriptions.push(() => void source.off(event, listener));
  }
}
