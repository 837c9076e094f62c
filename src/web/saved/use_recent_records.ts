import { computed, onActivated, onMounted, onUnmounted, ref } from 'vue';
import type { RecentScope } from '../../rules/recent_connections';
import { RecentConnectionsClient } from '../recent_connections';

/** The saved records that this device connected to last, newest first. */
export function useRecentRecords<SavedRecord>(
  scope: RecentScope,
  find: (id: string) => SavedRecord | undefined,
) {
  const ids = ref<string[]>([]);
  // One that was deleted since simply isn't there.
  const records = computed(() => ids.value.flatMap((id) => find(id) ?? []));

  /** Counts what makes an answer that is still under way out of date. */
  let version = 0;

  async function load(): Promise<void> {
    version += 1;
    const own = version;
    const recent = await RecentConnectionsClient.list(scope);
    if (own === version) ids.value = recent;
  }
  onMounted(load);
  onActivated(load);
  onUnmounted(() => {
    version += 1;
  });

  async function forget(id: string): Promise<void> {
    version += 1;
    ids.value = ids.value.filter((other) => other !== id);
    await RecentConnectionsClient.remove(scope, id);
  }

  return { records, forget };
}
