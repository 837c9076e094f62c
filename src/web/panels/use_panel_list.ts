import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue';
import { useRoute } from 'vue-router';
import type { PanelLoads, SavedPanel } from '../../types/panel';
import { showFailure } from '../calls';
import { usePanelStore } from '../stores/panel';
import { useNewestAnswer } from '../use_newest_answer';

export const PAGE_SIZES = [10, 20, 50];

/** One page of the saved panels, with the load of each server while somebody can see it. */
export function usePanelList() {
  const route = useRoute();
  const store = usePanelStore();
  const query = reactive({ groupId: '', search: '', pageIndex: 1, pageSize: 10 });
  /** Missing until the panels have been read. */
  const panels = shallowRef<SavedPanel[]>();
  /** Why there are no panels to show yet. */
  const failure = ref('');
  /** Whether a search or a group may be hiding other panels. */
  const isPart = ref(false);
  /** The number of panels on all pages. */
  const total = ref(0);
  /** The loads by the panels' ids. Missing for a panel that hasn't answered yet. */
  const loads = shallowRef<ReadonlyMap<string, PanelLoads>>(new Map());
  /** Whether the list is on screen, or a console that was opened from it. */
  const isNear = computed(() => route.meta.screen?.name === 'panel');
  let listed = '';
  const { ask } = useNewestAnswer();

  /**
   * Reads the list. A changed search takes effect here and begins with the first page. True when that worked.
   */
  async function reload(): Promise<boolean> {
    const search = query.search.trim();
    const wanted = JSON.stringify([query.groupId, search]);
    if (wanted !== listed) query.pageIndex = 1;
    listed = wanted;
    const { groupId, pageIndex, pageSize } = query;
    const answer = await ask(window.panel.list(groupId, pageIndex, pageSize, search));
    if (!answer) return false;
    if (!answer.ok) {
      failure.value = answer.error;
      if (panels.value) showFailure(answer);
      return false;
    }
    const lastPage = Math.max(1, Math.ceil(answer.data.total / pageSize));
    if (pageIndex > lastPage) {
      query.pageIndex = lastPage;
      return reload();
    }
    panels.value = answer.data.panels;
    isPart.value = groupId !== '' || search !== '';
    total.value = answer.data.total;
    loads.value = new Map();
    watchLoads();
    return true;
  }

  function watchLoads(): void {
    const ids = isNear.value ? (panels.value ?? []).map(({ id }) => id) : [];
    void (ids.length > 0 ? window.panel.startSyncLoads(ids) : window.panel.stopSyncLoads());
  }

  onScopeDispose(
    window.panel_loads_callbacks.on((answers) => {
      loads.value = new Map([...loads.value, ...answers.map((one) => [one.id, one] as const)]);
    }),
  );
  watch(isNear, (near) => (near ? void reload() : watchLoads()), { immediate: true });
  watch(() => query.groupId, reload);
  watch(
    () => store.groups,
    (groups, before) => {
      // A group has been deleted, and its panels with it.
      if (before.some(({ id }) => !groups.some((group) => group.id === id))) void reload();
    },
  );

  return { query, panels, failure, isPart, total, loads, reload };
}
