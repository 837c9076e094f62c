/** The person closes the session, its line is lost, or the program ends. */
export type SessionEnd = 'closed' | 'lost' | 'quit';

/** Ends some work of a session, which stays open until that is done, unless its line is lost. */
export type StopWork = (why: SessionEnd) => Promise<unknown>;

/** What a session has in hand. It goes on without the page, and once nobody sees the session any more that ends with it. */
export class SessionWork {
  private readonly running = new Set<{ stop: StopWork | undefined }>();
  private isAbandoned = false;
  private sayIdle = () => {};

  constructor(
    /** Called when nobody sees the session any more, and its work is done. */
    private readonly endSession: () => void,
    /** Called each time when the last work is done. */
    private readonly onIdle = () => {},
  ) {}

  get isRunning(): boolean {
    return this.running.size > 0;
  }

  /** Gives back the way to say that the work is done. */
  start(stop?: StopWork): () => void {
    const work = { stop };
    this.running.add(work);
    return () => {
      if (!this.running.delete(work) || this.isRunning) return;
      this.onIdle();
      this.sayIdle();
      if (this.isAbandoned) this.endSession();
    };
  }

  /** The page that opened the session has gone: ends it, or lets its work come to an end first. */
  abandon(): void {
    this.isAbandoned = true;
    if (!this.isRunning) this.endSession();
  }

  async stop(why: SessionEnd): Promise<void> {
    await Promise.allSettled([...this.running].map(async ({ stop }) => stop?.(why)));
  }

  /** Done once nothing is running. */
  async untilIdle(): Promise<void> {
    if (!this.isRunning) return;
    await new Promise<void>((resolve) => {
      this.sayIdle = resolve;
    });
  }
}
