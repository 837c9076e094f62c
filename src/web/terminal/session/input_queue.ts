/** Types by itself once its turn has come. */
interface Work {
  begin(signal: AbortSignal): Promise<void>;
  /** Its turn will never come. */
  callOff(): void;
}

/** Keys, pastes and commands on their way to a shell, which gets them in the order in which a person gave them. */
export class InputQueue {
  /** Typed texts, and the work between them. */
  private readonly waiting: (string | Work)[] = [];
  /** Stops the work that has the line; undefined while none has. */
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

  /** Nothing else is sent while `work` has the line. Gives what it does, or undefined when its turn never came. */
  addWork<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T | undefined> {
    return new Promise((done, fail) => {
      this.waiting.push({
        begin: (signal) => work(signal).then(done, fail),
        callOff: () => done(undefined),
      });
      this.advance();
    });
  }

  /** For `sendTyped`: `work` looks after the text that was just sent, ahead of all that waits. */
  follow(work: (signal: AbortSignal) => Promise<void>): void {
    this.waiting.unshift({ begin: work, callOff: () => {} });
  }

  /** Takes out everything. Work that has begun keeps the line until it has heard of that. */
  drop(): void {
    this.atWork?.abort();
    this.dropWaiting();
  }

  /** Takes out what stands behind the work that has the line. */
  dropWaiting(): void {
    for (const next of this.waiting.splice(0)) if (typeof next !== 'string') next.callOff();
  }

  /** Sends all whose turn has come. */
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
