import type { EventEmitter } from 'node:events';
import { CancelableEvent, type ShellEvents } from './types';

/**
 * A window that a quit has to ask. The answer is false if a listener cancels the close, or the page refuses
 * it.
 */
export interface Closable {
  askToClose(): Promise<boolean>;
}

/**
 * Carries out a quit: `before-quit`, then every window, then `will-quit`. If any of them refuses, this quit
 * is over, and the next one begins at the start.
 */
export class QuitRoad {
  private walking = false;
  private leaving = false;

  constructor(
    private readonly shell: EventEmitter<ShellEvents>,
    private readonly windows: () => Closable[],
    private readonly end: () => void,
  ) {}

  /**
   * The program is quitting, and nobody has refused so far. A second start can't hand anything over to it any
   * more.
   */
  get isLeaving(): boolean {
    return this.leaving;
  }

  async walk(): Promise<void> {
    if (this.walking) return;
    this.walking = true;
    this.leaving = true;
    try {
      this.shell.emit('before-quit');
      for (const window of this.windows()) {
        this.leaving = await window.askToClose();
        if (!this.leaving) return;
      }
      const last = new CancelableEvent();
      this.shell.emit('will-quit', last);
      if (!last.defaultPrevented) this.end();
    } finally {
      this.walking = false;
    }
  }
}
