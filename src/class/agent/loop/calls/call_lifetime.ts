import { Countdown } from './countdown';

/** How long one call may go on. Whatever belongs to it ends with its signal, at the latest when the call is over. */
export class CallLifetime {
  private readonly controller = new AbortController();
  private readonly limit: Countdown;
  private timedOut = false;
  /** Of its logins, those that wait for a person. */
  private asking = 0;
  /** Whether something may be half done when it ends early. */
  mayHaveChanged = false;

  constructor(run: AbortSignal, timeoutMs: number) {
    this.limit = new Countdown(timeoutMs, () => {
      this.timedOut = !this.signal.aborted;
      this.cancel();
    });
    this.endWith(run);
  }

  get signal(): AbortSignal {
    return this.controller.signal;
  }

  /** Undefined while nothing has ended it. */
  get end(): 'timed_out' | 'cancelled' | undefined {
    if (!this.signal.aborted) return undefined;
    return this.timedOut ? 'timed_out' : 'cancelled';
  }

  endWith(other: AbortSignal): void {
    if (other.aborted) this.cancel();
    else other.addEventListener('abort', this.cancel, { signal: this.signal });
  }

  /** The time that a person takes for an answer is not the call's. */
  readonly waiting = (begun: boolean): void => {
    this.asking += begun ? 1 : -1;
    if (this.asking > 0) this.limit.pause();
    else if (!this.signal.aborted) this.limit.resume();
  };

  readonly changing = (): void => {
    this.mayHaveChanged = true;
  };

  readonly cancel = (): void => {
    this.limit.stop();
    this.controller.abort();
  };
}
