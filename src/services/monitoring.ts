import {
  closeMonitor,
  openMonitor,
  openSavedMonitor,
  sampleMonitor,
} from '../class/server_monitor/connections';
import type { HostAccess } from '../types/saved_host';
import { answer, ServiceBase } from './base';

/** How servers are doing. What becomes of a connection arrives on `monitoring_callbacks`. */
export class Monitoring extends ServiceBase {
  /** Answers with the connection's id while the handshake is still running; events may come before it. */
  static connection(params: HostAccess) {
    return answer(() => openMonitor(params));
  }

  static connectionById(id: string) {
    return answer(() => openSavedMonitor(id));
  }

  /** A connection that is never asked closes by itself. */
  static get(termId: string) {
    return answer(() => sampleMonitor(termId));
  }

  static disconnect(termId: string) {
    return answer(() => closeMonitor(termId));
  }
}
