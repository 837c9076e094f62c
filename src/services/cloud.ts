import { cloudAccount } from '../class/cloud/account';
import { countForeignRecords, takeForeignRecords } from '../class/cloud/other_accounts';
import { syncTimer } from '../class/cloud/schedule';
import { queueEverything } from '../class/cloud/snapshot';
import { recordSync } from '../class/cloud/sync';
import { startUsageReports } from '../class/cloud/usage_report';
import type { CloudSubscription, CloudUser } from '../types/cloud_account';
import { answer, ServiceBase } from './base';

/** The cloud account, and the sync of saved records with it. */
export class Cloud extends ServiceBase {
  static login(code: string) {
    return answer(() => cloudAccount().login(code));
  }

  static logout() {
    return answer(() => cloudAccount().logout());
  }

  static hasSignInEnded() {
    return answer(() => cloudAccount().hasEnded());
  }

  static countForeignRecords() {
    return answer(countForeignRecords);
  }

  static takeForeignRecords() {
    return answer(takeForeignRecords);
  }

  static userInfo() {
    return answer(() => cloudAccount().read<CloudUser>('/api/getUserInfo'));
  }

  static avatar() {
    return answer(() => cloudAccount().picture());
  }

  static getSub() {
    return answer(() => cloudAccount().read<CloudSubscription[]>('/cloud/sub'));
  }

  static getCredit() {
    return answer(() => cloudAccount().read<{ credit: number }>('/api/aiPay/credit'));
  }

  /** Gives whether the pull succeeded. Its progress arrives as `sync` events. */
  static pull(background = false): Promise<boolean> {
    return recordSync().pull(background);
  }

  static push(background = false): Promise<void> {
    return recordSync().push(background);
  }

  static initSyncSnapshot() {
    return answer(queueEverything);
  }

  static startSync() {
    return answer(() => syncTimer().start());
  }

  static stopSync() {
    return answer(() => syncTimer().stop());
  }

  static record() {
    return answer(startUsageReports);
  }
}
