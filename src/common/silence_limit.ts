/**
 * The longest time that a login may take. Without it, a server that says something now and then could hold up
 * the program forever.
 */
export const LONGEST_LOGIN_MS = 120_000;
/**
 * If a server says nothing for this long, it is gone, or the connection is. A slow server only takes its
 * time.
 */
const LONGEST_SILENCE_MS = 30_000;
const LOOKS = 10;

/**
 * Ends a login, or another wait, when the other side has been silent for too long. It counts looks instead of
 * measuring time: if this program stood still, it has yet to read what has arrived meanwhile. Stop it while a
 * person is being asked.
 */
export class SilenceLimit {
  private timer: NodeJS.Timeout | undefined;
  private last: number;
  private silentFor = 0;
  private looks = 0;

  constructor(
    private readonly silenceMs: number,
    /** Returns a number that grows with everything that the other side sends. */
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

/** Waits for some work, however long it takes. Fails only when the server has stopped answering. */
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
