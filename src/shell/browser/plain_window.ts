/*
 * Turns window operations into DevTools commands on the page's session. Minimising, maximising,
 * hiding and showing go through `setState`, which looks up the window's id, sets the state and
 * then emits it. Callers don't wait for any of this, so a change may still be under way when they
 * return.
 */
import { EventEmitter } from 'node:events';
import type { SystemWindow, SystemWindowEvents, WantedView } from '../system/window';
import type { DevToolsSession } from './pipe';
import { PlainView } from './plain_view';

/**
 * The window on systems where only the browser itself can change it. It keeps its frame, and is minimised
 * instead of hidden.
 */
export class PlainWindow extends EventEmitter<SystemWindowEvents> implements SystemWindow {
  readonly handle = '';

  constructor(private readonly page: DevToolsSession) {
    super();
  }

  async fit(): Promise<void> {}
  async setIcon(): Promise<void> {}

  minimize(): void {
    void this.setState('minimized');
  }

  maximize(): void {
    void this.setState('maximized');
  }

  unmaximize(): void {
    void this.setState('normal');
  }

  restore(): void {
    void this.setState('normal');
  }

  hide(): void {
    void this.setState('minimized');
  }

  show(): void {
    void this.setState('normal');
  }

  focus(): void {
    void this.page.attempt('Page.bringToFront');
  }

  async hasKeys(): Promise<boolean> {
    return false;
  }

  callAttention(): void {}
  follow(): void {}
  watchPaste(): void {}

  takeView(wanted: WantedView): Promise<PlainView> {
    // Settles only once the wanted window has been found, or rejects when the request's signal
    // aborts the wait.
    return PlainView.take(this.page, wanted);
  }

  private async setState(windowState: 'normal' | 'minimized' | 'maximized'): Promise<void> {
    const found = await this.page.attempt<{ windowId: number }>('Browser.getWindowForTarget');
    // Without an answer, the browser or page is gone, and no state is reported.
    if (!found) return;
    await this.page.attempt('Browser.setWindowBounds', { windowId: found.windowId, bounds: { windowState } });
    // After `hide`, listeners get minimized true and maximized false, just as after `minimize`.
    this.emit('state', { minimized: windowState === 'minimized', maximized: windowState === 'maximized' });
  }
}
