import { EventEmitter } from 'node:events';
import { CONNECT } from '../../bridge/setup';
import type { ContentsEvents, ShellContents, ShellFrame } from '../types';
import type { PageSocket } from './page_socket';
import type { DevToolsEvent, DevToolsPipe } from './pipe';

/** The function that the bridge finds in the page's global scope, and takes away again. */
export const BINDING = '__kvBridge';

class Frame implements ShellFrame {
  constructor(public url: string) {}
}

let lastId = 0;

/** The page of one browser window, driven through the debugging pipe. */
export class BrowserContents extends EventEmitter<ContentsEvents> implements ShellContents {
  readonly id = ++lastId;
  mainFrame: ShellFrame = new Frame('');
  private pipe: DevToolsPipe | undefined;
  private session: string | undefined;
  private mainFrameId = '';
  private destroyed = false;
  private loading: { resolve(): void; reject(error: Error): void } | undefined;

  constructor(
    private readonly socket: PageSocket,
    /** Gives the open page's session, with the bridge in place for this address. */
    private readonly attach: (address: string) => Promise<{ pipe: DevToolsPipe; session: string }>,
  ) {
    super();
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  async load(address: string): Promise<void> {
    if (!this.pipe) {
      const { pipe, session } = await this.attach(address);
      this.pipe = pipe;
      this.session = session;
      pipe.on('event', (event) => {
        if (event.sessionId === session) this.receive(event);
      });
      pipe.on('closed', () => this.destroy());
    }
    const loaded = new Promise<void>((resolve, reject) => {
      this.loading = { resolve, reject };
    });
    const { errorText } = await this.command<{ errorText?: string }>('Page.navigate', { url: address });
    if (errorText) throw new Error(errorText);
    await loaded;
  }

  reload(): void {
    void this.command('Page.reload').catch(() => {
      // A page that has gone needs no reload.
    });
  }

  toggleDeveloperTools(): void {}

  send(channel: string, payload: unknown): void {
    this.socket.send(this.mainFrame, channel, payload);
  }

  command<T = Record<string, unknown>>(method: string, params: object = {}): Promise<T> {
    if (!this.pipe) return Promise.reject(new Error('The page has not been opened.'));
    return this.pipe.send<T>(method, params, this.session);
  }

  private receive({ method, params }: DevToolsEvent): void {
    switch (method) {
      case 'Page.frameNavigated': {
        const frame = params.frame as { id: string; parentId?: string; url: string; urlFragment?: string };
        if (frame.parentId) return;
        this.mainFrameId = frame.id;
        this.mainFrame = new Frame(frame.url + (frame.urlFragment ?? ''));
        this.emit('committed', this.mainFrame.url);
        break;
      }
      case 'Page.navigatedWithinDocument':
        if (params.frameId !== this.mainFrameId) return;
        (this.mainFrame as Frame).url = params.url as string;
        this.emit('navigated-in-page', this.mainFrame.url);
        break;
      case 'Page.loadEventFired':
        this.loading?.resolve();
        this.loading = undefined;
        break;
      case 'Runtime.bindingCalled':
        if (params.name === BINDING) void this.admit(params.executionContextId as number);
        break;
    }
  }

  private async admit(contextId: number): Promise<void> {
    const address = await this.socket.admit({ contents: this, frame: this.mainFrame });
    await this.command('Runtime.evaluate', {
      contextId,
      expression: `${CONNECT}(${JSON.stringify(address)})`,
    });
  }

  private destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.loading?.reject(new Error('The page has closed.'));
    this.emit('destroyed');
  }
}
