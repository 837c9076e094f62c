import type { IDisposable, ITerminalAddon, Terminal } from '@xterm/xterm';

const PHASE_MS = 500;

/**
 * Blinks the cursor of the terminal that has the focus; load it once the terminal is open. The emulator's own
 * animation, which the style sheet holds at its first picture, would have the browser draw sixty a second.
 */
export class CursorBlink implements ITerminalAddon {
  private timer: number | undefined;
  private rendering: IDisposable | undefined;

  activate({ element, textarea, onRender }: Terminal): void {
    const restart = () => {
      clearInterval(this.timer);
      if (document.activeElement !== textarea) return;
      // A cursor that has just been drawn is a new element, and visible.
      this.timer = window.setInterval(() => {
        const cursor = element?.querySelector('.xterm-cursor-blink');
        if (cursor) cursor.classList.toggle('xterm-cursor');
        // One that stays steady has no such class, and is drawn anew before it blinks again.
        else clearInterval(this.timer);
      }, PHASE_MS);
    };
    this.rendering = onRender(restart);
    textarea?.addEventListener('focus', restart);
    textarea?.addEventListener('blur', restart);
  }

  dispose(): void {
    clearInterval(this.timer);
    this.rendering?.dispose();
  }
}
