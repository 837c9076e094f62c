import type { ShellWindow } from '../shell/types';

/** Brings the window to the front, even if it is hidden or minimised. */
export function reveal(window: ShellWindow): void {
  if (window.isMinimized()) window.restore();
  if (!window.isVisible()) window.show();
  window.focus();
}
