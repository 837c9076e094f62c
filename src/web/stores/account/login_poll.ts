import { isAttended } from './attention';

const FIRST_LOOK = 500;
const LOOK_EVERY = 2000;
/** Milliseconds. If signing in takes longer, the browser's callback signs the person in. */
const LIMIT = 30_000;

/**
 * Looks for the result of a sign-in that goes on in the system's browser, until it is stopped or `LIMIT` is
 * over.
 */
export class LoginPoll {
  private deadline = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly look: () => Promise<unknown>,
    private readonly giveUp: () => void,
  ) {}

  start(): void {
    this.deadline = Date.now() + LIMIT;
    this.schedule(FIRST_LOOK);
  }

  lookNow(): void {
    this.schedule(0);
  }

  stop(): void {
    this.deadline = 0;
    clearTimeout(this.timer);
  }

  private schedule(delay: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.tick(), delay);
  }

  private async tick(): Promise<void> {
    if (Date.now() > this.deadline) {
      this.giveUp();
      return;
    }
    if (isAttended()) await this.look();
    if (this.deadline > 0) this.schedule(LOOK_EVERY);
  }
}
