import type { Terminal } from '@xterm/xterm';

type Emulator = Pick<Terminal, 'rows' | 'write'> & { options: { scrollback?: number | undefined } };

/** Half the time of a frame: nobody sees what is drawn in between. */
const GATHER_MS = 8;
/** The pause in a flood of output. Nobody reads along then, and drawing costs more than everything else. */
const FLOOD_GATHER_MS = 33;
/**
 * In characters. Between two pieces the emulator lets the page handle keys, which would otherwise wait for
 * seconds: some sequences take it a thousand times as long as plain text.
 */
const PIECE = 8 * 1024;
/** With more characters than this waiting, it is worth looking for lines that nobody will see. */
const SKIM_ABOVE = 128 * 1024;

/**
 * Writes output to an emulator, at once when it has been quiet, and otherwise together with everything that
 * has gathered since. That makes a flood cheap: most of its lines would scroll out of reach before they are
 * drawn, so they aren't written at all.
 */
export class OutputFeed {
  private waiting = '';
  /** The callbacks for the texts that are waiting. */
  private readonly callbacks: (() => void)[] = [];
  /** Functions that compose a text to follow the last output. What they return depends on where that ends. */
  private readonly endings: (() => string)[] = [];
  private busy = false;
  private skimAbove = SKIM_ABOVE;

  constructor(private readonly emulator: Emulator) {}

  /** Writes output, or skips it if it would scroll out of reach. `taken` is called in both cases. */
  write(text: string, taken?: () => void): void {
    this.waiting += text;
    if (taken) this.callbacks.push(taken);
    if (!this.busy) this.feed();
    else if (this.waiting.length > this.skimAbove) this.skim();
  }

  /**
   * Writes a text without skipping lines. `taken` is called once the emulator has also answered the queries
   * in it.
   */
  writeWhole(text: string, taken: () => void): void {
    this.busy = true;
    writeInPieces(this.emulator, text, () => {
      taken();
      this.goOn(GATHER_MS);
    });
  }

  /** Writes a text below all output. `compose` is called once that is drawn, and so knows where it ends. */
  writeBelow(compose: () => string): void {
    this.endings.push(compose);
    if (!this.busy) this.rest();
  }

  /** Drops the output that is still waiting, and writes this text at once. */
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

  /** Leaves out waiting lines that nobody could see; true when there were any. */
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

/** Matches any character that does more than stand where it is written, except for line ends and tabs. */
const CONTROL = /[^\t\n\r -~\u00a0-\uffff]/;
const LINE_END = '\r\n';

/**
 * Removes lines from the middle that will have scrolled out of reach once the last ones are written. The
 * first line stays, since it may complete a sequence that began before.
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
