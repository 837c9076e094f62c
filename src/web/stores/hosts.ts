import { useThrottleFn } from '@vueuse/core';
import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import type { HostGroupNode, HostTree, SavedHost } from '../../types/saved_host';
import { failedResult } from '../failure';
import { detailsOf } from '../terminal/host_access';
import { useTerminalStore } from './terminal';

/** In milliseconds. A sync changes records in many quick steps, and thousands of hosts take a while to read. */
const RELOAD_SPACING = 250;

/** The saved hosts as they are now, whoever changes them: this page, or a sync. */
export const useHostsStore = defineStore('hosts', () => {
  /** Missing until the hosts have been read. */
  const tree = shallowRef<HostTree>();
  const hosts = computed(() => [...(tree.value?.ungroupedTerminals ?? []), ...hostsOf(tree.value?.groups)]);
  const byId = computed(() => new Map(hosts.value.map((host) => [host.id, host])));

  let reading = Promise.resolve();
  let next: Promise<void> | undefined;

  /** Ends once everything knows the hosts as they are at the call, the open servers included. */
  function reload(): Promise<void> {
    // What is being read already may miss the latest change.
    next ??= reading.then(() => {
      next = undefined;
      reading = read();
      return reading;
    });
    return next;
  }

  /** Keeps what is known when the hosts can't be had. */
  async function read(): Promise<void> {
    const answer = await window.terminal.list().catch(failedResult);
    if (!answer.ok) return;
    tree.value = answer.data;
    renewOpenServers();
  }

  /** Their tabs stay as they are; what connects in them from now on does so by the new records. */
  function renewOpenServers(): void {
    for (const server of useTerminalStore().serverList) {
      const host = byId.value.get(server.id);
      // A server that isn't saved, or no longer, keeps what it was opened with.
      if (host) Object.assign(server, detailsOf(host));
    }
  }

  const reloadSoon = useThrottleFn(reload, RELOAD_SPACING, true);
  window.records_callbacks.on((lists) => {
    if (lists.includes('hosts')) void reloadSoon();
  });
  void reload();

  return { tree, hosts, byId, reload };
});

function hostsOf(groups: HostGroupNode[] = []): SavedHost[] {
  return groups.flatMap(({ terminals, children }) => [...terminals, ...hostsOf(children)]);
}
