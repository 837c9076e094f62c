import { say } from './say';

/** Keeps as much of a growing text as there is room for: its beginning, or its beginning and its end. */
export class KeptText {
  private start = '';
  private end = '';
  private hasGap = false;
  private missingLines = 0;

  constructor(
    private readonly maxChars: number,
    private readonly keepsEnds: boolean,
  ) {}

  get isCut(): boolean {
    return this.hasGap || this.end.length > this.endChars;
  }

  add(text: string): void {
    const room = this.hasGap ? 0 : this.maxChars - this.endChars - this.start.length;
    this.start += text.slice(0, room);
    this.end += text.slice(room);
    // The text is cut only now and then. If it were cut at each block, a long output would be copied over and
    // over.
    if (this.end.length > 2 * this.endChars) this.cut();
  }

  /** Notes a gap of this many lines, for a part of the text that was left out before it came here. */
  skip(lines: number): void {
    this.leaveOut(this.end.length);
    this.hasGap = true;
    this.missingLines += lines;
  }

  /** Returns the kept text, and begins a new one. */
  take(): { text: string; isCut: boolean } {
    const { isCut } = this;
    this.cut();
    const { start, end, missingLines } = this;
    const text =
      isCut && this.keepsEnds
        ? `${start}\n[... ${say('LINES_LEFT_OUT', { count: missingLines })} ...]\n${end}`
        : start + end;
    this.start = '';
    this.end = '';
    this.hasGap = false;
    this.missingLines = 0;
    return { text, isCut };
  }

  private get endChars(): number {
    return this.keepsEnds ? Math.floor(this.maxChars / 2) : 0;
  }

  private cut(): void {
    if (this.end.length > this.endChars) this.leaveOut(this.end.length - this.endChars);
  }

  private leaveOut(chars: number): void {
    if (chars === 0) return;
    this.hasGap = true;
    this.missingLines += this.end.slice(0, chars).split('\n').length - 1;
    this.end = this.end.slice(chars);
  }
}
