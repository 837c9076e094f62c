import { common } from '../common/common';
import { ServiceBase } from './base';

/** The window's controls. */
export class App extends ServiceBase {
  static minimize(): void {
    common.mainWindow?.minimize();
  }

  static maximize(): void {
    const window = common.mainWindow;
    if (window?.isMaximized()) window.unmaximize();
    else window?.maximize();
  }
}
