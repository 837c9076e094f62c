import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import type { HostGroupNode, HostTree, ListedHost } from '../../types/saved_host';
import type { ServiceResult } from '../../types/service_result';
import { keepRead } from './live_records';
import { currentAccess } from './saved/host_access';
import { useTerminalStore } from './terminal';

/** The saved hosts as they are now, whoever changes them: this page, or a sync. */
export const useHostsStore = defineStore('hosts', () => {
  /** Missing until the hosts have been read. */
  const tree = shallowRef<HostTree>();
  const hosts = computed(() => [...(tree.value?.ungroupedTerminals ?? []), ...hostsOf(tree.value?.groups)]);
  const byId = computed(() => new Map(hosts.value.map((host) => [host.id, host])));

  /** How often they have been changed, and how often when what is known was read. */
  let changes = 0;
  let known = -1;
  window.records_callbacks.on((lists) => {
    if (lists.includes('hosts')) changes += 1;
  });

  /** Keeps what is known when the hosts can't be had. */
  async function read(): Promise<ServiceResult<unknown>> {
    const before = changes;
    const answer = await window.terminal.list();
    if (answer.ok) {
      known = before;
      tree.value = answer.data;
      // Their tabs stay as they are.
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
