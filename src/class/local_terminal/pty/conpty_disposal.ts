import { LocalError } from '../../../local/local_error';
import { defaultClock } from '../clock';
import { type ConptyParts, requireConptyParts } from './conpty_parts';

/** For all steps of one attempt: a little less than the program waits for its terminals when it quits. */
const CLOSE_TIMEOUT_MS = 1800;
const EXIT_CODE_CHECK_MS = 10;

/**
 * Ends the terminal and gives the exit code that the system reports, never a guess at it. A call during
 * an attempt joins it; one after a failure tries again. Once output is to be discarded it stays so.
 */
export type ConptyDisposer = (discardOutput?: boolean) => Promise<number>;

/** Throws, and leaves the terminal alone, when the library isn't made as its end requires. */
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
 * One attempt. The order matters: closing the console waits for a thread that reads its output, so that
 * one must be connected before and may only be stopped after, or this whole process hangs.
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

  /** That the thread has agreed to stop proves nothing: its exit does. */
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
      // The program has ended before its output was ever connected. This comes back here.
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
