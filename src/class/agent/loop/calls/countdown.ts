/** A time limit that stands still while a person is being asked. */
export class Countdown {
  private timer: NodeJS.Timeout | undefined;
  private startedAt = 0;

  constructor(
    private left: number,
    private readonly onEnd: () => void,
  ) {
    this.resume();
  }

  pause(): void {
    if (!this.timer) return;
    this.stop();
    this.left -= performance.now() - this.startedAt;
  }

  resume(): void {
    if (this.timer) return;
    this.startedAt = performance.now();
    this.timer = setTimeout(this.onEnd, Math.max(0, this.left)).unref();
  }

  stop(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }
}
