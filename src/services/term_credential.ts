/*
 * Hands calls about saved logins to the functions in `credentials`, and wraps each outcome as a
 * service result with `answer`.
 */
import {
  addCredential,
  deleteCredential,
  getCredential,
  listCredentials,
  updateCredential,
} from '../class/hosts/credentials';
import { answer, ServiceBase } from './base';

/** Saved logins, which many hosts can use. */
export class TerminalCredential extends ServiceBase {
  /**
   * Five of the fields are plain strings, so two that are swapped in a call cause no type error.
   */
  static add(
    name: string,
    auType: number,
    user: string,
    pass: string,
    privateKey: string,
    passphrase: string,
    id?: string,
    restore = false,
  ) {
    const fields = { name, auType, user, pass, privateKey, passphrase };
    return answer(() => addCredential(fields, id, restore));
  }

  /**
   * Here `id` comes first and is required, while `add` takes it after the fields and can do
   * without.
   */
  static update(
    id: string,
    name: string,
    auType: number,
    user: string,
    pass: string,
    privateKey: string,
    passphrase: string,
    restore = false,
  ) {
    const fields = { name, auType, user, pass, privateKey, passphrase };
    return answer(() => updateCredential(id, fields, restore));
  }

  static delete(id: string, restore = false) {
    return answer(() => deleteCredential(id, restore));
  }

  static get(id: string) {
    return answer(() => getCredential(id));
  }

  static list() {
    return answer(listCredentials);
  }
}
