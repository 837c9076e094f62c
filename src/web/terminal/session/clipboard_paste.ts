/** A held key or a double click asks several times and means one paste. */
const SETTLE_MS = 120;
/** What comes sooner after a paste was not meant. */
const PAUSE_MS = 500;

/**
 * Gathers requests to paste, so that a burst of them pastes once; all of them learn how it went. `settled` is
 * called each time when none is on its way any more.
 */
export class PasteGate {
  private timer: number | undefined;
  private lastPaste = Number.NEGATIVE_INFINITY;
  private waiting: ((pasted: boolean) => void)[] = [];
  private pasting = false;

  constructor(
    private readonly paste: () => Promise<boolean>,
    private readonly settled: () => void,
  ) {}

  isPending(): boolean {
    return this.pasting || this.waiting.length > 0;
  }

  request(): Promise<boolean> {
    clearTimeout(this.timer);
    this.timer = window.setTimeout(() => void this.run(), SETTLE_MS);
    return new Promise((answer) => this.waiting.push(answer));
  }

  cancel(): void {
    clearTimeout(this.timer);
    this.answer(this.waiting, false);
  }

  private async run(): Promise<void> {
    const asked = this.waiting;
    this.waiting = [];
    const now = performance.now();
    if (now - this.lastPaste < PAUSE_MS) return this.answer(asked, false);
    this.lastPaste = now;
    this.pasting = true;
    const pasted = await this.paste();
    this.pasting = false;
    this.answer(asked, pasted);
  }

  private answer(asked: ((pasted: boolean) => void)[], pasted: boolean): void {
    for (const answer of asked.splice(0)) answer(pasted);
    if (!this.isPending()) this.settled();
  }
}
