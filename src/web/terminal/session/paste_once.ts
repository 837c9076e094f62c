/**
 * In milliseconds. Requests closer together than this count as one: a held key or a double click asks several
 * times, but means one paste.
 */
const SETTLE_MS = 120;
/** In milliseconds. A request that comes sooner after a paste was not meant. */
const PAUSE_MS = 500;

type Answer = (pasted: boolean) => void;

/** Gathers requests to paste, so that a burst of them pastes once. All of them get the result. */
export class PasteOnce {
  private timer: number | undefined;
  private lastPaste = Number.NEGATIVE_INFINITY;
  private waiting: Answer[] = [];
  /** The requests that wait for the result of the paste that is under way. */
  private asked: Answer[] | undefined;
  private given: string | undefined;

  constructor(
    /** Pastes the given text, or else the clipboard's; true when it went to the session. */
    private readonly paste: (given?: string) => Promise<boolean>,
  ) {}

  request(given?: string): Promise<boolean> {
    this.given = given;
    clearTimeout(this.timer);
    this.timer = window.setTimeout(() => this.settle(), SETTLE_MS);
    return new Promise((answer) => this.waiting.push(answer));
  }

  /**
   * To be called when the person does something else: a waiting paste is made at once, and the next request
   * counts as a new one.
   */
  end(): void {
    clearTimeout(this.timer);
    if (this.waiting.length > 0) this.settle();
    this.lastPaste = Number.NEGATIVE_INFINITY;
    this.asked = undefined;
  }

  /** Like `end`, but a waiting paste is dropped. */
  cancel(): void {
    for (const answer of this.waiting.splice(0)) answer(false);
    this.end();
  }

  private settle(): void {
    const answers = this.waiting;
    this.waiting = [];
    const now = performance.now();
    if (this.asked) this.asked.push(...answers);
    else if (now - this.lastPaste < PAUSE_MS) for (const answer of answers) answer(false);
    else {
      this.lastPaste = now;
      this.asked = answers;
      void this.run(answers);
    }
  }

  private async run(answers: Answer[]): Promise<void> {
    const isPasted = await this.paste(this.given);
    if (this.asked === answers) this.asked = undefined;
    for (const answer of answers) answer(isPasted);
  }
}
