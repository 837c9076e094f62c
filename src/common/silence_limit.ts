/** With a word now and then, the other side could hold whoever waits for ever. */
export const LONGEST_LOGIN_MS = 120_000;
const LOOKS = 10;

/**
 * Ends a login when the other side has said nothing for so long. Looks are counted, not time: what has come
 * while this program stood still has yet to be read. It rests while a person is being asked.
 */
export class SilenceLimit {
  private timer: NodeJS.Timeout | undefined;
  private last = 0;
  private silentFor = 0;
  private looks = 0;

  constructor(
    private readonly silenceMs: number,
    /** Grows with all that the other side says. */
    private readonly answers: () => number,
    private readonly onEnd: () => void,
  ) {
    this.resume();
  }

  resume(): void {
    this.silentFor = 0;
    this.timer ??= setInterval(() => this.look(), this.silenceMs / LOOKS).unref();
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  private look(): void {
    const answers = this.answers();
    this.silentFor = answers === this.last ? this.silentFor + 1 : 0;
    this.last = answers;
    this.looks += 1;
    if (this.silentFor < LOOKS && (this.looks * this.silenceMs) / LOOKS < LONGEST_LOGIN_MS) return;
    this.stop();
    this.onEnd();
  }
}
