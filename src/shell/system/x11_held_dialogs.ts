import x11 from 'x11';
import type { XDisplay } from './x11_display';

const { PropertyChange, StructureNotify, SubstructureNotify } = x11.eventMask;
/** `WM_TRANSIENT_FOR`, whose number never changes. */
const OWNER = 68;

/**
 * The browser opens a dialog for whatever its sites do, such as for each file that one sends. It takes the keys, and so
 * only opens for whoever works in the site; from anybody who types elsewhere it waits for them to come back.
 */
export class HeldDialogs {
  private readonly waiting = new Set<number>();
  /** All that are open. */
  private readonly own = new Set<number>();
  private hasEnded = false;
  /** The window that has the keys. */
  private active = 0;
  /** Once the site's window has gone, too. */
  readonly stop: () => void;

  constructor(
    private readonly display: XDisplay,
    private readonly owner: number,
    private readonly isSeen: () => boolean,
    /** Some window managers would give the keys to the window under the site. */
    private readonly takeKeysBack: () => void,
  ) {
    this.stop = display.watch(display.root, SubstructureNotify | PropertyChange, ({ name, wid }) => {
      if (name === 'CreateNotify') this.watch(wid);
      if (name === 'PropertyNotify') void this.noteActive();
    });
    void this.noteActive();
  }

  private async noteActive(): Promise<void> {
    // Few window managers don't tell.
    const [active = this.owner] = await this.display.numbers(this.display.root, '_NET_ACTIVE_WINDOW');
    const wasEntered = this.isEntered;
    this.active = active;
    if (this.isEntered && !wasEntered) this.release();
  }

  /** The site's window has the keys. */
  private get isEntered(): boolean {
    return this.active === this.owner;
  }

  /** The person is back. */
  release(): void {
    const { client } = this.display;
    for (const dialog of this.waiting) {
      client.ChangeWindowAttributes(dialog, { overrideRedirect: 0 });
      client.MapWindow(dialog);
    }
    this.waiting.clear();
  }

  /** The site has gone, and nobody will answer. */
  end(): void {
    this.hasEnded = true;
    for (const dialog of this.waiting) void this.close(dialog);
  }

  private async close(dialog: number): Promise<void> {
    const names = ['WM_PROTOCOLS', 'WM_DELETE_WINDOW'];
    const [protocols = 0, close = 0] = await Promise.all(names.map((name) => this.display.atom(name)));
    this.display.client.SendClientMessage(dialog, dialog, protocols, 32, [close], 0);
  }

  /** It says whose dialog it is some milliseconds before it appears. */
  private watch(window: number): void {
    // By the time that it says so, it may have the keys itself.
    const { isEntered } = this;
    const stop = this.display.watch(window, PropertyChange | StructureNotify, ({ name, atom }) => {
      if (name === 'PropertyNotify' && atom === OWNER) void this.look(window, isEntered);
      if (name === 'MapNotify' && this.waiting.has(window)) this.display.unmap(window);
      // Whoever has answered it goes on in the site.
      const isAnswered = name === 'UnmapNotify' && this.own.has(window) && !this.waiting.has(window);
      if (isAnswered && this.active === window && this.isSeen()) this.takeKeysBack();
      if (name !== 'DestroyNotify') return;
      stop();
      this.own.delete(window);
      this.waiting.delete(window);
    });
    // It may have said so before we listened.
    void this.look(window, isEntered);
  }

  private async look(window: number, wasEntered: boolean): Promise<void> {
    const [owner] = await this.display.numbers(window, 'WM_TRANSIENT_FOR');
    if (owner !== this.owner) return;
    this.own.add(window);
    const isCalledFor = (wasEntered || this.isEntered) && this.isSeen();
    if (isCalledFor || this.waiting.has(window)) return;
    this.waiting.add(window);
    // No window manager hears of it, who would give it the keys.
    this.display.client.ChangeWindowAttributes(window, { overrideRedirect: 1 });
    // It may have been faster.
    this.display.unmap(window);
    if (this.hasEnded) await this.close(window);
  }
}
