import { setTimeout as wait } from 'node:timers/promises';
import x11 from 'x11';
import type { ViewBounds } from '../types';
import type { SystemView, WantedView } from './window';
import { FROM_PERSON, type XDisplay } from './x11_display';
import { HeldDialogs } from './x11_held_dialogs';
import { KeptPlace } from './x11_kept_place';

const { PropertyChange, StructureNotify, SubstructureNotify } = x11.eventMask;

/** A position left of every screen. The browser shows its new windows there until they are wanted. */
const OUT_OF_SIGHT = -30_000;

/** The pauses in milliseconds before a busy window manager is asked again to show a window. */
const SHOWN_AFTER_MS = [200, 500, 1000, 2000];

export interface Corner {
  x: number;
  y: number;
}

/**
 * A view under X11: another window of the browser, kept over a part of the program's window as if it belonged
 * to its page.
 */
export class X11View implements SystemView {
  /** The program wants the view to be visible. */
  private isShown = false;
  private isParentShown = true;
  private hadFocus = false;
  private readonly kept: KeptPlace;
  private readonly dialogs: HeldDialogs;

  private constructor(
    private readonly display: XDisplay,
    private readonly id: number,
    private bounds: ViewBounds,
    private scale: number,
    /** The position of the program's window on the screen. */
    private corner: Corner,
    onRestless: () => void,
  ) {
    this.kept = new KeptPlace(display, id, onRestless);
    this.dialogs = new HeldDialogs(
      display,
      id,
      () => this.isWanted,
      () => this.focus(),
    );
  }

  /**
   * Waits for the window, and changes it before it is first drawn. There are some 40 ms for that; if it takes
   * longer, the window's frame is visible for a moment.
   */
  static async take(
    display: XDisplay,
    { window, bounds, scale, signal, onRestless }: WantedView,
    parent: { id: number; readCorner(): Promise<Corner>; latest: readonly number[] },
    /** Called when the window has closed, for whatever reason. */
    onGone: (view: X11View) => void,
  ): Promise<X11View> {
    const title = 'title' in window ? window.title : undefined;
    const isIt = title === undefined ? isFurther(display) : isCalled(display, title);
    const id = await findWindow(display, isIt, parent.latest, signal);
    // The browser shows a new window by itself. With this attribute, the window manager doesn't notice it,
    // and can't give it the keys.
    display.client.ChangeWindowAttributes(id, { overrideRedirect: 1 });
    const view = new X11View(display, id, bounds, scale, { x: 0, y: 0 }, onRestless);
    const hints = await display.atom('_MOTIF_WM_HINTS');
    const stop = display.watch(id, PropertyChange | StructureNotify, (event) => {
      const { name, atom } = event;
      // The browser may write the frame's properties again at any time.
      if (name === 'PropertyNotify' && atom === hints) void takeFrameAway(display, id);
      if (name === 'MapNotify' && !view.isWanted) void view.disappear();
      if (name === 'ConfigureNotify') view.kept.check(event);
      if (name !== 'DestroyNotify') return;
      stop();
      taken.delete(id);
      view.dialogs.stop();
      onGone(view);
    });
    // If a site has opened the window, it may have appeared before the program knew of it.
    void view.disappear();
    const [corner] = await Promise.all([
      parent.readCorner(),
      takeFrameAway(display, view.id),
      display.setNumbers(view.id, 'WM_TRANSIENT_FOR', 'WINDOW', [parent.id]),
      view.leaveTaskbar(),
    ]);
    view.follow(corner);
    return view;
  }

  private get isWanted(): boolean {
    return this.isShown && this.isParentShown;
  }

  setBounds(bounds: ViewBounds): void {
    this.bounds = bounds;
    this.place();
  }

  setScale(scale: number): void {
    if (scale === this.scale) return;
    this.scale = scale;
    this.place();
  }

  /** Moves the view together with the program's window. */
  follow(corner: Corner): void {
    this.corner = corner;
    this.place();
  }

  show(): void {
    this.isShown = true;
    void this.appear();
  }

  hide(): void {
    this.isShown = false;
    void this.disappear();
  }

  focus(): void {
    this.hadFocus = true;
    void this.appear();
  }

  end(): void {
    this.dialogs.end();
  }

  /** Hides and shows the view together with the program's window. */
  followVisibility(isParentShown: boolean): void {
    if (isParentShown === this.isParentShown) return;
    this.isParentShown = isParentShown;
    if (isParentShown) void this.appear();
    else void this.disappear();
  }

