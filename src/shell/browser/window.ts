import { EventEmitter } from 'node:events';
import type { ShellWindow, WindowEvents } from '../types';
import type { BrowserContents } from './contents';

type WindowState = 'normal' | 'minimized' | 'maximized';

export class BrowserWindow extends EventEmitter<WindowEvents> implements ShellWindow {
  private state: WindowState = 'normal';

  constructor(readonly contents: BrowserContents) {
    super();
    contents.on('destroyed', () => this.emit('closed'));
  }

  isDestroyed(): boolean {
    return this.contents.isDestroyed();
  }

  isVisible(): boolean {
    return true;
  }

  isMinimized(): boolean {
    return this.state === 'minimized';
  }

  isMaximized(): boolean {
    return this.state === 'maximized';
  }

  minimize(): void {
    this.setState('minimized');
  }

  maximize(): void {
    this.setState('maximized');
  }

  unmaximize(): void {
    this.setState('normal');
  }

  restore(): void {
    this.setState('normal');
  }

  show(): void {}

  hide(): void {}

  focus(): void {}

  close(): void {
    void this.contents.command('Page.close').catch(() => {
      // It has closed already.
    });
  }

  private setState(state: WindowState): void {
    this.state = state;
    void this.contents
      .command<{ windowId: number }>('Browser.getWindowForTarget')
      .then(({ windowId }) =>
        this.contents.command('Browser.setWindowBounds', { windowId, bounds: { windowState: state } }),
      );
  }
}
