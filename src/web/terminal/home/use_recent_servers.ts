import { computed, onMounted, ref } from 'vue';
import { RecentConnectionsClient } from '../../recent_connections';
import { useHostsStore } from '../../stores/hosts';

/** The saved hosts that this device connected to last, newest first. */
export function useRecentServers() {
  const hosts = useHostsStore();
  const ids = ref<string[]>([]);
  // A host that was deleted since simply isn't there.
  const servers = computed(() => ids.value.flatMap((id) => hosts.byId.get(id) ?? []));

  onMounted(async () => {
    ids.value = await RecentConnectionsClient.list('terminal');
  });

  async function forget(id: string): Promise<void> {
    ids.value = ids.value.filter((other) => other !== id);
    await RecentConnectionsClient.remove('terminal', id);
  }

  return { servers, forget };
}
