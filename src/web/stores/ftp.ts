import { defineStore } from 'pinia';
import { readonly, ref } from 'vue';
import type { FtpAccess } from '../../types/saved_ftp';

/** One session of an open connection. */
export interface FtpTab {
  /** Unique within its connection. */
  key: number;
  /** The session's id; empty while there is no session. */
  taskId: string;
  /** 0 waiting, 1 connected, 2 failed or closed. */
  status: 0 | 1 | 2;
  name: string;
}

export interface FtpConnection {
  /** The saved connection's id, or a number for a connection that isn't saved. */
  id: string;
  name: string;
  /** The access data with which new tabs connect. An edit of the saved connection replaces it. */
  body: FtpAccess;
  tabList: FtpTab[];
  /** The key of the tab that is shown with the connection. */
  activeKey: number;
}

const TAB_NAME = 'FTP';

/** The open FTP connections with their tabs, the newest last. */
export const useFtpStore = defineStore('FTP', () => {
  const ftpDataConnect = ref<FtpConnection[]>([]);
  /** The id of the connection on screen; empty while none is open. */
  const ftpKey = ref('');
  const ftpConnectionActivation = ref({ id: '', sequence: 0 });

  function findConnection(id: string): FtpConnection | undefined {
    return ftpDataConnect.value.find((connection) => connection.id === id);
  }

  /**
   * Notes that the person went to a connection. The number lets watchers see a second activation of the same
   * one, too.
   */
  function activateFtpConnection(id: string): void {
    if (!id) return;
    ftpConnectionActivation.value = { id, sequence: ftpConnectionActivation.value.sequence + 1 };
  }

  /**
   * Opens a connection with a first tab. If it is open already, it gets another tab and keeps its access
   * data.
   */
  function setFtpDataConnect({ id, name, body }: Omit<FtpConnection, 'tabList' | 'activeKey'>): void {
    if (!findConnection(id)) ftpDataConnect.value.push({ id, name, body, tabList: [], activeKey: 0 });
    const tabs = findConnection(id)?.tabList;
    tabs?.push(newTab(tabs));
    ftpKey.value = id;
    activateFtpConnection(id);
  }

  /**
   * Shows a connection that the person has chosen, where they go on working. Does nothing if it isn't open.
   */
  function showConnection(id: string): void {
    if (!findConnection(id)) return;
    ftpKey.value = id;
    activateFtpConnection(id);
  }

  function showTab(id: string, key: number): void {
    const connection = findConnection(id);
    if (connection) connection.activeKey = key;
  }

  /** Removes a connection from the page. If it was on screen, the last of the others takes its place. */
  function removeFtpConnection(id: string): void {
    ftpDataConnect.value = ftpDataConnect.value.filter((connection) => connection.id !== id);
    if (ftpKey.value === id) ftpKey.value = ftpDataConnect.value.at(-1)?.id ?? '';
  }

  /** A free id for a connection that isn't saved. */
  function freeId(): string {
    let number = ftpDataConnect.value.length;
    while (findConnection(String(number))) number += 1;
    return String(number);
  }

  return {
    ftpDataConnect,
    ftpKey,
    ftpConnectionActivation: readonly(ftpConnectionActivation),
    findConnection,
    activateFtpConnection,
    setFtpDataConnect,
    showConnection,
    showTab,
    removeFtpConnection,
    freeId,
  };
});

/** A new tab, whose number is higher than that of any other tab in the list. */
function newTab(tabs: FtpTab[]): FtpTab {
  const numbers = tabs.map(({ name }) => Number(name.slice(TAB_NAME.length)));
  return {
    key: Math.max(-1, ...tabs.map(({ key }) => key)) + 1,
    taskId: '',
    status: 0,
    name: tabs.length === 0 ? TAB_NAME : `${TAB_NAME}${Math.max(...numbers) + 1}`,
  };
}
