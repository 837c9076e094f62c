import type { Terminal } from '@xterm/xterm';

/**
 * Makes the middle button paste and the right one open the menu, whatever program is running. A program that
 * takes the mouse would also paste something of its own, or open its own menu, in which a letter of the next
 * paste can end its shell.
 */
export function keepOwnButtons(emulator: Terminal, element: HTMLElement): void {
  const keep = (event: MouseEvent) => {
    if (event.button === 0 || emulator.modes.mouseTrackingMode === 'none') return;
    event.preventDefault();
    event.stopPropagation();
    emulator.focus();
  };
  element.addEventListener('mousedown', keep, { capture: true });
}
