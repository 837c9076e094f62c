import {
  closeMonitor,
  openMonitor,
  openSavedMonitor,
  sampleMonitor,
} from '../class/server_monitor/connections';
import type { HostAccess } from '../types/saved_host';
import { answer, ServiceBase } from './base';

/** The load of servers. The state of each connection arrives on `monitoring_callbacks`. */
export class Monitoring extends ServiceBase {
  /**
   * Opens a connection, and answers with its id while the handshake is still running. Events may come before
   * the answer.
   */
  static connection(params: HostAccess) {
    return answer(() => openMonitor(params));
  }

  static connectionById(id: string) {
    return answer(() => openSavedMonitor(id));
  }

  /** Gives the present figures. If this isn't called for some time, the connection closes by itself. */
  static get(termId: string) {
    return answer(() => sampleMonitor(termId));
  }

  static disconnect(termId: string) {
    return answer(() => closeMonitor(termId));
  }
}
