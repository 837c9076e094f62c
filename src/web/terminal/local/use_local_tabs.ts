import { storeToRefs } from 'pinia';
import { computed, onUnmounted } from 'vue';
import type { LocalTerminalProfileEntry } from '../../../types/local_terminal';
import { t } from '../../locales';
import { type TabFiles, useLocalWorkspaceStore } from '../../stores/local_workspace';
import { nextInFront } from '../../stores/next_in_front';
import { usePaneLayoutTree } from '../../stores/pane_layout_tree';
import type { SplitDirection } from '../../stores/panes/pane_tree';
import { TAB_NAME_LENGTH } from '../../stores/terminal';
import type { TabView } from '../tabs/tab_view';
import { requestLocalWorkspaceClose } from './close_workspace';
import { profileLabel } from './use_local_profiles';

/** What the component of a pane exposes. */
interface PaneView {
  directory(): string | null;
  changeDirectory(path: string): Promise<string | undefined>;
}

const CLOSED_FILES: TabFiles = { alone: false, open: false, covering: false };

/** The tabs of this machine, with files or terminals, and the profiles of the terminals in their panes. */
export function useLocalTabs() {
  const layouts = usePaneLayoutTree();
  const { tabs, activeTabId, panes } = storeToRefs(useLocalWorkspaceStore());
  const views = new Map<string, PaneView>();

  const tabViews = computed(() =>
    tabs.value.map(({ id, name, files }): TabView => {
      return { id, name, terminal: !files.alone, status: files.alone ? 1 : layouts.getTabStatus(id) };
    }),
  );
  const findTab = (tabId: string) => tabs.value.find(({ id }) => id === tabId);

  function keepView(paneId: string, view: unknown): void {
    if (view) views.set(paneId, view as PaneView);
    else views.delete(paneId);
  }

  function add(id: string, name: string, files: Partial<TabFiles> = {}): void {
    tabs.value.push({ id, name, files: { ...CLOSED_FILES, ...files } });
    activeTabId.value = id;
  }

  function open(
    profile: LocalTerminalProfileEntry,
    workingDirectory: string | null = null,
    isFirst = false,
  ): void {
    const id = crypto.randomUUID();
    panes.value[layouts.ensureLayout(id).focusedPaneId] = { profile, workingDirectory, isFirst };
    add(id, profileLabel(profile));
  }

  function openFiles(initialPath?: string): void {
    add(crypto.randomUUID(), t('word.localFiles'), { alone: true, initialPath });
  }

  /** Splits a pane. The new shell starts in the folder of the one beside it. */
  function split(
    tabId: string,
    paneId: string,
    direction: SplitDirection,
    profile: LocalTerminalProfileEntry,
  ): void {
    const added = layouts.splitPane(tabId, paneId, direction);
    if (!added) return;
    // A folder inside a WSL distribution doesn't exist under that path on this machine.
    const directory = profile.shell === 'wsl' ? null : views.get(paneId)?.directory();
    panes.value[added] = {
      profile,
      workingDirectory: directory ?? panes.value[paneId]?.workingDirectory ?? null,
    };
  }

  function rename(tabId: string, name: string): void {
    const tab = findTab(tabId);
    if (tab) tab.name = name.slice(0, TAB_NAME_LENGTH);
  }

  /** A pane has the name of its tab if it is alone there, otherwise the name of its profile. */
  function nameOf(tabId: string, paneId: string): string {
    const tab = layouts.listPaneIds(tabId).length === 1 && findTab(tabId);
    return (tab ? tab.name : panes.value[paneId]?.profile.name) ?? '';
  }

  async function close(tabIds: string[]): Promise<void> {
    if (!(await requestLocalWorkspaceClose({ tabIds }))) return;
    for (const paneId of tabIds.flatMap(layouts.listPaneIds)) delete panes.value[paneId];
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
      delete panes.value[paneId];
    }
  }

  /** Turns a pane into a tab of its own. */
  function detach(tabId: string, paneId: string): void {
    const pane = panes.value[paneId];
    const leaf = pane && layouts.detachLeaf(tabId, paneId);
    if (!leaf) return;
    const id = crypto.randomUUID();
    layouts.adoptLeaf(id, leaf);
    add(id, profileLabel(pane.profile));
  }

  onUnmounted(() => drop(tabs.value.map(({ id }) => id)));

  return {
    tabs: tabViews,
    activeTabId,
    panes,
    keepView,
    filesOf: (tabId: string) => findTab(tabId)?.files ?? CLOSED_FILES,
    changeFiles(tabId: string, change: Partial<TabFiles>): void {
      Object.assign(findTab(tabId)?.files ?? {}, change);
    },
    /** The component of the pane that has the keys in a tab. */
    focusedView: (tabId: string) => views.get(layouts.getFocusedPane(tabId)),
    open,
    openFiles,
    split,
    rename,
    nameOf,
    close,
    closePane,
    drop,
    detach,
  };
}
