import type { EventEmitter } from 'node:events';
import { CancelableEvent, type ShellEvents } from './types';

/** What a quit asks of a window: its cancelable close, then its page's consent. False when either refuses. */
export interface Closable {
  askToClose(): Promise<boolean>;
}

/**
 * The one way to the program's end: `before-quit`, every window, `will-quit`. Whoever refuses ends
 * this quit; the next one walks the whole road again.
 */
export class QuitRoad {
  private walking = false;
  private leaving = false;

  constructor(
    private readonly shell: EventEmitter<ShellEvents>,
    private readonly windows: () => Closable[],
    private readonly end: () => void,
  ) {}

  /** The end has been asked for, and nobody has refused it: whoever comes now comes too late. */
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
