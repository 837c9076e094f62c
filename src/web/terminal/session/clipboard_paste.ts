/** A held key or a double click asks several times and means one paste. */
const SETTLE_MS = 120;
/** What comes sooner after a paste was not meant. */
const PAUSE_MS = 500;

type Answer = (pasted: boolean) => void;

interface Pasting {
  /** The clipboard's text; empty when there is none, or none to be had. */
  read(): Promise<string>;
  insert(text: string): void;
  /** None is on its way any more. */
  settled(failed: boolean): void;
}

/** Gathers requests to paste, so that a burst of them pastes once; all of them learn how it went. */
export class PasteGate {
  private timer: number | undefined;
  private lastPaste = Number.NEGATIVE_INFINITY;
  private waiting: Answer[] = [];
  /** Those whom the text that is being read will answer. */
  private reading: Answer[] | undefined;

  constructor(private readonly work: Pasting) {}

  isPending(): boolean {
    return this.reading !== undefined || this.waiting.length > 0;
  }

  request(): Promise<boolean> {
    clearTimeout(this.timer);
    this.timer = window.setTimeout(() => void this.run(), SETTLE_MS);
    return new Promise((answer) => this.waiting.push(answer));
  }

  /** For good: a text that still comes is not pasted. */
  cancel(): void {
    clearTimeout(this.timer);
    const given = [...(this.reading ?? []), ...this.waiting];
    this.reading = undefined;
    this.waiting = [];
    for (const answer of given) answer(false);
  }

  private async run(): Promise<void> {
    const asked = this.waiting;
    this.waiting = [];
    const now = performance.now();
    if (this.reading) {
      this.reading.push(...asked);
    } else if (now - this.lastPaste < PAUSE_MS) {
      for (const answer of asked) answer(false);
      this.work.settled(false);
    } else {
      this.lastPaste = now;
      this.reading = asked;
      const text = await this.work.read();
      if (this.reading === asked) this.finish(asked, text);
    }
  }

  private finish(asked: Answer[], text: string): void {
    this.reading = undefined;
    if (text) this.work.insert(text);
    for (const answer of asked) answer(text !== '');
    // Who has asked meanwhile gets a paste of their own, before which the keys still wait.
    if (!text) this.cancel();
    if (!this.isPending()) this.work.settled(!text);
  }
}
