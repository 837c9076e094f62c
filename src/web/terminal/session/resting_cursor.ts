import type { ITerminalAddon, Terminal } from '@xterm/xterm';

/**
 * After this long without a key the cursor stops blinking, which makes up two thirds of the work of an idle
 * terminal.
 */
const REST_AFTER_MS = 10_000;

/** The cursor blinks while somebody types, and stands still a while after the last key. */
export class RestingCursor implements ITerminalAddon {
  private timer = 0;
  private keys: { dispose(): void } | undefined;

  activate(emulator: Terminal): void {
    const blink = () => {
      clearTimeout(this.timer);
      emulator.options.cursorBlink = true;
      this.timer = window.setTimeout(() => {
        emulator.options.cursorBlink = false;
      }, REST_AFTER_MS);
    };
    this.keys = emulator.onKey(blink);
    blink();
  }

  dispose(): void {
    clearTimeout(this.timer);
    this.keys?.dispose();
  }
}
