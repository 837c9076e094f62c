import { shallowReactive } from 'vue';
import { reportOutcome } from '../calls';

/** Tries saved proxies, and says how that went. */
export function useProxyTests() {
  /** The ids of those that have yet to answer. */
  const testing = shallowReactive(new Set<string>());

  async function test(id: string, success?: string): Promise<void> {
    testing.add(id);
    await reportOutcome(window.proxy.test(id), success);
    testing.delete(id);
  }

  return { testing, test };
}
