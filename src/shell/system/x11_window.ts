import { EventEmitter } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import x11, { type XEvent } from 'x11';
import type { GripMove } from '../../bridge/window_grip';
import type { WindowPlace } from '../types';
import type { Area, ScreenFacts, SystemWindow, SystemWindowEvents, WantedView, WindowState } from './window';
import { FROM_PERSON, REMOVE, type XDisplay, type XPlace } from './x11_display';
import { HungPaste } from './x11_hung_paste';
import { takeFrameAway, X11View } from './x11_view';

/** Positions, flags and codes in properties and messages, as the X11 conventions define them. */
const SIZE_HINTS = 18;
const MINIMUM_GIVEN = 16;
const MINIMUM_AT = 5;
const ICONIC = 3;
const ADD = 1;
/** How long a window manager may take to resize a window, and the time between two looks, in milliseconds. */
const RESIZE_MS = 300;
const STEP_MS = 10;

/** In milliseconds. When a window hasn't moved for this long, its place is reported. */
const REST_MS = 500;
/** Properties of the screen that change with its size or, for the second one, with its scale. */
const SCREEN_PROPERTIES = ['_NET_WORKAREA', 'RESOURCE_MANAGER'];

/**
 * If less than this height of a window would be visible, nobody could use it. It is about that of a title
 * bar.
 */
const MIN_SEEN_HEIGHT = 40;

/** How many of the newest windows are remembered. Menus and messages of other programs are among them. */
const KEPT_WINDOWS = 20;

interface Size {
  width: number;
  height: number;
}

/** The browser's window under an X11 window manager. */
export class X11Window extends EventEmitter<SystemWindowEvents> implements SystemWindow {
  private state: WindowState = { minimized: false, maximized: false };
  /** The window's place when it was hidden, or when the person began to drag its title bar or an edge. */
  private place: XPlace | null = null;
  private latest: GripMove | undefined;
  private hidden = false;
  private least: Size = { width: 1, height: 1 };
  private scale: number | undefined;
  /** The window's place while it isn't maximised. */
  private usual: XPlace | undefined;
  private resting: NodeJS.Timeout | undefined;
  private icon: number[] | undefined;
  private readonly views = new Set<X11View>();
  private readonly paste: HungPaste;
  private isFollowed = false;
  /** The newest windows of all programs. They are noted once there has been a view. */
  private newWindows: readonly number[] = [];

  private constructor(
    private readonly display: XDisplay,
    private readonly id: number,
    private readonly frameless: boolean,
  ) {
    super();
    this.paste = new HungPaste(display, id);
  }

  /** Waits for the first window of a process, and takes control of it. */
  static async find(
    display: XDisplay,
    pid: number,
    { frameless, place }: { frameless: boolean; place?: WindowPlace | undefined },
  ): Promise<X11Window> {
    const window = new X11Window(display, await findWindow(display, pid), frameless);
    display.watch(window.id, x11.eventMask.PropertyChange, (event) => void window.onProperty(event));
    await Promise.all([window.takeFrameAway(), window.readState(), window.returnTo(place)]);
    display.watch(window.id, x11.eventMask.StructureNotify, ({ name }) => {
      if (name === 'ConfigureNotify') window.tellPlaceLater();
    });
    display.watch(display.root, x11.eventMask.PropertyChange, async ({ name, atom }) => {
      const isProperty = name === 'PropertyNotify' && atom !== undefined;
      if (isProperty && SCREEN_PROPERTIES.includes((await display.atomName(atom)) ?? ''))
        window.emit('screen');
    });
    return window;
  }

  get handle(): string {
    return `x11:${this.id.toString(16)}`;
  }

  async fit({ free, least, scale }: ScreenFacts): Promise<void> {
    this.least = {
      width: Math.min(least.width, free.width),
      height: Math.min(least.height, free.height),
    };
    this.scale = scale;
    for (const view of this.views) view.setScale(scale);
    await this.writeLeastSize();
    await this.moveInto(free);
  }

  async setIcon(icon: number[]): Promise<void> {
    this.icon = icon;
    await this.writeIcon();
  }

  minimize(): void {
    void this.display.tellManager(this.id, 'WM_CHANGE_STATE', [ICONIC]);
  }

  /** Brings back a minimised window. Window managers expect that as a request to map it. */
  restore(): void {
    this.display.client.MapWindow(this.id);
  }

  maximize(): void {
    void this.tellMaximized(ADD);
  }

  unmaximize(): void {
    void this.tellMaximized(REMOVE);
  }

  async hide(): Promise<void> {
    const { hidden } = this;
    this.hidden = true;
    // If the window is hidden already, its place on the screen is no longer known.
    if (!hidden) this.place = await this.display.place(this.id);
    this.showViews();
    this.display.unmap(this.id);
  }

  async show(): Promise<void> {
    this.hidden = false;
    const { state, place } = this;
    // The window manager forgets everything about a window while it is hidden.
    if (state.maximized) await this.writeMaximized();
    this.display.client.MapWindow(this.id);
    if (place && !state.maximized) this.display.client.ConfigureWindow(this.id, place);
    // A window that was minimised and then hidden isn't minimised any more.
    this.state = { ...state, minimized: false };
    this.showViews();
  }

