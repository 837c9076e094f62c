/** Reads only when somebody asks. Everybody shares a reading, or its failure, until it is too old. */
export class SharedReading<T> {
  private latest: Promise<T> | undefined;
  private freshUntil = 0;

  constructor(
    private readonly read: () => Promise<T>,
    /** How long a reading is shared after it has come. */
    private readonly lifetimeMs: () => number,
  ) {}

  get(): Promise<T> {
    if (this.latest && performance.now() < this.freshUntil) return this.latest;
    this.freshUntil = Number.POSITIVE_INFINITY;
    this.latest = this.read().finally(() => {
      this.freshUntil = performance.now() + this.lifetimeMs();
    });
    return this.latest;
  }
}
