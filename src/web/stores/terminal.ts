import { defineStore } from 'pinia';
import { computed, readonly, ref, shallowRef, watch } from 'vue';
import type { HostAccess } from '../../types/saved_host';
import { awaitKeys, isStartAwaited } from '../focus/awaited';
import { t } from '../locales';
import { timeId } from '../time_id';
import { nextInFront } from './next_in_front';
import { usePaneLayoutTree } from './pane_layout_tree';

/** What a tab of a server shows. */
export const TabType = { terminal: 1, files: 2, terminalAndFiles: 3 } as const;

/** The names of tabs by type, in the present language. */
const tabLabels = (): Record<number, string> => ({
  [TabType.terminal]: t('word.terminal'),
  [TabType.files]: t('word.files'),
  [TabType.terminalAndFiles]: t('header.terminalSftp'),
});

export const TAB_NAME_LENGTH = 32;

export interface ServerTab {
  id: string;
  taskId: string;
  /** One of `TabType`. */
  type: number;
  /** The status of a tab that shows files. Terminals have theirs in the layout. */
  status: number;
  name: string;
}

/** An open server of the terminal workspace. */
export interface ServerConnection {
  /** Unique among the open servers: "terminal:" and the saved host's id, or "adhoc:" and a number. */
  key: string;
  /** The saved host's id, or the number in `key`. */
  id: string;
  name: string;
  iconName: string;
  /**
   * The access data with which sessions connect. For a saved host, the secrets are missing until the first
   * session reads them.
   */
  params: HostAccess;
  tabList: ServerTab[];
  /** The tab that is shown with the server. */
  activeTabId: string;
}

/** The open servers with their tabs, and whether the workspace shows one of them or this machine. */
export const useTerminalStore = defineStore('terminal', () => {
  const layouts = usePaneLayoutTree();
  const activeResource = ref<'remote' | 'local'>('remote');
  const localResourceOpened = ref(false);
  const serverList = ref<ServerConnection[]>([]);
  const serverKey = ref('');
  const serverActive = computed(() => findServer(serverKey.value)?.id ?? '');
  const activeTabId = computed(() => findServer(serverKey.value)?.activeTabId ?? '');
  const serverConnectionActivation = ref({ id: '', sequence: 0 });
  /** Whether the person still waits for this machine, whose first terminal takes a while. */
  const isLocalAwaited = shallowRef(isStartAwaited);

  function findServer(key: string): ServerConnection | undefined {
    return serverList.value.find((server) => server.key === key);
  }

  /** When the language changes, tabs that nobody has renamed get their new names. */
  watch(tabLabels, (labels, before) => {
    for (const tab of serverList.value.flatMap(({ tabList }) => tabList)) {
      const number = tabNumber(tab.name, before[tab.type] ?? '');
      if (number !== undefined) tab.name = numbered(labels[tab.type] ?? '', number);
    }
  });

  function activateLocalResource(): void {
    localResourceOpened.value = true;
    isLocalAwaited.value = awaitKeys();
    activeResource.value = 'local';
    countActivation('');
  }

  function closeLocalResource(): void {
    localResourceOpened.value = false;
    activeResource.value = 'remote';
  }

  /** Shows a server, or none if the key is empty. */
  function setServerKey(key: string): void {
    serverKey.value = key;
    if (key) activeResource.value = 'remote';
  }

  /** Shows a server that the person has chosen, where they go on working. */
  function showServer({ key, id }: ServerConnection): void {
    setServerKey(key);
    activateServerConnection(id);
  }

  function activateServerConnection(id: string): void {
    if (!id) return;
    activeResource.value = 'remote';
    countActivation(id);
  }

  /**
   * Notes that the person went to a server. The number lets watchers see a second activation of the same one,
   * too. This machine has the empty id.
   */
  function countActivation(id: string): void {
    serverConnectionActivation.value = { id, sequence: serverConnectionActivation.value.sequence + 1 };
  }

  /** Opens a server with a first tab. If it is open already, it gets one more tab and the new access data. */
  function setServerList(server: Omit<ServerConnection, 'tabList' | 'activeTabId'>, tabType: number): void {
    const open = findServer(server.key);
    if (open) Object.assign(open, server);
    else serverList.value.push({ ...server, tabList: [], activeTabId: '' });
    addServerTab(server.key, tabType);
    activateServerConnection(server.id);
  }

  function addServerTab(key: string, type: number): ServerTab | undefined {
    const server = findServer(key);
    if (!server) return undefined;
    const tab = { id: timeId(), taskId: '', type, status: 0, name: freeTabName(type, server.tabList) };
    server.tabList.push(tab);
    server.activeTabId = tab.id;
    return tab;
  }

  function renameServerTab(key: string, tabId: string, name: string): boolean {
    const tab = findServer(key)?.tabList.find(({ id }) => id === tabId);
    const next = name.trim().slice(0, TAB_NAME_LENGTH);
    if (!tab || !next) return false;
    tab.name = next;
    return true;
  }

  function removeServerTabs(key: string, tabIds: string[]): void {
    const server = findServer(key);
    if (!server) return;
    server.activeTabId = nextInFront(server.tabList, tabIds, server.activeTabId);
    server.tabList = server.tabList.filter(({ id }) => !tabIds.includes(id));
    tabIds.forEach(layouts.removeLayout);
  }

  /** Removes a server from the workspace. If it was on screen, the last of the others takes its place. */
  function removeServer(key: string): void {
    for (const { id } of findServer(key)?.tabList ?? []) layouts.removeLayout(id);
    serverList.value = serverList.value.filter((server) => server.key !== key);
    if (serverKey.value === key) serverKey.value = serverList.value.at(-1)?.key ?? '';
  }

  return {
    activeResource,
    localResourceOpened,
    serverList,
    serverKey,
    serverActive,
    activeTabId,
    serverConnectionActivation: readonly(serverConnectionActivation),
    findServer,
    isLocalAwaited,
    activateLocalResource,
    closeLocalResource,
    setServerKey,
    showServer,
    activateServerConnection,
    setServerList,
    addServerTab,
    renameServerTab,
    removeServerTabs,
    removeServer,
  };
});

const numbered = (label: string, number: number) =>
  number === 0 ? label : t('terminal.tabs.numbered', { label, number });

/** The number behind a label, or 0 without one. Undefined when the name doesn't begin with the label. */
function tabNumber(name: string, label: string): number | undefined {
  const rest = name.startsWith(label) ? name.slice(label.length) : '-';
  return /^ ?\d*$/.test(rest) ? Number(rest) : undefined;
}

/** The type's label, with a number that is higher than those of all tabs in the list. */
function freeTabName(type: number, tabs: ServerTab[]): string {
  const label = tabLabels()[type] ?? t('word.terminal');
  if (tabs.length === 0) return label;
  const numbers = tabs.map(({ name }) => tabNumber(name, label) ?? 0);
  return numbered(label, Math.max(0, ...numbers) + 1);
}
