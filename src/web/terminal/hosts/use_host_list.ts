/*
 * Turns the saved groups and ungrouped terminals into a tree, narrows it by the query, and unfolds
 * what was found when the query changes.
 */
import { computed, ref, watch } from 'vue';
import { useHostsStore } from '../../stores/hosts';
import { buildHostTree, filterHostTree } from '../../widgets/host_tree';

/** The saved hosts in their groups, and what a search leaves of them. */
export function useHostList() {
  const saved = useHostsStore();
  const tree = computed(() => buildHostTree(saved.tree?.groups ?? [], saved.tree?.ungroupedTerminals ?? []));
  const query = ref('');
  const expandedKeys = ref<string[]>([]);
  const found = computed(() => filterHostTree(tree.value, query.value));

  function unfoldFound(): void {
    expandedKeys.value = found.value.keys;
  }
  // Only the query is watched: changed hosts refilter the tree but leave the expanded keys alone.
  watch(query, unfoldFound);

  return { tree, query, expandedKeys, shown: computed(() => found.value.filteredTree), unfoldFound };
}
