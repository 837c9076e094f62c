import { defineStore } from 'pinia';
import { readonly, ref } from 'vue';
import type { FtpAccess } from '../../types/saved_ftp';

/** One session of an open connection. */
export interface FtpTab {
  /** Unique within its connection. */
  key: number;
  /** Of the session; empty while there is none. */
  taskId: string;
  /** 0 waiting, 1 connected, 2 failed or closed. */
  status: 0 | 1 | 2;
  name: string;
}

export interface FtpConnection {
  /** Of the saved connection, or a number for one that isn't saved. */
  id: string;
  name: string;
  /** How its tabs connect; an edit of the saved connection replaces this. */
  body: FtpAccess;
  tabList: FtpTab[];
}

const TAB_NAME = 'FTP';

/** The open FTP connections with their tabs, the newest last. */
export const useFtpStore = defineStore('FTP', () => {
  const ftpDataConnect = ref<FtpConnection[]>([]);
  /** The id of the one on screen; empty while none is open. */
  const ftpKey = ref('');
  const ftpConnectionActivation = ref({ id: '', sequence: 0 });

  function findConnection(id: string): FtpConnection | undefined {
    return ftpDataConnect.value.find((connection) => connection.id === id);
  }

  /** Whoever watches sees a second activation of the same connection too. */
  function activateFtpConnection(id: string): void {
    if (!id) return;
    ftpConnectionActivation.value = { id, sequence: ftpConnectionActivation.value.sequence + 1 };
  }

  /** Opens a connection with a first tab. One that is open already gets another, and stays as it is. */
  function setFtpDataConnect({ id, name, body }: Omit<FtpConnection, 'tabList'>): void {
    if (!findConnection(id)) ftpDataConnect.value.push({ id, name, body, tabList: [] });
    const tabs = findConnection(id)?.tabList;
    tabs?.push(newTab(tabs));
    ftpKey.value = id;
    activateFtpConnection(id);
  }

  /** Chosen by a person, who goes on working there. Does nothing for one that isn't open. */
  function showConnection(id: string): void {
    if (!findConnection(id)) return;
    ftpKey.value = id;
    activateFtpConnection(id);
  }

  /** Takes a connection off the page; the last of the others follows the one that was shown. */
  function removeFtpConnection(id: string): void {
    ftpDataConnect.value = ftpDataConnect.value.filter((connection) => connection.id !== id);
    if (ftpKey.value === id) ftpKey.value = ftpDataConnect.value.at(-1)?.id ?? '';
  }

  /** For a connection that isn't saved: no other open one has it. */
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
    removeFtpConnection,
    freeId,
  };
});

/** Its number is one that no tab of the list has reached. */
function newTab(tabs: FtpTab[]): FtpTab {
  const numbers = tabs.map(({ name }) => Number(name.slice(TAB_NAME.length)));
  return {
    key: Math.max(-1, ...tabs.map(({ key }) => key)) + 1,
    taskId: '',
    status: 0,
    name: tabs.length === 0 ? TAB_NAME : `${TAB_NAME}${Math.max(...numbers) + 1}`,
  };
}
