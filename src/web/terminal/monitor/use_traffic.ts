import { computed, type Ref, ref, shallowRef, watch } from 'vue';
import type { InterfaceFigures, MonitorSample } from '../../../types/server_monitor';

/** A minute, at one sample in three seconds. */
const POINTS = 20;

/** What has gone through one network interface of a server lately. */
export function useTraffic(sample: Readonly<Ref<MonitorSample | undefined>>) {
  const name = ref('');
  const history = shallowRef<readonly InterfaceFigures[]>([]);
  const interfaces = computed(() => sample.value?.net ?? []);
  const current = computed(() => interfaces.value.find(({ iface }) => iface === name.value));

  function add(): void {
    if (current.value) history.value = [...history.value, current.value].slice(-POINTS);
  }

  function choose(next: string): void {
    name.value = next;
    history.value = [];
    add();
  }

  watch(sample, () => {
    if (!sample.value) history.value = [];
    else if (current.value) add();
    // Hardly anybody wants to see what a server says to itself.
    else choose((interfaces.value.find(({ iface }) => iface !== 'lo') ?? interfaces.value[0])?.iface ?? '');
  });

  return { name: computed({ get: () => name.value, set: choose }), interfaces, current, history };
}
