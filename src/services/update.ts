import { appUpdate } from '../class/app_update/app_update';
import { requireHandle } from '../common/common';
import { answer, ServiceBase } from './base';

/** The program's versions, and the way to the newest one. */
export class Update extends ServiceBase {
  static version() {
    return answer(() => requireHandle('shell').facts.version);
  }

  static versions() {
    return answer(() => appUpdate().versions());
  }

  /** Its steps arrive as `update` events. */
  static start() {
    return answer(() => appUpdate().start());
  }

  /** The person no longer waits for it. */
  static leave() {
    return answer(() => appUpdate().leave());
  }
}
