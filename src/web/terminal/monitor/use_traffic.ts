import { computed, type Ref, ref, shallowRef, watch } from 'vue';
import type { InterfaceFigures, MonitorSample } from '../../../types/server_monitor';

/** The chart shows a minute. The sample before it is kept, too, so that the line begins at the chart's edge. */
const KEPT_MS = 70_000;

/** The figures of an interface, and when they were taken, in milliseconds since 1970. */
export interface TrafficSample extends InterfaceFigures {
  sampledAt: number;
}

/** The recent traffic through one network interface of a server. */
export function useTraffic(sample: Readonly<Ref<MonitorSample | undefined>>) {
  const name = ref('');
  /** Samples of that interface; the latest comes last. */
  const history = shallowRef<readonly TrafficSample[]>([]);

  function add({ net, sampledAt }: MonitorSample): boolean {
    const found = net.find(({ iface }) => iface === name.value);
    if (!found) return false;
    const kept = history.value.filter((one) => Math.abs(sampledAt - one.sampledAt) < KEPT_MS);
    history.value = [...kept, { ...found, sampledAt }];
    return true;
  }

  function choose(next = ''): void {
    name.value = next;
    history.value = [];
    if (sample.value) add(sample.value);
  }

  watch(sample, (next) => {
    if (!next) history.value = [];
    else if (!add(next)) choose(next.mainInterface);
  });

  return { iface: computed({ get: () => name.value, set: choose }), history };
}
