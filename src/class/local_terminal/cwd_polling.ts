import type { TerminalClock } from './clock';

const PAUSE_MS = 1000;
/** A read that takes longer hangs on a dead disk; until it ends there is no other. */
const READ_LIMIT_MS = 2000;

/**
 * Follows the shell's folder from its start until the terminal closes. Whoever changes it types or has something
 * printed, so that a quiet terminal isn't read.
 */
export class CwdPolling {
  /** A read that comes back after the end belongs to an earlier one, and is dropped. */
  private generation = 0;
  private cancelTimers = () => {};
  private hasNews = false;
  /** Set while nothing has happened since the last read. */
  private goOn: (() => void) | undefined;

  constructor(
    private readonly clock: TerminalClock,
    private readonly onRead: (cwd: string | null) => void,
  ) {}

  start(read: () => Promise<string | null>): void {
    this.generation += 1;
    void this.poll(read, this.generation);
  }

  /** Something was typed or printed. */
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
    // Telling it may have closed the terminal.
    if (generation !== this.generation) return;
    this.goOn = () => {
      this.goOn = undefined;
      this.cancelTimers = this.clock.schedule(() => void this.poll(read, generation), PAUSE_MS);
    };
    // The folder is unknown after a read that hung, until the disk is back.
    if (this.hasNews || expired) this.goOn();
  }
}
