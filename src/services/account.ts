/*
 * Hands the page's calls about the lock password to the lock screen's functions, and turns their
 * outcomes into results through `answer`. Nothing is checked or kept here, so rules about
 * passwords belong in those functions.
 */
import {
  changeLockPassword,
  changeLockStatus,
  goOnWithoutPassword,
  logIn,
} from '../class/lock_screen/documents';
import { getLockAccount } from '../class/lock_screen/lock_screen';
import type { LocalIpcContext } from '../types/local_ipc_context';
import { answer, ServiceBase } from './base';

/** The lock screen's password. */
export class Account extends ServiceBase {
  static override readonly requiresIpcContext = true;

  /**
   * The document goes unused, as reading the account doesn't depend on it. It still comes first,
   * as in the other methods.
   */
  static get(_document: LocalIpcContext) {
    return answer(getLockAccount);
  }

  static setStatus(document: LocalIpcContext, status: number) {
    return answer(() => changeLockStatus(document, status));
  }

  static setPassword(document: LocalIpcContext, password: string) {
    return answer(() => changeLockPassword(document, password));
  }

  static login(document: LocalIpcContext, password: string) {
    return answer(() => logIn(document, password));
  }

  /** Goes on from the lock screen without the secrets that only the password opens. */
  static goOnWithoutPassword(document: LocalIpcContext) {
    return answer(() => goOnWithoutPassword(document));
  }
}
