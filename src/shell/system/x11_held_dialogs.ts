import x11 from 'x11';
import type { XDisplay } from './x11_display';

const { PropertyChange, StructureNotify, SubstructureNotify } = x11.eventMask;
/** `WM_TRANSIENT_FOR`, whose number never changes. */
const OWNER = 68;

/**
 * The browser opens a dialog for whatever its sites do, such as for each file that one sends. While the site's own
 * window is out of sight, the dialog would take the keys from whoever types elsewhere; so it waits.
 */
export class HeldDialogs {
  private readonly waiting = new Set<number>();
  private hasEnded = false;
  /** Once the site's window has gone, too. */
  readonly stop: () => void;

  constructor(
    private readonly display: XDisplay,
    private readonly owner: number,
    private readonly isSeen: () => boolean,
  ) {
    this.stop = display.watch(display.root, SubstructureNotify, ({ name, wid }) => {
      if (name === 'CreateNotify') this.watch(wid);
    });
  }

  /** The site is seen again. */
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
    const stop = this.display.watch(window, PropertyChange | StructureNotify, ({ name, atom }) => {
      if (name === 'PropertyNotify' && atom === OWNER) void this.look(window);
      if (name === 'MapNotify' && this.waiting.has(window)) this.display.unmap(window);
      if (name !== 'DestroyNotify') return;
      stop();
      this.waiting.delete(window);
    });
    // It may have said so before we listened.
    void this.look(window);
  }

  private async look(window: number): Promise<void> {
    const [owner] = await this.display.numbers(window, 'WM_TRANSIENT_FOR');
    if (owner !== this.owner || this.isSeen() || this.waiting.has(window)) return;
    this.waiting.add(window);
    // No window manager hears of it, who would give it the keys.
    this.display.client.ChangeWindowAttributes(window, { overrideRedirect: 1 });
    // It may have been faster.
    this.display.unmap(window);
    if (this.hasEnded) await this.close(window);
  }
}
