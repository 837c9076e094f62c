import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import type { LocalFileStateSnapshot } from '../../types/local_file';

/**
 * What this device remembers of its folders, and how the person wants to see files. All panes share the last
 * reading.
 */
export const useLocalFileMemory = defineStore('localFileMemory', () => ({
  state: shallowRef<LocalFileStateSnapshot>(),
}));
