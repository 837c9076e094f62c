/** A task that sends input by itself once its turn has come. */
interface Work {
  begin(signal: AbortSignal): Promise<void>;
  /** Called instead of `begin` when the task is dropped before its turn. */
  callOff(): void;
}

/**
 * Keys, pastes and commands on their way to a shell. They reach it in the order in which the person gave
 * them.
 */
export class InputQueue {
  /** Typed texts, and the tasks between them, in order. */
  private readonly waiting: (string | Work)[] = [];
  /** Stops the task that is running; undefined while there is none. */
  private atWork: AbortController | undefined;

  constructor(
    private readonly isListening: () => boolean,
    private readonly sendTyped: (text: string) => void,
  ) {}

  get isEmpty(): boolean {
    return this.waiting.length === 0;
  }

  addTyped(text: string): void {
    this.waiting.push(text);
    this.advance();
  }

  /**
   * Runs `work` when its turn has come, and sends nothing else until it is done. The result is that of
   * `work`, or undefined when it was dropped before its turn.
   */
  addWork<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T | undefined> {
    return new Promise((done, fail) => {
      this.waiting.push({
        begin: (signal) => work(signal).then(done, fail),
        callOff: () => done(undefined),
      });
      this.advance();
    });
  }

  /**
   * To be called from `sendTyped`: `work` runs right after the text that was just sent, before everything
   * that waits.
   */
  follow(work: (signal: AbortSignal) => Promise<void>): void {
    this.waiting.unshift({ begin: work, callOff: () => {} });
  }

  /** Drops everything. A running task is told to stop, and nothing else is sent until it has. */
  drop(): void {
    this.atWork?.abort();
    this.dropWaiting();
  }

  /** Drops everything that waits behind the running task. */
  dropWaiting(): void {
    for (const next of this.waiting.splice(0)) if (typeof next !== 'string') next.callOff();
  }

  /** Sends what waits, up to the next task. */
  advance(): void {
    while (this.isListening() && !this.atWork) {
      const next = this.waiting.shift();
      if (next === undefined) return;
      if (typeof next === 'string') this.sendTyped(next);
      else this.begin(next);
    }
  }

  private begin(work: Work): void {
    const stop = new AbortController();
    this.atWork = stop;
    void work.begin(stop.signal).then(() => {
      this.atWork = undefined;
      this.advance();
    });
  }
}
