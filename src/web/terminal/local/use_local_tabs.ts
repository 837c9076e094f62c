import { computed, onUnmounted, ref, shallowReactive } from 'vue';
import type { LocalTerminalProfileEntry } from '../../../types/local_terminal';
import { usePaneLayoutTree } from '../../stores/pane_layout_tree';
import { TAB_NAME_LENGTH } from '../../stores/terminal';
import type { SplitDirection } from '../layout/pane_tree';
import { requestLocalWorkspaceClose } from '../local_workspace_close';
import { nextInFront } from '../tabs/next_in_front';
import type { TabView } from '../tabs/tab_view';
import { profileLabel } from './use_local_profiles';

/** What a pane was opened with. */
interface LocalPane {
  profile: LocalTerminalProfileEntry;
  workingDirectory: string | null;
}

/** What a pane's component offers. */
interface PaneView {
  directory(): string | null;
}

/** The tabs of this machine's terminals, and what runs in their panes. */
export function useLocalTabs() {
  const layouts = usePaneLayoutTree();
  const tabs = ref<{ id: string; name: string }[]>([]);
  const activeTabId = ref('');
  const panes = shallowReactive<Partial<Record<string, LocalPane>>>({});
  const views = new Map<string, PaneView>();

  const tabViews = computed(() =>
    tabs.value.map(
      ({ id, name }): TabView => ({ id, name, terminal: true, status: layouts.getTabStatus(id) }),
    ),
  );

  function keepView(paneId: string, view: unknown): void {
    if (view) views.set(paneId, view as PaneView);
    else views.delete(paneId);
  }

  function add(id: string, { profile }: LocalPane): void {
    tabs.value.push({ id, name: profileLabel(profile) });
    activeTabId.value = id;
  }

  function open(profile: LocalTerminalProfileEntry): void {
    const [id, pane] = [crypto.randomUUID(), { profile, workingDirectory: null }];
    panes[layouts.ensureLayout(id).focusedPaneId] = pane;
    add(id, pane);
  }

  /** The new shell starts where the one beside it is. */
  function split(
    tabId: string,
    paneId: string,
    direction: SplitDirection,
    profile: LocalTerminalProfileEntry,
  ): void {
    const added = layouts.splitPane(tabId, paneId, direction);
    if (!added) return;
    // A folder inside a distribution means nothing to this machine.
    const directory = profile.shell === 'wsl' ? null : views.get(paneId)?.directory();
    panes[added] = { profile, workingDirectory: directory ?? panes[paneId]?.workingDirectory ?? null };
  }

  function rename(tabId: string, name: string): void {
    const tab = tabs.value.find(({ id }) => id === tabId);
    if (tab) tab.name = name.slice(0, TAB_NAME_LENGTH);
  }

  /** A tab with several panes can't speak for one of them. */
  function nameOf(tabId: string, paneId: string): string {
    const tab = layouts.listPaneIds(tabId).length === 1 && tabs.value.find(({ id }) => id === tabId);
    return (tab ? tab.name : panes[paneId]?.profile.name) ?? '';
  }

  async function close(tabIds: string[]): Promise<void> {
    if (!(await requestLocalWorkspaceClose({ tabIds }))) return;
    for (const paneId of tabIds.flatMap(layouts.listPaneIds)) delete panes[paneId];
    drop(tabIds);
  }

  function drop(tabIds: string[]): void {
    activeTabId.value = nextInFront(tabs.value, tabIds, activeTabId.value);
    tabs.value = tabs.value.filter(({ id }) => !tabIds.includes(id));
    tabIds.forEach(layouts.removeLayout);
  }

  async function closePane(tabId: string, paneId: string): Promise<void> {
    if (layouts.listPaneIds(tabId).length < 2) await close([tabId]);
    else if ((await requestLocalWorkspaceClose({ paneId })) && layouts.removePane(tabId, paneId)) {
      delete panes[paneId];
    }
  }

  /** Turns a pane into a tab of its own. */
  function detach(tabId: string, paneId: string): void {
    const pane = panes[paneId];
    const leaf = pane && layouts.detachLeaf(tabId, paneId);
    if (!leaf) return;
    const id = crypto.randomUUID();
    layouts.adoptLeaf(id, leaf);
    add(id, pane);
  }

  onUnmounted(() => drop(tabs.value.map(({ id }) => id)));

  return {
    tabs: tabViews,
    activeTabId,
    panes,
    keepView,
    open,
    split,
    rename,
    nameOf,
    close,
    closePane,
    drop,
    detach,
  };
}
