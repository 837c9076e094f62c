/** Why a session ends: the person closes it, its connection is lost, or the program quits. */
export type SessionEnd = 'closed' | 'lost' | 'quit';

/** Stops some work of a session. The session stays open until that is done, unless its connection is lost. */
export type StopWork = (why: SessionEnd) => Promise<unknown>;

/**
 * The work that is running in a session. It goes on without the page, and if the page has gone, the session
 * ends when the work is done.
 */
export class SessionWork {
  private readonly running = new Set<{ stop: StopWork | undefined }>();
  private isAbandoned = false;
  private sayIdle = () => {};

  constructor(
    /** Called when the page has gone and the work is done. */
    private readonly endSession: () => void,
    /** Called each time the last running work has ended. */
    private readonly onIdle = () => {},
  ) {}

  get isRunning(): boolean {
    return this.running.size > 0;
  }

  /** Notes that some work has begun. Gives the function to call when it is done. */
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

  /**
   * Called when the page that opened the session has gone. Ends the session, or lets its work finish first.
   */
  abandon(): void {
    this.isAbandoned = true;
    if (!this.isRunning) this.endSession();
  }

  async stop(why: SessionEnd): Promise<void> {
    await Promise.allSettled([...this.running].map(async ({ stop }) => stop?.(why)));
  }

  /** Settles when no work is running. */
  async untilIdle(): Promise<void> {
    if (!this.isRunning) return;
    await new Promise<void>((resolve) => {
      this.sayIdle = resolve;
    });
  }
}
