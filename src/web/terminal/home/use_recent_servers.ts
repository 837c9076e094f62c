import { computed, onMounted, ref } from 'vue';
import { failedResult } from '../../failure';
import { useHostsStore } from '../../stores/hosts';

/** The saved hosts that this device connected to last, newest first. */
export function useRecentServers() {
  const hosts = useHostsStore();
  const ids = ref<string[]>([]);
  // A host that was deleted since simply isn't there.
  const servers = computed(() => ids.value.flatMap((id) => hosts.byId.get(id) ?? []));

  onMounted(async () => {
    const recent = await window.recentConnections.list('terminal').catch(failedResult);
    if (recent.ok) ids.value = recent.data.ids;
  });

  async function forget(id: string): Promise<void> {
    ids.value = ids.value.filter((other) => other !== id);
    await window.recentConnections.remove('terminal', id).catch(failedResult);
  }

  return { servers, forget };
}