  private async disappear(): Promise<void> {
    const [active] = await this.display.numbers(this.display.root, '_NET_ACTIVE_WINDOW');
    if (this.isWanted) return;
    this.hadFocus ||= active === this.id;
    this.display.unmap(this.id);
  }

  private async appear(): Promise<void> {
    // The window manager forgets everything about a window while it is hidden.
    await this.leaveTaskbar();
    if (!this.isWanted) return;
    this.place();
    this.display.client.ChangeWindowAttributes(this.id, { overrideRedirect: 0 });
    this.display.client.MapWindow(this.id);
    this.place();
    this.dialogs.release();
    // If the person was typing in the view when it was hidden, they go on there.
    if (this.hadFocus) await this.display.tellManager(this.id, '_NET_ACTIVE_WINDOW', [FROM_PERSON, 0, 0]);
    this.hadFocus = false;
    await this.insist();
  }

  /**
   * Shows the window again until it is visible. If a window manager is still busy with hiding it, it misses
   * that the window is wanted again.
   */
  private async insist(): Promise<void> {
    for (const pause of SHOWN_AFTER_MS) {
      await wait(pause, undefined, { ref: false });
      if (!this.isWanted) return;
      if (await this.display.isUnmapped(this.id)) this.display.client.MapWindow(this.id);
    }
  }

  private place(): void {
    const { x, y, width, height } = this.bounds;
    const at = (edge: number) => Math.round(edge * this.scale);
    this.kept.put({
      x: this.isWanted ? this.corner.x + at(x) : OUT_OF_SIGHT,
      y: this.corner.y + at(y),
      width: Math.max(1, at(x + width) - at(x)),
      height: Math.max(1, at(y + height) - at(y)),
    });
  }

  private async leaveTaskbar(): Promise<void> {
    const names = ['_NET_WM_STATE_SKIP_TASKBAR', '_NET_WM_STATE_SKIP_PAGER'];
    const states = await Promise.all(names.map((name) => this.display.atom(name)));
    await this.display.setNumbers(this.id, '_NET_WM_STATE', 'ATOM', states);
  }
}

/**
 * Windows that have become views. If several views wait for the browser's next window, each takes another
 * one.
 */
const taken = new Set<number>();

type IsWanted = (window: number) => Promise<boolean>;

const isCalled =
  (display: XDisplay, title: string): IsWanted =>
  async (window) =>
    (await display.property(window, 'WM_NAME'))?.data.includes(title) ?? false;

/**
 * Recognises a further window of the browser: no dialog, no menu, and none that lies over another one
 * already.
 */
function isFurther(display: XDisplay): IsWanted {
  return async (window) => {
    const [types, owner, normal] = await Promise.all([
      display.numbers(window, '_NET_WM_WINDOW_TYPE'),
      display.property(window, 'WM_TRANSIENT_FOR'),
      display.atom('_NET_WM_WINDOW_TYPE_NORMAL'),
    ]);
    return types.includes(normal) && !owner;
  };
}

/** Resolves to the wanted window as soon as that has said which frame it wants. */
function findWindow(
  display: XDisplay,
  isIt: IsWanted,
  /**
   * Windows that were created just before this call. The browser may be faster than the request for the view.
   */
  latest: readonly number[],
  signal: AbortSignal,
): Promise<number> {
  return new Promise((resolve, reject) => {
    const ends: (() => void)[] = [];
    const end = () => {
      for (const stop of ends) stop();
      signal.removeEventListener('abort', giveUp);
    };
    const giveUp = () => {
      end();
      reject(signal.reason);
    };
    signal.addEventListener('abort', giveUp);
    const look = async (window: number) => {
      const [hints, isWanted] = await Promise.all([
        display.property(window, '_MOTIF_WM_HINTS'),
        isIt(window),
      ]);
      if (!hints || !isWanted || taken.has(window)) return;
      taken.add(window);
      end();
      resolve(window);
    };
    const follow = (window: number) => {
      ends.push(display.watch(window, PropertyChange, () => void look(window)));
      void look(window);
    };
    const stop = display.watch(display.root, SubstructureNotify, ({ name, wid }) => {
      if (name === 'CreateNotify') follow(wid);
    });
    ends.push(stop);
    for (const window of latest) follow(window);
  });
}

const DECORATIONS_GIVEN = 2;

export async function takeFrameAway(display: XDisplay, window: number): Promise<void> {
  const wanted = [DECORATIONS_GIVEN, 0, 0, 0, 0];
  const hints = await display.numbers(window, '_MOTIF_WM_HINTS');
  if (hints.join() !== wanted.join())
    await display.setNumbers(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', wanted);
}
