/** What we do on an X11 screen. Loading this takes a while, so the browser is started first. */
import type { ShellClipboard } from '../types';
import type { SystemWindow } from './window';
import { X11Clipboard } from './x11_clipboard';
import { XDisplay } from './x11_display';
import { X11Window } from './x11_window';

export interface X11Desktop {
  clipboard: ShellClipboard;
  /** Waits for the first window of a process, and takes its frame away unless it is to stay. */
  takeWindow(pid: number, options: { frame: boolean }): Promise<SystemWindow>;
  close(): void;
}

export async function openX11Desktop(): Promise<X11Desktop> {
  const display = await XDisplay.open();
  return {
    clipboard: new X11Clipboard(display),
    takeWindow: (pid, { frame }) => X11Window.find(display, pid, { frameless: !frame }),
    close: () => display.client.terminate(),
  };
}
