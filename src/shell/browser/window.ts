import { EventEmitter } from 'node:events';
import type { GripMove } from '../../bridge/window_grip';
import type { Closable } from '../quit_road';
import type { SystemWindow, WindowState } from '../system/window';
import {
  CancelableEvent,
  type ShellView,
  type ShellWindow,
  type ViewOptions,
  type WindowEvents,
} from '../types';
import { BrowserContents, type PageHost } from './contents';
import type { PageSocket } from './page_socket';

/** The program's window in the browser: its page, and the part of it that the system controls. */
export class BrowserWindow extends EventEmitter<WindowEvents> implements ShellWindow, Closable {
  readonly contents: BrowserContents;
  private system: SystemWindow | undefined;
  private state: WindowState = { minimized: false, maximized: false };
  private visible = true;

  constructor(
    socket: PageSocket,
    host: PageHost,
    readonly createView: (options: ViewOptions) => Promise<ShellView>,
  ) {
    super();
    this.contents = new BrowserContents(socket, host, () => this.close());
    this.contents.on('destroyed', () => this.emit('closed'));
  }

  /** To be called when the window has appeared on the screen. */
  appear(system: SystemWindow): void {
    this.system = system;
    if (!this.visible) system.hide();
    system.on('place', (place) => this.emit('place', place));
    system.on('state', (state) => {
      const { maximized } = this.state;
      this.state = state;
      if (state.maximized !== maximized) this.emit(state.maximized ? 'maximize' : 'unmaximize');
    });
  }

  /** The window's name for the services of the desktop; empty where it has none. */
  get handle(): string {
    return this.system?.handle ?? '';
  }

  isDestroyed(): boolean {
    return this.contents.isDestroyed();
  }

  isVisible(): boolean {
    return this.visible;
  }

  isMinimized(): boolean {
    return this.state.minimized;
  }

  isMaximized(): boolean {
    return this.state.maximized;
  }

  minimize(): void {
    this.system?.minimize();
  }

  maximize(): void {
    this.system?.maximize();
  }

  unmaximize(): void {
    this.system?.unmaximize();
  }

  restore(): void {
    this.system?.restore();
  }

  show(): void {
    if (this.visible) return;
    this.visible = true;
    this.system?.show();
  }

  /**
   * Hides the window even if it should be hidden already: some systems show a hidden window again without
   * telling the program.
   */
  hide(): void {
    this.visible = false;
    this.system?.hide();
  }

  focus(): void {
    this.system?.focus();
  }

  callAttention(): void {
    this.system?.callAttention();
  }

  async hasKeys(): Promise<boolean> {
    return (await this.system?.hasKeys()) ?? false;
  }

  /** Moves or resizes the window while the person drags the title bar or an edge in the page. */
  follow(move: GripMove): void {
    this.system?.follow(move);
  }

  watchPaste(): void {
    this.system?.watchPaste();
  }

  toggleMaximize(): void {
    if (this.state.maximized) this.unmaximize();
    else this.maximize();
  }

  close(): void {
    void this.askToClose();
  }

  async askToClose(): Promise<boolean> {
    const event = new CancelableEvent();
    this.emit('close', event);
    return !event.defaultPrevented && this.contents.close();
  }
}
