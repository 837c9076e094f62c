import type { IDisposable, IPty } from 'node-pty';
import type { Disposable, LocalTerminalExit, LocalTerminalPty } from './types';

/** What the library's terminals offer beyond its own typings. */
export interface LibraryTerminal extends IPty {
  on(event: 'error', listener: (error: NodeJS.ErrnoException) => void): void;
  destroy(): void;
}

/**
 * A terminal of the library whose end counts only when all that it started has ended too. How that is
 * brought about differs by platform.
 */
export abstract class LibraryPty implements LocalTerminalPty {
  protected exited: LocalTerminalExit | null = null;
  /** One attempt to end the terminal at a time. */
  protected closing = false;
  /** What it started may still be alive, so the exit is withheld until a later attempt succeeds. */
  protected cleanupFailed = false;
  private exitPublished = false;
  private readonly exitListeners = new Set<(exit: LocalTerminalExit) => void>();
  private readonly errorListeners = new Set<(error: unknown) => void>();
  private readonly exitSubscription: IDisposable;

  constructor(protected readonly terminal: LibraryTerminal) {
    this.exitSubscription = terminal.onExit(({ exitCode, signal }) => {
      this.exited = { exitCode: integerOrNull(exitCode), signal: integerOrNull(signal) };
      this.onLibraryExit();
      this.publishExit();
    });
    // Without a listener of ours the library throws a failure of the terminal into the process.
    terminal.on('error', (error) => {
      if (!ENDINGS.has(error.code)) this.reportError(error);
    });
  }

  abstract kill(force: boolean, discardOutput?: boolean): void;

  /** The shell has ended by itself or by a close. */
  protected abstract onLibraryExit(): void;

  /** To be called whenever the exit or the end of a close may be the last thing that was missing. */
  protected publishExit(): void {
    if (!this.exited || this.closing || this.cleanupFailed || this.exitPublished) return;
    this.exitPublished = true;
    for (const listener of [...this.exitListeners]) listener(this.exited);
  }

  protected reportError(error: unknown): void {
    for (const listener of [...this.errorListeners]) listener(error);
  }

  onData(listener: (text: string) => void): Disposable {
    return this.terminal.onData(listener);
  }

  onExit(listener: (exit: LocalTerminalExit) => void): Disposable {
    this.exitListeners.add(listener);
    return {
      dispose: () => {
        this.exitListeners.delete(listener);
        if (this.exitListeners.size === 0) this.exitSubscription.dispose();
      },
    };
  }

  onError(listener: (error: unknown) => void): Disposable {
    this.errorListeners.add(listener);
    return { dispose: () => void this.errorListeners.delete(listener) };
  }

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
}

/** How a pseudo-terminal tells that nothing holds its other side any more, or that it has nothing to read. */
const ENDINGS = new Set<string | undefined>(['EIO', 'EAGAIN']);

const integerOrNull = (value: number | undefined): number | null =>
  value !== undefined && Number.isInteger(value) ? value : null;
