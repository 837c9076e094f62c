import type { Terminal } from '@xterm/xterm';
import { textBeforeCursor } from './cursor_line';
import { backToLine } from './fresh_start';
import type { TerminalTransport } from './transport';

const BACKSPACE = '\x7f';
const CLICK = /^\p{Cc}\[<(\d+;\d+;\d+[Mm])$/u;
/** As a line editor shows clicks, and as a terminal does where none is at work. */
const TYPED_CLICKS = /(?:(?:\^\[\[<)?\d+;\d+;\d+[Mm])+$/;
/** Most shells show one of these before what is typed. Few programs do, and those are asked about. */
const PROMPT = /[#$%>❯➜] /;
/** In milliseconds. Each look is a command on the server, for which the keys of a living program wait. */
const LOOK_AGAIN = 10_000;
/** So many times as long as the last look took, where that is longer: a slow server is asked less often. */
const REST = 20;

/**
 * A program that was killed, or whose server has gone, leaves its shell the mouse and a screen of its own. There a click
 * types into the line, and the wheel brings old commands into it: so the first one gives the terminal back.
 */
export class KilledProgram {
  /** What a shell would show of it; empty once something else was sent. */
  private lastClick = '';
  private look: Promise<boolean> | undefined;
  /** A program has the screen; nobody looks again before then. */
  private aliveUntil = 0;

  constructor(
    private readonly emulator: Terminal,
    private readonly transport: Pick<TerminalTransport, 'lineKeys'>,
  ) {}

  noteSent(text: string): void {
    this.lastClick = CLICK.exec(text)?.[1] ?? '';
  }

  /** Looks at what has been printed, and gives the keys that take a click out of the line again. */
  removeClicks(): string {
    if (!this.lastClick) return '';
    const line = textBeforeCursor(this.emulator);
    if (!line.endsWith(this.lastClick)) return '';
    this.lastClick = '';
    this.emulator.write(backToLine(this.emulator));
    // An escape is one character that is shown as two.
    return BACKSPACE.repeat(TYPED_CLICKS.exec(line)?.[0].replaceAll('^[', '^').length ?? 0);
  }

  /** True when the screen was a killed program's. */
  async takeScreenBack(): Promise<boolean> {
    if (!PROMPT.test(textBeforeCursor(this.emulator)) || performance.now() < this.aliveUntil) return false;
    this.look ??= this.findShell().finally(() => {
      this.look = undefined;
    });
    return this.look;
  }

  private async findShell(): Promise<boolean> {
    const { emulator, transport } = this;
    const start = performance.now();
    if ((await transport.lineKeys()) !== 'idle') {
      const now = performance.now();
      this.aliveUntil = now + Math.max(LOOK_AGAIN, REST * (now - start));
      return false;
    }
    if (emulator.buffer.active.type === 'alternate')
      await new Promise<void>((drawn) => emulator.write(backToLine(emulator), drawn));
    return true;
  }
}
