import type { Terminal } from '@xterm/xterm';
import { textBeforeCursor } from './cursor_line';
import { backToLine } from './fresh_start';
import type { TerminalTransport } from './transport';

const BACKSPACE = '\x7f';
const CLICK = /^\p{Cc}\[<(\d+;\d+;\d+[Mm])$/u;
/**
 * The text that mouse clicks leave on the line, with or without the start of the escape sequence: that
 * depends on whether a line editor is reading.
 */
const TYPED_CLICKS = /(?:(?:\^\[\[<)?\d+;\d+;\d+[Mm])+$/;
/**
 * Most shells end their prompt with one of these. Few full-screen programs show one before the cursor; for
 * those, the server is asked.
 */
const PROMPT = /[#$%>❯➜] /;
/**
 * In milliseconds. After a living program was found, the server isn't asked again for this long: each
 * question is a command there, for which the program's keys wait.
 */
const LOOK_AGAIN = 10_000;
/** On a slow server the pause is longer: this many times the duration of the last question. */
const REST = 20;

/**
 * Gives the terminal back to the shell after a full-screen program was killed or lost its server. Such a
 * program leaves mouse reports and the alternate screen switched on. A click would then type into the shell's
 * line, and the wheel would bring back old commands.
 */
export class KilledProgram {
  /** The text that a shell would show for the last mouse report; empty once something else was sent. */
  private lastClick = '';
  private look: Promise<boolean> | undefined;
  /** Until this time, the program that was last found on the screen is taken to be running still. */
  private aliveUntil = 0;

  constructor(
    private readonly emulator: Terminal,
    private readonly transport: Pick<TerminalTransport, 'lineKeys'>,
  ) {}

  noteSent(text: string): void {
    this.lastClick = CLICK.exec(text)?.[1] ?? '';
  }

  /**
   * If the shell shows a click as text, gives it the terminal back, and returns the keys that delete that
   * text.
   */
  removeClicks(): string {
    if (!this.lastClick) return '';
    const line = textBeforeCursor(this.emulator);
    if (!line.endsWith(this.lastClick)) return '';
    this.lastClick = '';
    this.emulator.write(backToLine(this.emulator));
    // The line shows an escape as two characters, but one backspace deletes it.
    return BACKSPACE.repeat(TYPED_CLICKS.exec(line)?.[0].replaceAll('^[', '^').length ?? 0);
  }

  /** True when the program on the screen was killed, and the shell has the terminal back. */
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
