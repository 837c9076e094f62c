import { type Ref, ref, watch } from 'vue';

/** The keys of the groups that are open in a tree. A search opens those that it finds something in. */
export function useUnfolding(query: Readonly<Ref<string>>, found: () => { keys: string[] }): Ref<string[]> {
  const expandedKeys = ref<string[]>([]);
  let before: string[] = [];
  watch(query, (now, last) => {
    if (!last) before = expandedKeys.value;
    // An emptied search leaves open what it has found last.
    if (now) expandedKeys.value = [...new Set([...before, ...found().keys])];
  });
  return expandedKeys;
}
