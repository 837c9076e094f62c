import { defineStore } from 'pinia';
import { ref } from 'vue';

/** An opened web console of a saved panel. */
export interface PanelConsole {
  id: string;
  /** Names the embedded view that shows it. */
  key: string;
  title: string;
}

/** The opened web consoles of panels. */
export const usePanelStore = defineStore('PANEL', () => {
  const panelDataConnect = ref<PanelConsole[]>([]);
  /** The console on screen, or empty. */
  const panelKey = ref('');
  return { panelDataConnect, panelKey };
});
