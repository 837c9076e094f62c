import type { ServiceResult } from '../types/service_result';
import { ServiceBase } from './base';

/** The lock screen's passphrase. None can be set yet. */
export class Account extends ServiceBase {
  static login(_password: string): ServiceResult {
    return Account.err('用户不存在');
  }
}
