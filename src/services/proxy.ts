import { addProxy, deleteProxy, listProxies, readProxy, updateProxy } from '../class/proxy/saved_proxies';
import { tryProxy } from '../class/proxy/try_proxy';
import { requireHandle } from '../common/common';
import { answer, ServiceBase } from './base';

/** Saved proxy servers, which many records can use. */
// biome-ignore lint/suspicious/noShadowRestrictedNames: the page finds a service by the name of its class.
export class Proxy extends ServiceBase {
  static add(
    name: string,
    host: string,
    port: number,
    protocol: number,
    user: string,
    pass: string,
    id?: string,
    restore = false,
  ) {
    return answer(() => addProxy({ name, host, port, protocol, user, pass }, id, restore));
  }

  static update(
    id: string,
    name: string,
    host: string,
    port: number,
    protocol: number,
    user: string,
    pass: string,
    restore = false,
  ) {
    return answer(() => updateProxy(id, { name, host, port, protocol, user, pass }, restore));
  }

  static delete(id: string, restore = false) {
    return answer(() => deleteProxy(id, restore));
  }

  static get(id: string) {
    return answer(() => readProxy(requireHandle('dataSource'), id));
  }

  static list() {
    return answer(listProxies);
  }

  /** Fetches a public page through the proxy, to see whether it works. */
  static test(id: string) {
    return answer(() => tryProxy(readProxy(requireHandle('dataSource'), id)));
  }
}
