import type { Terminal } from '@xterm/xterm';

/** As many as in the terminal's own output, and elsewhere on the desktop. */
const LINES = 3;
/** In pixels. A touchpad tells of many small steps, each of which the emulator counts by itself. */
const NOTCH = 50;
/** In these a program is told of the wheel itself. */
const TAKES_WHEEL = ['vt200', 'drag', 'any'];

/**
 * Has a notch of the wheel move several lines also in a program that has the screen for itself and takes no mouse.
 * `sendKeys` is false when that program has gone, and there is output to scroll through again.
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
