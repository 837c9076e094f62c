import type { Disposable, LocalTerminalExit, LocalTerminalPty } from './types';

/** A terminal that reports its exit only when its end is confirmed. How that is done differs by platform. */
export abstract class GuardedPty implements LocalTerminalPty {
  protected exited: LocalTerminalExit | null = null;
  /** True during an attempt to end the terminal; there is only one at a time. */
  protected closing = false;
  /**
   * True if the last attempt to end the terminal failed. Programs in it may still be alive, so the exit isn't
   * reported until a later attempt succeeds.
   */
  protected cleanupFailed = false;
  private exitPublished = false;
  private readonly dataListeners = new Set<(text: string) => void>();
  private readonly exitListeners = new Set<(exit: LocalTerminalExit) => void>();
  private readonly errorListeners = new Set<(error: unknown) => void>();

  protected abstract readonly terminal: Pick<LocalTerminalPty, 'write' | 'resize' | 'pause' | 'resume'>;
  abstract kill(force: boolean, discardOutput?: boolean): void;

  write(text: string): void {
    this.terminal.write(text);
  }

  resize(cols: number, rows: number): void {
    this.terminal.resize(cols, rows);
  }

  pause(): void {
    this.terminal.pause();
  }

  resume(): void {
    this.terminal.resume();
  }

  onData(listener: (text: string) => void): Disposable {
    return subscribe(this.dataListeners, listener);
  }

  onExit(listener: (exit: LocalTerminalExit) => void): Disposable {
    return subscribe(this.exitListeners, listener);
  }

  onError(listener: (error: unknown) => void): Disposable {
    return subscribe(this.errorListeners, listener);
  }

  protected publishData(text: string): void {
    for (const listener of [...this.dataListeners]) listener(text);
  }

  protected publishError(error: unknown): void {
    for (const listener of [...this.errorListeners]) listener(error);
  }

  /**
   * Reports the exit if nothing is missing for it any more. Call this after the exit and after each attempt
   * to close.
   */
  protected publishExit(): void {
    if (!this.exited || this.closing || this.cleanupFailed || this.exitPublished) return;
    this.exitPublished = true;
    for (const listener of [...this.exitListeners]) listener(this.exited);
  }
}

function subscribe<T>(listeners: Set<T>, listener: T): Disposable {
  listeners.add(listener);
  return { dispose: () => void listeners.delete(listener) };
}