  focus(): void {
    void this.display.tellManager(this.id, '_NET_ACTIVE_WINDOW', [FROM_PERSON, 0, 0]);
  }

  async hasKeys(): Promise<boolean> {
    const [active] = await this.display.numbers(this.display.root, '_NET_ACTIVE_WINDOW');
    return active === this.id;
  }

  async callAttention(): Promise<void> {
    const attention = await this.display.atom('_NET_WM_STATE_DEMANDS_ATTENTION');
    await this.display.tellManager(this.id, '_NET_WM_STATE', [ADD, attention, 0, FROM_PERSON]);
  }

  async follow(move: GripMove): Promise<void> {
    this.latest = move;
    if (move.press) {
      // Moves that come while the window is being measured do nothing. The latest one is carried out below.
      this.place = null;
      this.place = this.state.maximized
        ? await this.pullOut(move.press.across)
        : await this.display.place(this.id);
    }
    if (!this.place) return;
    const place = moved(this.place, this.latest, this.least);
    this.display.client.ConfigureWindow(this.id, place);
    for (const view of this.views) view.follow(place);
  }

  watchPaste(): void {
    void this.paste.watch();
  }

  async takeView(wanted: WantedView): Promise<X11View> {
    const readCorner = async () => (await this.display.place(this.id)) ?? { x: 0, y: 0 };
    const parent = { id: this.id, readCorner, latest: this.newWindows };
    // The wait starts at once, without asking the window for anything first: the browser may open the new
    // window sooner than that.
    const scale = this.scale ?? wanted.scale;
    const view = await X11View.take(this.display, { ...wanted, scale }, parent, (gone) =>
      this.views.delete(gone),
    );
    if (!this.isFollowed) this.followMoves();
    this.isFollowed = true;
    this.views.add(view);
    // While the view was being opened, the window may have been hidden.
    this.showViews();
    return view;
  }

  /** Shows or hides the views together with the window. Otherwise a view would stay on the screen alone. */
  private showViews(): void {
    const isSeen = !this.hidden && !this.state.minimized;
    for (const view of this.views) view.followVisibility(isSeen);
  }

  /** Keeps the views in their place in the window, whoever moves it. */
  private followMoves(): void {
    this.display.watch(this.id, x11.eventMask.StructureNotify, async ({ name }) => {
      if (name !== 'ConfigureNotify') return;
      const place = await this.display.place(this.id);
      if (place) for (const view of this.views) view.follow(place);
    });
    this.display.watch(this.display.root, x11.eventMask.SubstructureNotify, ({ name, wid }) => {
      if (name === 'CreateNotify') this.newWindows = [...this.newWindows.slice(-KEPT_WINDOWS), wid];
    });
  }

  /**
   * Moves a new window to the place that it had in the last run. Without one, it stays where the window
   * manager has put it, but gets a size that fits the screen.
   */
  private async returnTo(place: WindowPlace | undefined): Promise<void> {
    const free = await this.freeArea();
    if (place && isOn(free, place)) {
      const { isMaximized, ...usual } = place;
      this.usual = within(free, usual);
      this.display.client.ConfigureWindow(this.id, this.usual);
      if (isMaximized) this.maximize();
    } else await this.moveInto(free);
  }

  private async moveInto(free: Area): Promise<void> {
    if (this.hidden || this.state.maximized) return;
    const place = await this.display.place(this.id);
    if (!place) return;
    const inside = within(free, place);
    const isInside = inside.x === place.x && inside.y === place.y;
    if (isInside && inside.width === place.width && inside.height === place.height) return;
    this.display.client.ConfigureWindow(this.id, inside);
  }

  /** The area of all screens together, without panels if the window manager reports them. */
  private async freeArea(): Promise<Area> {
    const [x, y, width, height] = await this.display.numbers(this.display.root, '_NET_WORKAREA');
    if (x !== undefined && y !== undefined && width && height) return { x, y, width, height };
    return (await this.display.place(this.display.root)) ?? { x: 0, y: 0, width: 65_535, height: 65_535 };
  }

  private tellPlaceLater(): void {
    clearTimeout(this.resting);
    this.resting = setTimeout(() => void this.tellPlace(), REST_MS).unref();
  }

  private async tellPlace(): Promise<void> {
    if (this.hidden || this.state.minimized) return;
    const { maximized } = this.state;
    if (!maximized) this.usual = (await this.display.place(this.id)) ?? this.usual;
    if (this.usual) this.emit('place', { ...this.usual, isMaximized: maximized });
  }

  /** Restores a maximised window that is being dragged, with its title bar still under the pointer. */
  private async pullOut(across: number): Promise<XPlace | null> {
    const full = await this.display.place(this.id);
    const restored = new Promise((done) => this.once('state', done));
    this.unmaximize();
    await restored;
    let place = await this.display.place(this.id);
    // The window manager may report the new state before the window has its new size.
    for (let waited = 0; waited < RESIZE_MS && place?.width === full?.width; waited += STEP_MS) {
      await wait(STEP_MS);
      place = await this.display.place(this.id);
    }
    return full && place && { ...place, x: full.x + across * (full.width - place.width), y: full.y };
  }

