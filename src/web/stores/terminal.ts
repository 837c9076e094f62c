import { defineStore } from 'pinia';
import { readonly, ref } from 'vue';
import type { HostAccess } from '../../types/saved_host';

/** An open server of the terminal workspace. */
export interface ServerConnection {
  /** Unique among the open servers. */
  key: string;
  /** The saved host's id. */
  id: string;
  name: string;
  iconName: string;
  /** How its sessions connect; an edit of the host replaces them. */
  params: HostAccess;
}

/** The open servers, and whether the workspace shows one of them or this machine. */
export const useTerminalStore = defineStore('terminal', () => {
  const activeResource = ref<'remote' | 'local'>('remote');
  const localResourceOpened = ref(false);
  const serverList = ref<ServerConnection[]>([]);
  const serverKey = ref('');
  const serverActive = ref('');
  const serverConnectionActivation = ref({ id: '', sequence: 0 });

  function activateLocalResource(): void {
    localResourceOpened.value = true;
    activeResource.value = 'local';
  }

  function closeLocalResource(): void {
    localResourceOpened.value = false;
    activeResource.value = 'remote';
  }

  /** Counts every activation, so that whoever watches sees a second one of the same server too. */
  function activateServerConnection(id: string): void {
    if (!id) return;
    activeResource.value = 'remote';
    serverConnectionActivation.value = { id, sequence: serverConnectionActivation.value.sequence + 1 };
  }

  return {
    activeResource,
    localResourceOpened,
    serverList,
    serverKey,
    serverActive,
    serverConnectionActivation: readonly(serverConnectionActivation),
    activateLocalResource,
    closeLocalResource,
    activateServerConnection,
  };
});
