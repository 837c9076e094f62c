import type { EventEmitter } from 'node:events';
import type { GripMove } from '../../bridge/window_grip';
import type { ViewBounds, WindowPlace } from '../types';

export interface WindowState {
  minimized: boolean;
  maximized: boolean;
}

export interface Area {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** What a window has to fit, in the screen's own pixels. */
export interface ScreenFacts {
  /** What panels and docks leave of the screen that it is on. */
  free: Area;
  /** The window gets no smaller. */
  least: { width: number; height: number };
  /** Pixels for one of the page's. */
  scale: number;
}

export interface SystemWindowEvents {
  state: [WindowState];
  /** The person has moved or sized it, and it rests. */
  place: [WindowPlace];
  /** Screens have come, gone or changed. */
  screen: [];
}

export interface WantedView {
  /** Part of the window's title, or the page in the window that the browser opens next. */
  window: { title: string } | { targetId: string };
  bounds: ViewBounds;
  /** The screen's pixels for one of the page's. */
  scale: number;
  /** Nobody waits any longer. */
  signal: AbortSignal;
  /** Its site doesn't let it stay where it belongs. */
  onRestless(): void;
}

/** A further window of the browser's that lies over the first one. */
export interface SystemView {
  setBounds(bounds: ViewBounds): void;
  show(): void;
  hide(): void;
  /** Has the keys as soon as it is seen. */
  focus(): void;
  /** Its site has gone. The window itself stands as long as the browser still asks something for it. */
  end(): void;
}

/** The browser's window as the system sees it. */
export interface SystemWindow extends EventEmitter<SystemWindowEvents> {
  /** The window's name for the desktop's dialogs; empty when it has none. */
  readonly handle: string;
  /** Brings it, and the views in it, to a size and a place that the screen has room for. */
  fit(screen: ScreenFacts): Promise<void>;
  /** For each size its width, its height and its pixels, one after the other. */
  setIcon(icon: number[]): Promise<void>;
  minimize(): void;
  maximize(): void;
  /** Undoes both. */
  restore(): void;
  unmaximize(): void;
  /** Out of sight and out of the taskbar; the page goes on. */
  hide(): void;
  show(): void;
  focus(): void;
  /** What somebody types now goes to this window. False where the system doesn't tell. */
  hasKeys(): Promise<boolean>;
  /** Says that there is something to see, and leaves the keys where they are. */
  callAttention(): void;
  /** Moves or resizes the window after the pointer. */
  follow(move: GripMove): void;
  /** The page is about to paste, and stands still until it has been answered. */
  watchPaste(): void;
  /** Waits for the browser to open this window, which from then on lies over this one. */
  takeView(wanted: WantedView): Promise<SystemView>;
}
