import { common, requireHandle } from '../common/common';
import { answer, ServiceBase } from './base';

/** The window's controls, and the page's half of the talk about closing. */
export class App extends ServiceBase {
  static minimize(): void {
    common.mainWindow?.minimize();
  }

  static maximize(): void {
    const window = common.mainWindow;
    if (window?.isMaximized()) window.unmaximize();
    else window?.maximize();
  }

  /** Takes no argument, so that the page cannot pass over the question. */
  static requestClose(): void {
    requireHandle('core').window.requestClose();
  }

  static confirmClose(): void {
    requireHandle('core').window.confirmClose();
  }

  static cancelClose(): void {
    requireHandle('core').window.cancelClose();
  }

  static resumeUnload(...args: unknown[]) {
    if (args.length > 0) return App.err('无效的窗口卸载请求。', 'LOCAL_REQUEST_INVALID');
    requireHandle('core').window.resumeUnload();
    return App.ok();
  }

  static setClosePromptReady(ready: boolean): void {
    requireHandle('core').window.setClosePromptReady(ready);
  }

  static quit(): void {
    App.confirmClose();
  }

  static exit(): void {
    requireHandle('core').window.exit();
  }

  static get() {
    return answer(() => requireHandle('core').window.getRuntimeInfo());
  }
}
