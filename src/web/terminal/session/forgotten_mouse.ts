const BACKSPACE = '\x7f';
const CLICK = /^\p{Cc}\[<(\d+;\d+;\d+[Mm])$/u;
/** As a line editor shows clicks, and as a terminal does where none is at work. */
const TYPED_CLICKS = /(?:(?:\^\[\[<)?\d+;\d+;\d+[Mm])+$/;

/**
 * A program that was killed, or whose server has gone, leaves the mouse to itself. The shell then takes each click for
 * text, which runs with the next command.
 */
export class ForgottenMouse {
  /** What a shell would show of it; empty once something else was sent. */
  private lastClick = '';

  noteSent(text: string): void {
    this.lastClick = CLICK.exec(text)?.[1] ?? '';
  }

  /** The keys that take clicks out of the line again; empty when it has none. */
  correct(line: () => string): string {
    if (!this.lastClick) return '';
    const text = line();
    if (!text.endsWith(this.lastClick)) return '';
    this.lastClick = '';
    // An escape is one character that is shown as two.
    return BACKSPACE.repeat(TYPED_CLICKS.exec(text)?.[0].replaceAll('^[', '^').length ?? 0);
  }
}
