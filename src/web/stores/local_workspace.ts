import { defineStore } from 'pinia';
import { ref } from 'vue';

/** What is open of this machine beside its tabs. */
export const useLocalWorkspaceStore = defineStore('localWorkspace', () => ({
  /** The list of copies and moves. */
  transferPanelOpen: ref(false),
}));
