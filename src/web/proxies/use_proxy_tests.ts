import { shallowReactive } from 'vue';
import { reportOutcome } from '../calls';

/** Tests saved proxies, and tells the person the result. */
export function useProxyTests() {
  /** The ids of the proxies that are being tested. */
  const testing = shallowReactive(new Set<string>());

  async function test(id: string, success?: string): Promise<void> {
    testing.add(id);
    await reportOutcome(window.proxy.test(id), success);
    testing.delete(id);
  }

  return { testing, test };
}
