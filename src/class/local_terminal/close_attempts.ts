import { LocalError } from '../../local/local_error';
import type { TerminalClock } from './clock';

const TIMEOUT_MS = 2000;

/**
 * Waits for a terminal's exit. Several normal closes share one wait, and so do several forced ones; each wait
 * fails at its own deadline.
 */
export class CloseAttempts {
  private readonly waiters = new Set<() => void>();
  private normal: Promise<void> | undefined;
  private forced: Promise<void> | undefined;

  constructor(
    private readonly clock: TerminalClock,
    private readonly onTimeout: (error: LocalError) => void,
  ) {}

  /** A running wait that a new close can share. A forced close never shares the wait of a normal one. */
  pending(force: boolean): Promise<void> | undefined {
    return this.forced ?? (force ? undefined : this.normal);
  }

  begin(force: boolean): Promise<void> {
    const kind = force ? 'forced' : 'normal';
    const attempt = new Promise<void>((resolve, reject) => {
      const end = () => {
        this.waiters.delete(finish);
        this[kind] = undefined;
      };
      const cancelDeadline = this.clock.schedule(() => {
        end();
        const error = new LocalError('LOCAL_OPERATION_TIMEOUT');
        this.onTimeout(error);
        reject(error);
      }, TIMEOUT_MS);
      const finish = () => {
        cancelDeadline();
        end();
        resolve();
      };
      this.waiters.add(finish);
    });
    this[kind] = attempt;
    return attempt;
  }

  /** Call this when the exit is confirmed; it ends all waits. */
  finish(): void {
    for (const finish of [...this.waiters]) finish();
  }
}
