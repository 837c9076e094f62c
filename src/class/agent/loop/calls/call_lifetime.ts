/** How long one call may go on. Whatever belongs to it ends with its signal, at the latest when the call is over. */
export class CallLifetime {
  private readonly controller = new AbortController();
  private readonly timer: NodeJS.Timeout;
  private timedOut = false;

  constructor(run: AbortSignal, timeoutMs: number) {
    this.endWith(run);
    this.timer = setTimeout(() => {
      this.timedOut = !this.signal.aborted;
      this.cancel();
    }, timeoutMs).unref();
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

  readonly cancel = (): void => {
    clearTimeout(this.timer);
    this.controller.abort();
  };
}
