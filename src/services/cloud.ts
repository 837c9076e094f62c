import { CloudAccount } from '../class/cloud/account';
import { SyncTimer } from '../class/cloud/schedule';
import { queueEverything } from '../class/cloud/snapshot';
import { RecordSync } from '../class/cloud/sync';
import { startUsageReports } from '../class/cloud/usage_report';
import { sendToPage } from '../common/common';
import { messageOf } from '../common/errors';
import { findService } from '../core/domain_services';
import type { CloudSubscription, CloudUser } from '../types/cloud_account';
import { answer, ServiceBase } from './base';

const account = new CloudAccount();
const sync = new RecordSync(account, (event) => sendToPage('sync', event), maintainHistory);
const timer = new SyncTimer(sync);

/** The cloud account, and the sync of saved records with it. */
export class Cloud extends ServiceBase {
  static login(code: string) {
    return answer(() => account.login(code));
  }

  static logout() {
    return answer(() => account.logout());
  }

  static userInfo() {
    return answer(() => account.read<CloudUser>('/api/getUserInfo'));
  }

  static getSub() {
    return answer(() => account.read<CloudSubscription[]>('/cloud/sub'));
  }

  static getCredit() {
    return answer(() => account.read<{ credit: number }>('/api/aiPay/credit'));
  }

  /** Whether it got through; its steps arrive as `sync` events. */
  static pull(background = false): Promise<boolean> {
    return sync.pull(background);
  }

  static push(background = false): Promise<void> {
    return sync.push(background);
  }

  static initSyncSnapshot(): void {
    try {
      queueEverything();
    } catch {
      // Nothing was queued, and the next start tries again; nobody waits for it.
    }
  }

  static startSync(): void {
    timer.start();
  }

  static stopSync(): void {
    timer.stop();
  }

  static record(): void {
    startUsageReports();
  }
}

/** Keeps to limits that another device has changed. */
function maintainHistory(): void {
  findService('Agent')
    ._maintainHistory?.()
    .catch((error: unknown) => {
      console.error(`Agent history maintenance failed after cloud restore ${messageOf(error)}`);
    });
}
