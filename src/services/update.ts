import { appUpdate } from '../class/app_update/app_update';
import { requireHandle } from '../common/common';
import { answer, ServiceBase } from './base';

/** The program's version, and its update to the newest one. */
export class Update extends ServiceBase {
  static version() {
    return answer(() => requireHandle('shell').facts.version);
  }

  static versions() {
    return answer(() => appUpdate().versions());
  }

  /** Starts the update. Its progress arrives as `update` events. */
  static start() {
    return answer(() => appUpdate().start());
  }

  /** Call this when the person no longer waits for the update. */
  static leave() {
    return answer(() => appUpdate().leave());
  }
}
