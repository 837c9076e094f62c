import { computed, ref, shallowRef, watch } from 'vue';
import { failedResult } from '../../failure';
import { buildHostTree, filterHostTree, type HostTreeNode } from '../../widgets/host_tree';

/** The saved hosts in their groups, and what a search leaves of them. */
export function useHostList() {
  const tree = shallowRef<HostTreeNode[]>([]);
  const query = ref('');
  const expandedKeys = ref<string[]>([]);
  const found = computed(() => filterHostTree(tree.value, query.value));

  function unfoldFound(): void {
    expandedKeys.value = found.value.keys;
  }
  watch(query, unfoldFound);

  /** Keeps what is shown when the hosts can't be had. */
  async function load(): Promise<void> {
    const answer = await window.terminal.list().catch(failedResult);
    if (answer.ok) tree.value = buildHostTree(answer.data.groups, answer.data.ungroupedTerminals);
  }

  return { tree, query, expandedKeys, shown: computed(() => found.value.filteredTree), unfoldFound, load };
}
