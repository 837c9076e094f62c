import { computed, onUnmounted, ref, shallowReactive } from 'vue';
import type { LocalTerminalProfileEntry } from '../../../types/local_terminal';
import { t } from '../../locales';
import { usePaneLayoutTree } from '../../stores/pane_layout_tree';
import { TAB_NAME_LENGTH } from '../../stores/terminal';
import { confirmDialog } from '../../widgets/confirm_dialog';
import type { SplitDirection } from '../layout/pane_tree';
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
  close(): Promise<boolean>;
  directory(): string | null;
  isBusy(): boolean;
}

/** The tabs of this machine's terminals, and what runs in their panes. */
export function useLocalTabs() {
  const layouts = usePaneLayoutTree();
  const tabs = ref<{ id: string; name: string }[]>([]);
  const activeTabId = ref('');
  const panes = shallowReactive<Partial<Record<string, LocalPane>>>({});
  const views = new Map<string, PaneView>();
  /** The panes whose shells are being ended; nothing else changes meanwhile. */
  const closingPanes = ref<string[]>([]);
  const closing = computed(() => closingPanes.value.length > 0);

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

  /** Asks where programs still run. False when the person keeps them, or a shell could not be ended. */
  async function endShells(paneIds: string[], names: string[]): Promise<boolean> {
    if (closing.value) return false;
    const isBusy = paneIds.some((paneId) => views.get(paneId)?.isBusy());
    if (isBusy && !(await confirmEnd(names.join(', '), paneIds.length))) return false;
    closingPanes.value = paneIds;
    const ended = await Promise.all(paneIds.map((paneId) => views.get(paneId)?.close() ?? true));
    closingPanes.value = [];
    return ended.every(Boolean);
  }

  async function close(tabIds: string[]): Promise<boolean> {
    const paneIds = tabIds.flatMap(layouts.listPaneIds);
    const names = tabs.value.filter(({ id }) => tabIds.includes(id)).map(({ name }) => name);
    if (!(await endShells(paneIds, names))) return false;
    for (const paneId of paneIds) delete panes[paneId];
    drop(tabIds);
    return true;
  }

  function drop(tabIds: string[]): void {
    activeTabId.value = nextInFront(tabs.value, tabIds, activeTabId.value);
    tabs.value = tabs.value.filter(({ id }) => !tabIds.includes(id));
    tabIds.forEach(layouts.removeLayout);
  }

  async function closePane(tabId: string, paneId: string): Promise<void> {
    const name = panes[paneId]?.profile.name ?? '';
    if (layouts.listPaneIds(tabId).length < 2) await close([tabId]);
    else if ((await endShells([paneId], [name])) && layouts.removePane(tabId, paneId)) delete panes[paneId];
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
    closing,
    closingPanes,
    open,
    split,
    rename,
    close,
    closePane,
    drop,
    detach,
  };
}

function confirmEnd(names: string, count: number): Promise<boolean> {
  const txt =
    count === 1
      ? t('localWorkspace.terminal.confirmPaneClose', { name: names })
      : t('localWorkspace.terminal.confirmTabsClose', { names, count });
  return confirmDialog({ txt, keyboard: true }).catch(() => false);
}
