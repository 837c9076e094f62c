import { computed, type Ref, ref, shallowRef, watch } from 'vue';
import type { InterfaceFigures, MonitorSample } from '../../../types/server_monitor';

/** A minute, at one sample in ten seconds. */
const POINTS = 7;

/** What has gone through one network interface of a server lately. */
export function useTraffic(sample: Readonly<Ref<MonitorSample | undefined>>) {
  const name = ref('');
  /** The latest comes last. */
  const history = shallowRef<readonly InterfaceFigures[]>([]);

  function add(interfaces: InterfaceFigures[] = []): boolean {
    const found = interfaces.find(({ iface }) => iface === name.value);
    if (found) history.value = [...history.value, found].slice(-POINTS);
    return found !== undefined;
  }

  function choose(next = ''): void {
    name.value = next;
    history.value = [];
    add(sample.value?.net);
  }

  watch(sample, (next) => {
    if (!next) history.value = [];
    else if (!add(next.net)) choose(next.mainInterface);
  });

  return { iface: computed({ get: () => name.value, set: choose }), history };
}
