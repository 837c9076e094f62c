import { Countdown } from './countdown';

/**
 * The time limit and the signal of one call. Whatever belongs to the call ends with the signal, at the latest
 * when the call is over.
 */
export class CallLifetime {
  private readonly controller = new AbortController();
  private readonly limit: Countdown;
  private timedOut = false;
  /** How many logins of the call wait for an answer of the person. */
  private asking = 0;
  /** Whether something may be half done if the call ends early. */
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

  /** What has ended the call; undefined while nothing has. */
  get end(): 'timed_out' | 'cancelled' | undefined {
    if (!this.signal.aborted) return undefined;
    return this.timedOut ? 'timed_out' : 'cancelled';
  }

  endWith(other: AbortSignal): void {
    if (other.aborted) this.cancel();
    else other.addEventListener('abort', this.cancel, { signal: this.signal });
  }

  /** While a person is asked, the time limit of the call stands still. */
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
