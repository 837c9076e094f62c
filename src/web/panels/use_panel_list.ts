import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue';
import { useRoute } from 'vue-router';
import type { PanelLoads, SavedPanel } from '../../types/panel';
import { showFailure } from '../calls';
import { usePanelStore } from '../stores/panel';
import { useNewestAnswer } from '../use_newest_answer';

export const PAGE_SIZES = [10, 20, 50];

/** One page of the saved panels and what each of them tells of its load, for as long as somebody can see it. */
export function usePanelList() {
  const route = useRoute();
  const store = usePanelStore();
  const query = reactive({ groupId: '', search: '', pageIndex: 1, pageSize: 10 });
  /** Missing until they have been read. */
  const panels = shallowRef<SavedPanel[]>();
  /** Why there are none to show yet. */
  const failure = ref('');
  /** There may be others than those that were asked for. */
  const isPart = ref(false);
  /** Of all pages. */
  const total = ref(0);
  /** By the panel's id; missing until it has answered. */
  const loads = shallowRef<ReadonlyMap<string, PanelLoads>>(new Map());
  /** The list itself, or a console that was opened from it. */
  const isNear = computed(() => route.meta.screen?.name === 'panel');
  let listed = '';
  const { ask } = useNewestAnswer();

  /** What is searched for takes effect here, and begins with the first page. True when the list is new. */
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
      // Its panels have gone with it.
      if (before.some(({ id }) => !groups.some((group) => group.id === id))) void reload();
    },
  );

  return { query, panels, failure, isPart, total, loads, reload };
}
