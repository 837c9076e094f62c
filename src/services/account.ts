import { getLockAccount, setLockPassword, setLockStatus, unlock } from '../class/lock_screen/lock_screen';
import { answer, ServiceBase } from './base';

/** The lock screen's password. */
export class Account extends ServiceBase {
  static get() {
    return answer(getLockAccount);
  }

  static setStatus(status: number) {
    return answer(() => setLockStatus(status));
  }

  static setPassword(password: string) {
    return answer(() => setLockPassword(password));
  }

  static login(password: string) {
    return answer(() => unlock(password));
  }
}
