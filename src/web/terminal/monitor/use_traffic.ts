import { computed, type Ref, ref, shallowRef, watch } from 'vue';
import type { InterfaceFigures, MonitorSample } from '../../../types/server_monitor';

/** Seven samples, ten seconds apart, span a minute. */
const POINTS = 7;

/** The recent traffic through one network interface of a server. */
export function useTraffic(sample: Readonly<Ref<MonitorSample | undefined>>) {
  const name = ref('');
  /** Samples of that interface; the latest comes last. */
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
