/** A held key or a double click asks several times and means one paste. */
const SETTLE_MS = 120;
/** What comes sooner after a paste was not meant. */
const PAUSE_MS = 500;

type Answer = (pasted: boolean) => void;

/** Gathers requests to paste, so that a burst of them pastes once; all of them learn how it went. */
export class PasteBurst {
  private timer: number | undefined;
  private lastPaste = Number.NEGATIVE_INFINITY;
  private waiting: Answer[] = [];
  /** Those who have asked for the paste that is under way. */
  private asked: Answer[] | undefined;
  private given: string | undefined;

  constructor(
    /** Pastes what was given, or else the clipboard's text; true once that went to the session. */
    private readonly paste: (given?: string) => Promise<boolean>,
  ) {}

  request(given?: string): Promise<boolean> {
    this.given = given;
    clearTimeout(this.timer);
    this.timer = window.setTimeout(() => this.settle(), SETTLE_MS);
    return new Promise((answer) => this.waiting.push(answer));
  }

  /** The person does something else: what waits is pasted at once, and the next request is for a paste of its own. */
  end(): void {
    clearTimeout(this.timer);
    if (this.waiting.length > 0) this.settle();
    this.lastPaste = Number.NEGATIVE_INFINITY;
    this.asked = undefined;
  }

  /** As `end`, but what waits is not pasted. */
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
