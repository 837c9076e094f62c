import type { Terminal } from '@xterm/xterm';

/**
 * The middle button pastes and the right one opens the menu, whatever runs. A program that takes the mouse would paste
 * something of its own besides, or open a menu, in which a letter of the next paste can end its shell.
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
