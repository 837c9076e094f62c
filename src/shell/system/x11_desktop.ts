/** The program's connection to an X11 screen. Loading it takes a while, so the browser is started first. */
import type { ShellClipboard, WindowPlace } from '../types';
import type { SystemWindow } from './window';
import { X11Clipboard } from './x11_clipboard';
import { XDisplay } from './x11_display';
import { X11Window } from './x11_window';

export interface X11Desktop {
  clipboard: ShellClipboard;
  /**
   * Waits for the first window of a process, removes its frame unless that is wanted, and moves the window to
   * its place.
   */
  takeWindow(
    pid: number,
    options: { frame: boolean; place?: WindowPlace | undefined },
  ): Promise<SystemWindow>;
  close(): void;
}

export async function openX11Desktop(): Promise<X11Desktop> {
  const display = await XDisplay.open();
  return {
    clipboard: new X11Clipboard(display),
    takeWindow: (pid, { frame, place }) => X11Window.find(display, pid, { frameless: !frame, place }),
    close: () => display.client.terminate(),
  };
}
