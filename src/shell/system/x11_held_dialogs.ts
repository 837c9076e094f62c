import x11 from 'x11';
import type { XDisplay } from './x11_display';

const { PropertyChange, StructureNotify, SubstructureNotify } = x11.eventMask;

/**
 * The browser opens a dialog for whatever its sites do, such as for each file that one sends. While the site's own
 * window is out of sight, the dialog would take the keys from whoever types elsewhere; so it waits.
 */
export class HeldDialogs {
  private readonly waiting = new Set<number>();
  private readonly stop: () => void;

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
  async end(): Promise<void> {
    this.stop();
    const names = ['WM_PROTOCOLS', 'WM_DELETE_WINDOW'];
    const [protocols = 0, close = 0] = await Promise.all(names.map((name) => this.display.atom(name)));
    for (const dialog of this.waiting)
      this.display.client.SendClientMessage(dialog, dialog, protocols, 32, [close], 0);
  }

  /** It says whose dialog it is some milliseconds before it appears. */
  private watch(window: number): void {
    const stop = this.display.watch(window, PropertyChange | StructureNotify, ({ name, atom }) => {
      if (name === 'PropertyNotify') void this.look(window, atom);
      if (name === 'MapNotify' && this.waiting.has(window)) this.display.unmap(window);
      if (name !== 'DestroyNotify') return;
      stop();
      this.waiting.delete(window);
    });
  }

  private async look(window: number, changed: number | undefined): Promise<void> {
    if (changed !== (await this.display.atom('WM_TRANSIENT_FOR'))) return;
    const [owner] = await this.display.numbers(window, 'WM_TRANSIENT_FOR');
    if (owner !== this.owner || this.isSeen() || this.waiting.has(window)) return;
    this.waiting.add(window);
    // No window manager hears of it, who would give it the keys.
    this.display.client.ChangeWindowAttributes(window, { overrideRedirect: 1 });
    // It may have been faster.
    this.display.unmap(window);
  }
}
