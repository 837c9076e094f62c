import { AppUpdate } from '../class/app_update/app_update';
import { requireHandle, sendToPage } from '../common/common';
import { answer, ServiceBase } from './base';

const appUpdate = new AppUpdate((event) => sendToPage('update', event));

/** The program's versions, and the way to the newest one. */
export class Update extends ServiceBase {
  static version() {
    return answer(() => requireHandle('shell').facts.version);
  }

  static versions() {
    return answer(() => appUpdate.versions());
  }

  /** Its steps arrive as `update` events. */
  static start() {
    return answer(() => appUpdate.start());
  }
}
