import { newId, requireHandle, sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { say } from '../../common/say';
import type { ShellView, ViewOptions } from '../../shell/types';
import type { ConsoleBounds, ConsoleEvent } from '../../types/panel';
import { onLocalIpcInvalidated } from '../page_document/caller';

/** The open web consoles. At most one is visible; the others go on in the background. */
class PanelConsoles {
  private readonly views = new Map<string, ShellView>();
  private shown: string | undefined;
  /** The place in the window that all consoles share. */
  private bounds: ConsoleBounds | undefined;
  private present = new AbortController();

  /** Aborted when the page goes that shows the consoles' tabs. */
  get page(): AbortSignal {
    return this.present.signal;
  }

  /**
   * Opens a console without showing it, since the person may be typing elsewhere by now. `page` is the signal
   * of the page that was there when the person asked for the console.
   */
  async open(key: string, options: ViewOptions, page: AbortSignal): Promise<void> {
    page.throwIfAborted();
    this.bounds = options.bounds;
    const view = await requireHandle('mainWindow').createView(options);
    // The page is gone, so nobody could close the console.
    if (page.aborted) return view.destroy();
    this.add(key, view);
  }

  private add(key: string, view: ShellView): void {
    this.views.set(key, view);
    void view.closed.then(() => this.forget(key));
    view.on('moved', (address) => tell({ type: 'moved', key, address }));
    view.on('download', (download) => tell({ type: 'download', key, download }));
    view.on('close-held', () => tell({ type: 'close-held', key }));
    view.on('entered', () => tell({ type: 'entered', key }));
    view.on('left', (isBack) => {
      requireHandle('mainWindow').focus();
      tell({ type: 'left', key, isBack });
    });
    view.on('opened', (further) => {
      const furtherKey = newId();
      this.add(furtherKey, further);
      tell({ type: 'opened', key: furtherKey, from: key });
    });
  }

  show(key: string): void {
    const view = this.require(key);
    if (this.shown === key) return;
    if (this.shown) this.hide(this.shown);
    if (this.bounds) view.setBounds(this.bounds);
    view.show();
    this.shown = key;
  }

  hide(key: string): void {
    const view = this.require(key);
    if (this.shown !== key) return;
    view.hide();
    this.shown = undefined;
  }

  focus(key: string): void {
    this.require(key).focus();
  }

  setBounds(bounds: ConsoleBounds): void {
    this.bounds = bounds;
    if (!this.shown) throw new Refusal(say('NO_PANEL_OPEN'));
    this.require(this.shown).setBounds(bounds);
  }

  reload(key: string, ignoreCache: boolean): void {
    this.require(key).reload(ignoreCache);
  }

  picture(key: string): Promise<string> {
    return this.require(key).picture();
  }

  hasUnsaved(key: string): Promise<boolean> {
    return this.require(key).hasUnsaved();
  }

  /** Closes a console, whatever its pages hold. */
  async destroy(key: string): Promise<void> {
    const view = this.require(key);
    this.drop(key);
    await view.destroy();
  }

  async destroyAll(): Promise<void> {
    this.present.abort(new Refusal(say('PAGE_CLOSED')));
    this.present = new AbortController();
    await Promise.all([...this.views.keys()].map((key) => this.destroy(key)));
  }

  /** Removes a console, and tells the page to close its tab, unless the console was closed from there. */
  private forget(key: string): void {
    if (this.drop(key)) tell({ type: 'closed', key });
  }

  private drop(key: string): boolean {
    if (this.shown === key) this.shown = undefined;
    return this.views.delete(key);
  }

  private require(key: string): ShellView {
    const view = this.views.get(key);
    if (!view) throw new Refusal(say('VIEW_GONE'));
    return view;
  }
}

const tell = (event: ConsoleEvent) => sendToPage('panel_console', event);

export const panelConsoles = lazy(() => {
  const consoles = new PanelConsoles();
  // The tabs of the consoles are gone with the page.
  onLocalIpcInvalidated(() => consoles.destroyAll());
  onQuit('panel consoles', () => consoles.destroyAll());
  return consoles;
});
