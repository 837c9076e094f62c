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

/** What a window's size must fit. Sizes are in the screen's own pixels. */
export interface ScreenFacts {
  /** The area that panels and docks leave free on the screen. */
  free: Area;
  /** The least size of the window. */
  least: { width: number; height: number };
  /** How many pixels of the screen one pixel of the page has. */
  scale: number;
}

export interface SystemWindowEvents {
  state: [WindowState];
  /** The window was moved or resized, and has come to rest. */
  place: [WindowPlace];
  /** A screen was connected, removed or changed. */
  screen: [];
}

export interface WantedView {
  /** How to recognise the browser's next window: by a part of its title, or by its page. */
  window: { title: string } | { targetId: string };
  bounds: ViewBounds;
  /** How many pixels of the screen one pixel of the page has. */
  scale: number;
  /** Ends the wait for the window. */
  signal: AbortSignal;
  /** Called when the site moves its window away again and again. */
  onRestless(): void;
}

/** Another window of the browser, which lies over the program's window. */
export interface SystemView {
  setBounds(bounds: ViewBounds): void;
  show(): void;
  hide(): void;
  /** Gives the window the keys, or does so as soon as it is visible. */
  focus(): void;
  /**
   * To be called when the site's page has closed. The window itself stays as long as the browser shows a
   * question for it.
   */
  end(): void;
}

/** The program's window, as the system can control it. */
export interface SystemWindow extends EventEmitter<SystemWindowEvents> {
  /** The window's name for the dialogs of the desktop; empty when it has none. */
  readonly handle: string;
  /** Gives the window a size and a place that fit the screen, and adapts the views in it. */
  fit(screen: ScreenFacts): Promise<void>;
  /** Sets the icon. The array has each size in turn, as its width, its height and its pixels. */
  setIcon(icon: number[]): Promise<void>;
  minimize(): void;
  maximize(): void;
  /** Brings back a minimised window. */
  restore(): void;
  unmaximize(): void;
  /** Removes the window from the screen and the taskbar. The page goes on running. */
  hide(): void;
  show(): void;
  focus(): void;
  /** Whether this window has the keys; false where the system doesn't tell. */
  hasKeys(): Promise<boolean>;
  /** Marks the window in the taskbar, without giving it the keys. */
  callAttention(): void;
  /** Moves or resizes the window while the person drags it. */
  follow(move: GripMove): void;
  /**
   * To be called before the page pastes. The page stands still until the program that has copied something
   * answers.
   */
  watchPaste(): void;
  /** Waits for the browser to open the wanted window, and keeps that over this one. */
  takeView(wanted: WantedView): Promise<SystemView>;
}
