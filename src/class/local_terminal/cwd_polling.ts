import type { TerminalClock } from './clock';

const PAUSE_MS = 1000;
/** A read that takes longer hangs on a dead disk. The next one begins only after it has ended. */
const READ_LIMIT_MS = 2000;

/**
 * Follows the shell's current folder until the terminal closes. The folder only changes after something was
 * typed or printed, so a quiet terminal isn't read.
 */
export class CwdPolling {
  /** Counts starts and stops, so that the result of a read from before is dropped. */
  private generation = 0;
  private cancelTimers = () => {};
  private hasNews = false;
  /** Starts the next read after a pause. Set only while nothing has happened since the last read. */
  private goOn: (() => void) | undefined;

  constructor(
    private readonly clock: TerminalClock,
    private readonly onRead: (cwd: string | null) => void,
  ) {}

  start(read: () => Promise<string | null>): void {
    this.generation += 1;
    void this.poll(read, this.generation);
  }

  /** Call this when something was typed or printed. */
  wake(): void {
    this.hasNews = true;
    this.goOn?.();
  }

  stop(): void {
    this.generation += 1;
    this.goOn = undefined;
    this.cancelTimers();
    this.onRead(null);
  }

  private async poll(read: () => Promise<string | null>, generation: number): Promise<void> {
    let expired = false;
    this.hasNews = false;
    this.cancelTimers = this.clock.schedule(() => {
      expired = true;
      this.onRead(null);
    }, READ_LIMIT_MS);
    const cwd = await read().catch(() => null);
    if (generation !== this.generation) return;
    this.cancelTimers();
    if (!expired) this.onRead(cwd);
    // `onRead` may have closed the terminal.
    if (generation !== this.generation) return;
    this.goOn = () => {
      this.goOn = undefined;
      this.cancelTimers = this.clock.schedule(() => void this.poll(read, generation), PAUSE_MS);
    };
    // After a read that hung, the folder is unknown until the disk is back, so it is read again.
    if (this.hasNews || expired) this.goOn();
  }
}
