import type { IDisposable, ITerminalAddon, Terminal } from '@xterm/xterm';

const PHASE_MS = 500;

/**
 * Blinks the cursor of the terminal that has the focus; load it once the terminal is open. The emulator's own
 * animation would make the browser draw sixty times a second, so the style sheet pauses that one.
 */
export class CursorBlink implements ITerminalAddon {
  private timer: number | undefined;
  private rendering: IDisposable | undefined;

  activate({ element, textarea, onRender }: Terminal): void {
    const restart = () => {
      clearInterval(this.timer);
      if (document.activeElement !== textarea) return;
      // After each drawing the cursor is a new element, and visible, so the phase begins anew.
      this.timer = window.setInterval(() => {
        const cursor = element?.querySelector('.xterm-cursor-blink');
        if (cursor) cursor.classList.toggle('xterm-cursor');
        // A steady cursor doesn't have this class. Before it blinks again it is drawn anew, which starts the
        // timer.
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