  /**
   * Writes the program's own values again after the browser has changed a property, which it can do at any
   * time.
   */
  private async onProperty({ atom }: XEvent): Promise<void> {
    if (atom === undefined) return;
    const name = await this.display.atomName(atom);
    if (name === '_MOTIF_WM_HINTS') await this.takeFrameAway();
    if (name === 'WM_NORMAL_HINTS') await this.writeLeastSize();
    if (name === '_NET_WM_ICON') await this.writeIcon();
    if (name === '_NET_WM_STATE') await this.readState();
  }

  private async takeFrameAway(): Promise<void> {
    if (this.frameless) await takeFrameAway(this.display, this.id);
  }

  private async writeLeastSize(): Promise<void> {
    const { width, height } = this.least;
    const hints = await this.display.numbers(this.id, 'WM_NORMAL_HINTS');
    const [flags = 0, ...fields] = hints.length === SIZE_HINTS ? hints : Array<number>(SIZE_HINTS).fill(0);
    const [present, tall] = fields.slice(MINIMUM_AT - 1);
    if (flags & MINIMUM_GIVEN && present === width && tall === height) return;
    fields.splice(MINIMUM_AT - 1, 2, width, height);
    const limited = [flags | MINIMUM_GIVEN, ...fields];
    await this.display.setNumbers(this.id, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', limited);
  }

  private async writeIcon(): Promise<void> {
    const { icon } = this;
    if (!icon || (await this.display.numbers(this.id, '_NET_WM_ICON')).length === icon.length) return;
    await this.display.setNumbers(this.id, '_NET_WM_ICON', 'CARDINAL', icon);
  }

  private async readState(): Promise<void> {
    // While a window is hidden, its manager removes these states. They count again when the window comes
    // back.
    if (this.hidden) return;
    const [present, hidden, vertical] = await Promise.all([
      this.display.numbers(this.id, '_NET_WM_STATE'),
      this.display.atom('_NET_WM_STATE_HIDDEN'),
      this.display.atom('_NET_WM_STATE_MAXIMIZED_VERT'),
    ]);
    this.state = { minimized: present.includes(hidden), maximized: present.includes(vertical) };
    this.showViews();
    this.emit('state', this.state);
  }

  private async tellMaximized(action: number): Promise<void> {
    const directions = await this.maximizedAtoms();
    await this.display.tellManager(this.id, '_NET_WM_STATE', [action, ...directions, FROM_PERSON]);
  }

  private async writeMaximized(): Promise<void> {
    await this.display.setNumbers(this.id, '_NET_WM_STATE', 'ATOM', await this.maximizedAtoms());
  }

  private maximizedAtoms(): Promise<number[]> {
    return Promise.all([
      this.display.atom('_NET_WM_STATE_MAXIMIZED_VERT'),
      this.display.atom('_NET_WM_STATE_MAXIMIZED_HORZ'),
    ]);
  }
}

/** Resolves when the process has a window that the window manager knows. */
async function findWindow(display: XDisplay, pid: number): Promise<number> {
  for (;;) {
    const change = new Promise<void>((changed) => {
      const stop = display.watch(display.root, x11.eventMask.PropertyChange, () => {
        stop();
        changed();
      });
    });
    for (const window of await display.numbers(display.root, '_NET_CLIENT_LIST')) {
      const [owner] = await display.numbers(window, '_NET_WM_PID');
      if (owner === pid) return window;
    }
    await change;
  }
}

function moved(from: XPlace, { grip, x: dx, y: dy }: GripMove, least: Size): XPlace {
  const { x, y, width, height } = from;
  if (grip === '') return { x: x + dx, y: y + dy, width, height };
  const wider = grip.includes('e') ? dx : grip.includes('w') ? -dx : 0;
  const taller = grip.includes('s') ? dy : grip.includes('n') ? -dy : 0;
  const newWidth = Math.max(least.width, width + wider);
  const newHeight = Math.max(least.height, height + taller);
  return {
    x: grip.includes('w') ? x + width - newWidth : x,
    y: grip.includes('n') ? y + height - newHeight : y,
    width: newWidth,
    height: newHeight,
  };
}

/** Whether enough of the window is on the screen for a person to drag it by its title bar. */
function isOn(free: Area, { x, y, width }: Area): boolean {
  const seen = Math.min(x + width, free.x + free.width) - Math.max(x, free.x);
  return seen >= width / 2 && y >= free.y - 1 && y < free.y + free.height - MIN_SEEN_HEIGHT;
}

function within(free: Area, place: Area): XPlace {
  const width = Math.min(place.width, free.width);
  const height = Math.min(place.height, free.height);
  return {
    x: Math.max(free.x, Math.min(place.x, free.x + free.width - width)),
    y: Math.max(free.y, Math.min(place.y, free.y + free.height - height)),
    width,
    height,
  };
}
