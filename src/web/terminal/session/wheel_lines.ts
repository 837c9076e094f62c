import type { Terminal } from '@xterm/xterm';

/** A notch of the wheel moves as many lines in normal output, and in other programs of the desktop. */
const LINES = 3;
/** In pixels. A touchpad reports many smaller steps, which the emulator adds up by itself. */
const NOTCH = 50;
/** In these mouse modes, a program gets the wheel's own events. */
const TAKES_WHEEL = ['vt200', 'drag', 'any'];

/**
 * Makes a notch of the wheel move several lines in full-screen programs that don't take the mouse, too.
 * `sendKeys` resolves to false when the program was killed; then the terminal's own output is scrolled.
 */
export function scrollByLines(emulator: Terminal, sendKeys: (keys: string) => Promise<boolean>): void {
  emulator.attachCustomWheelEventHandler((event) => {
    const isNotch = event.deltaMode !== WheelEvent.DOM_DELTA_PIXEL || Math.abs(event.deltaY) >= NOTCH;
    const { buffer, modes } = emulator;
    const isTaken = buffer.active.type !== 'alternate' || TAKES_WHEEL.includes(modes.mouseTrackingMode);
    if (isTaken || !isNotch || !event.deltaY || event.shiftKey) return true;
    event.preventDefault();
    const isUp = event.deltaY < 0;
    const start = modes.applicationCursorKeysMode ? '\x1bO' : '\x1b[';
    void sendKeys(`${start}${isUp ? 'A' : 'B'}`.repeat(LINES)).then((isSent) => {
      if (!isSent) emulator.scrollLines(isUp ? -LINES : LINES);
    });
    return false;
  });
}
