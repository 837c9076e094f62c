/*
 * Passes the page's wishes about the window on to the main window or to the `windowControl`
 * handle, which holds the state of closing and quitting. Most calls give nothing back; `get` and
 * `resumeUnload` answer with a result.
 */
import { common, requireHandle } from '../common/common';
import { answer, ServiceBase } from './base';

/** The window's buttons, and the calls by which the page answers whether the window may close. */
export class App extends ServiceBase {
  static minimize(): void {
    common.mainWindow?.minimize();
  }

  /**
   * One button serves both ways: a maximized window gets its former size back. Without a window
   * nothing happens.
   */
  static maximize(): void {
    const window = common.mainWindow;
    if (window?.isMaximized()) window.unmaximize();
    else window?.maximize();
  }

  static comeForward(isAwaited: boolean): void {
    requireHandle('windowControl').comeForward(isAwaited);
  }

  /** This takes no argument, so that the page can't skip the question. */
  static requestClose(): void {
    requireHandle('windowControl').requestClose();
  }

  static confirmClose(): void {
    requireHandle('windowControl').confirmClose();
  }

  static cancelClose(): void {
    requireHandle('windowControl').cancelClose();
  }

  static confirmQuit(): void {
    requireHandle('windowControl').confirmQuit();
  }

  /**
   * The arguments are counted, not looked at, so even a single `undefined` is refused. That
   * happens before the handle is asked for, so a malformed call can't let the unloading go on.
   */
  static resumeUnload(...args: unknown[]) {
    if (args.length > 0) return App.err('无效的窗口卸载请求。', 'LOCAL_REQUEST_INVALID');
    requireHandle('windowControl').resumeUnload();
    return App.ok();
  }

  static setClosePromptReady(ready: boolean): void {
    requireHandle('windowControl').setClosePromptReady(ready);
  }

  static quit(): void {
    App.confirmClose();
  }

  static exit(): void {
    requireHandle('windowControl').exit();
  }

  static restart(): void {
    requireHandle('windowControl').restart();
  }

  static get() {
    return answer(() => requireHandle('windowControl').getRuntimeInfo());
  }
}
