import { type Ref, ref, watch } from 'vue';

/** The keys of the open groups in a tree. A search opens the groups in which it finds something. */
export function useUnfolding(query: Readonly<Ref<string>>, found: () => { keys: string[] }): Ref<string[]> {
  const expandedKeys = ref<string[]>([]);
  let before: string[] = [];
  watch(query, (now, last) => {
    if (!last) before = expandedKeys.value;
    // When the search is cleared, the groups that it opened last stay open.
    if (now) expandedKeys.value = [...new Set([...before, ...found().keys])];
  });
  return expandedKeys;
}
