import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import type { HostGroupNode, HostTree, ListedHost } from '../../types/saved_host';
import type { ServiceResult } from '../../types/service_result';
import { keepRead } from './live_records';
import { currentAccess } from './saved/host_access';
import { useTerminalStore } from './terminal';

/** The saved hosts as they are now, even if a sync changes them. */
export const useHostsStore = defineStore('hosts', () => {
  /** Missing until the hosts have been read. */
  const tree = shallowRef<HostTree>();
  const hosts = computed(() => [...(tree.value?.ungroupedTerminals ?? []), ...hostsOf(tree.value?.groups)]);
  const byId = computed(() => new Map(hosts.value.map((host) => [host.id, host])));

  /** Counts changes of the hosts. `known` is the count when the present list was read. */
  let changes = 0;
  let known = -1;
  window.records_callbacks.on((lists) => {
    if (lists.includes('hosts')) changes += 1;
  });

  /** Reads the hosts. After a failure, the last list stays. */
  async function read(): Promise<ServiceResult<unknown>> {
    const before = changes;
    const answer = await window.terminal.list();
    if (answer.ok) {
      known = before;
      tree.value = answer.data;
      // Open servers take over their changed records. Their tabs stay as they are.
      await Promise.all(useTerminalStore().serverList.map(currentAccess));
    }
    return answer;
  }

  /** A host as it is saved now; undefined while a change of some host has yet to be read. */
  const findCurrent = (id: string) => (known === changes ? byId.value.get(id) : undefined);

  return { tree, hosts, byId, findCurrent, ...keepRead('hosts', read) };
});

function hostsOf(groups: HostGroupNode[] = []): ListedHost[] {
  return groups.flatMap(({ terminals, children }) => [...terminals, ...hostsOf(children)]);
}
