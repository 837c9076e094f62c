import type { ShellWindow } from '../shell/types';

/** Brings the window before the person, whether it is hidden, minimised or below others. */
export function reveal(window: ShellWindow): void {
  if (window.isMinimized()) window.restore();
  if (!window.isVisible()) window.show();
  window.focus();
}
