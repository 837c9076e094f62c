import x11 from 'x11';
import type { XDisplay } from './x11_display';

const { PropertyChange, StructureNotify, SubstructureNotify } = x11.eventMask;
/** The atom of `WM_TRANSIENT_FOR`, which is the same on every server. */
const OWNER = 68;

/**
 * Holds back dialogs of the browser while the person isn't in the site. A site can make the browser open a
 * dialog at any time, for example by sending a file, and the dialog would take the keys. So it appears only
 * when the person is working in the site, or comes back to it.
 */
export class HeldDialogs {
  private readonly waiting = new Set<number>();
  /** All open dialogs of this site. */
  private readonly own = new Set<number>();
  private hasEnded = false;
  /** The window that has the keys. */
  private active = 0;
  /** To be called when the site's window is gone, too. */
  readonly stop: () => void;

  constructor(
    private readonly display: XDisplay,
    private readonly owner: number,
    private readonly isSeen: () => boolean,
    /**
     * Gives the site's window the keys after a dialog. Some window managers would give them to the window
     * under it.
     */
    private readonly takeKeysBack: () => void,
  ) {
    this.stop = display.watch(display.root, SubstructureNotify | PropertyChange, ({ name, wid }) => {
      if (name === 'CreateNotify') this.watch(wid);
      if (name === 'PropertyNotify') void this.noteActive();
    });
    void this.noteActive();
  }

  private async noteActive(): Promise<void> {
    // A few window managers don't report the active window. The site is then taken to have the keys.
    const [active = this.owner] = await this.display.numbers(this.display.root, '_NET_ACTIVE_WINDOW');
    const wasEntered = this.isEntered;
    this.active = active;
    if (this.isEntered && !wasEntered) this.release();
  }

  /** The site's window has the keys. */
  private get isEntered(): boolean {
    return this.active === this.owner;
  }

  /** Shows the dialogs that were held back, since the person is in the site again. */
  release(): void {
    const { client } = this.display;
    for (const dialog of this.waiting) {
      client.ChangeWindowAttributes(dialog, { overrideRedirect: 0 });
      client.MapWindow(dialog);
    }
    this.waiting.clear();
  }

  /** Closes the dialogs that were held back: the site is gone, and nobody would answer them. */
  end(): void {
    this.hasEnded = true;
    for (const dialog of this.waiting) void this.close(dialog);
  }

  private async close(dialog: number): Promise<void> {
    const names = ['WM_PROTOCOLS', 'WM_DELETE_WINDOW'];
    const [protocols = 0, close = 0] = await Promise.all(names.map((name) => this.display.atom(name)));
    this.display.client.SendClientMessage(dialog, dialog, protocols, 32, [close], 0);
  }

  /** Watches a new window until it names its owner, which happens some milliseconds before it appears. */
  private watch(window: number): void {
    // This is read now, because the dialog may have the keys itself by the time it names its owner.
    const { isEntered } = this;
    const stop = this.display.watch(window, PropertyChange | StructureNotify, ({ name, atom }) => {
      if (name === 'PropertyNotify' && atom === OWNER) void this.look(window, isEntered);
      if (name === 'MapNotify' && this.waiting.has(window)) this.display.unmap(window);
      // After the person has answered the dialog, they go on in the site.
      const isAnswered = name === 'UnmapNotify' && this.own.has(window) && !this.waiting.has(window);
      if (isAnswered && this.active === window && this.isSeen()) this.takeKeysBack();
      if (name !== 'DestroyNotify') return;
      stop();
      this.own.delete(window);
      this.waiting.delete(window);
    });
    // The window may have named its owner before it was watched.
    void this.look(window, isEntered);
  }

  private async look(window: number, wasEntered: boolean): Promise<void> {
    const [owner] = await this.display.numbers(window, 'WM_TRANSIENT_FOR');
    if (owner !== this.owner) return;
    this.own.add(window);
    const isCalledFor = (wasEntered || this.isEntered) && this.isSeen();
    if (isCalledFor || this.waiting.has(window)) return;
    this.waiting.add(window);
    // With this attribute, the window manager doesn't notice the dialog, and can't give it the keys.
    this.display.client.ChangeWindowAttributes(window, { overrideRedirect: 1 });
    // The dialog may have appeared already, so it is hidden, too.
    this.display.unmap(window);
    if (this.hasEnded) await this.close(window);
  }
}
