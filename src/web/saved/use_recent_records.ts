import { computed, onActivated, onMounted, ref } from 'vue';
import type { RecentScope } from '../../rules/recent_connections';
import { useNewestAnswer } from '../use_newest_answer';
import { RecentConnectionsClient } from './recent_connections';

/** The saved records to which this device connected last, newest first. */
export function useRecentRecords<SavedRecord>(
  scope: RecentScope,
  find: (id: string) => SavedRecord | undefined,
) {
  const ids = ref<string[]>([]);
  // Records that were deleted since are left out.
  const records = computed(() => ids.value.flatMap((id) => find(id) ?? []));

  const recent = useNewestAnswer();

  async function load(): Promise<void> {
    ids.value = (await recent.ask(RecentConnectionsClient.list(scope))) ?? ids.value;
  }
  onMounted(load);
  onActivated(load);

  async function forget(id: string): Promise<void> {
    recent.forget();
    ids.value = ids.value.filter((other) => other !== id);
    await RecentConnectionsClient.remove(scope, id);
  }

  return { records, forget };
}
