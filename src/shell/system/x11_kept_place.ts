import type { XEvent } from 'x11';
import { FROM_PERSON, REMOVE, type XDisplay, type XPlace } from './x11_display';

const PUT_BACK_EVERY_MS = 200;
/** If a site moves its window away this many times without a longer pause, it does so on purpose. */
const MOST_ESCAPES = 5;
const PAUSE_MS = 5000;
/** In these states of a window, its manager doesn't let anybody move it. */
const FILLING = ['FULLSCREEN', 'MAXIMIZED_VERT', 'MAXIMIZED_HORZ'];

/**
 * Keeps a view's window in its place. The site in it could otherwise move and resize it as it likes, even
 * over the whole screen.
 */
export class KeptPlace {
  private wanted: XPlace | undefined;
  /** The window has reached its place since it was last put there. Not every window manager grants that. */
  private hasArrived = false;
  private timer: NodeJS.Timeout | undefined;
  private escapes = 0;
  private escapedAt = 0;

  constructor(
    private readonly display: XDisplay,
    private readonly window: number,
    private readonly onRestless: () => void,
  ) {}

  put(place: XPlace): void {
    this.wanted = place;
    this.hasArrived = false;
    this.display.client.ConfigureWindow(this.window, place);
  }

  /** To be called when the window has another place or size. */
  check(event: XEvent): void {
    const { wanted } = this;
    // After a change of the size, the place in the event may be relative to a frame, and is then 0, 0.
    if (isAt(wanted, event) || (wanted && isAt({ ...wanted, x: 0, y: 0 }, event))) this.hasArrived = true;
    else this.timer ??= setTimeout(() => void this.putBack(), PUT_BACK_EVERY_MS).unref();
  }

  private async putBack(): Promise<void> {
    const place = await this.display.place(this.window);
    this.timer = undefined;
    if (!place || !this.wanted || isAt(this.wanted, place)) return;
    if (this.hasArrived) this.noteEscape();
    for (const state of FILLING) {
      const atom = await this.display.atom(`_NET_WM_STATE_${state}`);
      await this.display.tellManager(this.window, '_NET_WM_STATE', [REMOVE, atom, 0, FROM_PERSON]);
    }
    this.put(this.wanted);
  }

  private noteEscape(): void {
    const now = performance.now();
    this.escapes = now - this.escapedAt > PAUSE_MS ? 1 : this.escapes + 1;
    this.escapedAt = now;
    if (this.escapes === MOST_ESCAPES) this.onRestless();
  }
}

const isAt = (wanted: XPlace | undefined, { x, y, width, height }: Partial<XPlace>) =>
  x === wanted?.x && y === wanted?.y && width === wanted?.width && height === wanted?.height;
