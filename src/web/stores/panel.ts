import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import type { PanelGroup } from '../../types/panel';
import { answerOf } from '../calls';

/** An opened web console of a saved panel. */
export interface PanelConsole {
  id: string;
  /** Names the embedded view that shows it. */
  key: string;
  title: string;
}

/** The opened web consoles of panels, and the groups that the panels are saved in. */
export const usePanelStore = defineStore('PANEL', () => {
  const panelDataConnect = ref<PanelConsole[]>([]);
  /** The console on screen, or empty. */
  const panelKey = ref('');
  const groups = shallowRef<PanelGroup[]>([]);

  async function readGroups(): Promise<void> {
    groups.value = (await answerOf(window.panelGroup.list())) ?? groups.value;
  }

  return { panelDataConnect, panelKey, groups, readGroups };
});
