/** With a word now and then, the other side could hold whoever waits for ever. */
export const LONGEST_LOGIN_MS = 120_000;
/** A server that says nothing for so long is gone, or the line to it; a slow one only takes its time. */
const LONGEST_SILENCE_MS = 30_000;
const LOOKS = 10;

/**
 * Ends a login, or another wait, when the other side has said nothing for so long. Looks are counted, not time: what
 * has come while this program stood still has yet to be read. It rests while a person is being asked.
 */
export class SilenceLimit {
  private timer: NodeJS.Timeout | undefined;
  private last: number;
  private silentFor = 0;
  private looks = 0;

  constructor(
    private readonly silenceMs: number,
    /** Grows with all that the other side says. */
    private readonly answers: () => number,
    private readonly onEnd: () => void,
    private readonly longestMs = LONGEST_LOGIN_MS,
  ) {
    this.last = answers();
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
    if (this.silentFor < LOOKS && (this.looks * this.silenceMs) / LOOKS < this.longestMs) return;
    this.stop();
    this.onEnd();
  }
}

/** Waits for some work, however long it takes, but not for a server that has stopped answering. */
export async function unlessSilent<T>(
  work: Promise<T>,
  answers: () => number,
  late: () => Error,
  silenceMs = LONGEST_SILENCE_MS,
): Promise<T> {
  let limit: SilenceLimit | undefined;
  const silence = new Promise<never>((_, reject) => {
    limit = new SilenceLimit(silenceMs, answers, () => reject(late()), Number.POSITIVE_INFINITY);
  });
  try {
    return await Promise.race([work, silence]);
  } finally {
    limit?.stop();
  }
}
