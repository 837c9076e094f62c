import type { CloudSubscription, CloudUser } from '../types/cloud_account';
import type { ServiceResult } from '../types/service_result';
import { ServiceBase } from './base';

/** The cloud account. There is no cloud service yet, so nobody is ever signed in. */
export class Cloud extends ServiceBase {
  static userInfo(): ServiceResult<CloudUser> {
    return signedOut();
  }

  static getSub(): ServiceResult<CloudSubscription[]> {
    return signedOut();
  }

  static getCredit(): ServiceResult<{ credit: number }> {
    return signedOut();
  }

  static logout(): ServiceResult {
    return Cloud.ok();
  }

  static pull(): boolean {
    return false;
  }

  static push(): void {}
}

function signedOut() {
  return ServiceBase.err('请先登录', 1004);
}
