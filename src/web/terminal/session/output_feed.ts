import type { Terminal } from '@xterm/xterm';

type Emulator = Pick<Terminal, 'rows' | 'write'> & { options: { scrollback?: number | undefined } };

/** Half a frame: nobody sees what is written in between. */
const GATHER_MS = 8;
/** In a flood nobody reads along, and drawing costs more than everything else. */
const FLOOD_GATHER_MS = 33;
/**
 * In characters. Between two pieces the emulator lets the page go on, whose keys would otherwise wait for seconds: some
 * sequences take it a thousand times as long as text.
 */
const PIECE = 8 * 1024;
/** Characters that may wait before it is worth looking for lines that nobody will see. */
const SKIM_ABOVE = 128 * 1024;

/**
 * Feeds an emulator at once when it has been quiet, and otherwise with whatever has gathered in the meantime.
 * That makes a flood cheap: most of its lines would scroll out of reach before they are drawn, so they need
 * not be written at all.
 */
export class OutputFeed {
  private waiting = '';
  /** Of those whose text waits. */
  private readonly callbacks: (() => void)[] = [];
  /** Texts that follow the last output, and depend on where it ends. */
  private readonly endings: (() => string)[] = [];
  private busy = false;
  private skimAbove = SKIM_ABOVE;

  constructor(private readonly emulator: Emulator) {}

  /** `taken` is called once the text is out of the way, be it written or scrolled past. */
  write(text: string, taken?: () => void): void {
    this.waiting += text;
    if (taken) this.callbacks.push(taken);
    if (!this.busy) this.feed();
    else if (this.waiting.length > this.skimAbove) this.skim();
  }

  /** Leaves nothing out: `taken` is called once the emulator has answered all that the text asks. */
  writeWhole(text: string, taken: () => void): void {
    this.busy = true;
    writeInPieces(this.emulator, text, () => {
      taken();
      this.goOn(GATHER_MS);
    });
  }

  /** Writes once all output is drawn, whose end is known then. */
  writeBelow(compose: () => string): void {
    this.endings.push(compose);
    if (!this.busy) this.rest();
  }

  /** Writes at once, in place of what the emulator has yet to draw. */
  interrupt(text: string): void {
    this.waiting = '';
    this.endings.length = 0;
    release(this.callbacks.splice(0));
    this.emulator.write(text);
  }

  private rest(): void {
    this.busy = false;
    const compose = this.endings.shift();
    if (compose) this.write(compose());
  }

  private feed(): void {
    this.busy = true;
    const isFlood = this.skim();
    this.skimAbove = SKIM_ABOVE;
    const { waiting } = this;
    const callbacks = this.callbacks.splice(0);
    this.waiting = '';
    writeInPieces(this.emulator, waiting, () => {
      release(callbacks);
      this.goOn(isFlood ? FLOOD_GATHER_MS : GATHER_MS);
    });
  }

  private goOn(pause: number): void {
    if (this.waiting === '' && this.callbacks.length === 0) this.rest();
    else setTimeout(() => this.feed(), pause);
  }

  /** True when there were lines to leave out. */
  private skim(): boolean {
    const { rows, options } = this.emulator;
    const kept = dropScrolledLines(this.waiting, rows + (options.scrollback ?? 0));
    const skipped = kept.length < this.waiting.length;
    this.waiting = kept;
    this.skimAbove = 2 * kept.length + SKIM_ABOVE;
    if (skipped) release(this.callbacks.splice(0));
    return skipped;
  }
}

function writeInPieces(emulator: Pick<Terminal, 'write'>, text: string, taken: () => void): void {
  let at = 0;
  for (; at + PIECE < text.length; at += PIECE) emulator.write(text.slice(at, at + PIECE));
  emulator.write(text.slice(at), taken);
}

function release(callbacks: (() => void)[]): void {
  for (const callback of callbacks) callback();
}

/** Everything but line ends, tabs and characters that simply stand where they are written. */
const CONTROL = /[^\t\n\r -~\u00a0-\uffff]/;
const LINE_END = '\r\n';

/**
 * Takes lines out of the middle that have scrolled out of reach once the last ones are written. The first line
 * stays, since it may complete a sequence that came before.
 */
function dropScrolledLines(text: string, reach: number): string {
  let end = text.length;
  for (let line = 0; line <= reach; line++) {
    end = text.lastIndexOf(LINE_END, end - 1);
    if (end <= 0) return text;
  }
  const start = text.indexOf(LINE_END);
  return CONTROL.test(text.slice(start, end)) ? text : text.slice(0, start) + text.slice(end);
}
