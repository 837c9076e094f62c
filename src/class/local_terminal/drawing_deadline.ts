import type { TerminalClock } from './clock';

/** A page that draws nothing for so long has hung. */
const LIMIT_MS = 30_000;
/** That time is counted in steps: one that ends far too late shows that the machine has slept, and the page too. */
const STEP_MS = 5000;
const LATE_MS = 1000;

/** Runs while output waits for the page. More output doesn't put it off. */
export class DrawingDeadline {
  private cancelStep: (() => void) | undefined;

  constructor(
    private readonly clock: TerminalClock,
    private readonly onMissed: () => void,
  ) {}

  start(): void {
    if (!this.cancelStep) this.wait(LIMIT_MS);
  }

  stop(): void {
    this.cancelStep?.();
    this.cancelStep = undefined;
  }

  private wait(left: number): void {
    const due = this.clock.now() + STEP_MS;
    this.cancelStep = this.clock.schedule(() => {
      if (this.clock.now() - due > LATE_MS) this.wait(LIMIT_MS);
      else if (left > STEP_MS) this.wait(left - STEP_MS);
      else this.onMissed();
    }, STEP_MS);
  }
}
