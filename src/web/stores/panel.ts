import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import type { PanelGroup } from '../../types/panel';
import { answerOf } from '../calls';

/** An opened web console of a saved panel. */
interface PanelConsole {
  id: string;
  /** Names the embedded view that shows it. */
  key: string;
  title: string;
}

/** The opened web consoles of panels, and the groups that the panels are saved in. */
export const usePanelStore = defineStore('PANEL', () => {
  const panelDataConnect = ref<PanelConsole[]>([]);
  /** The console that was chosen last, or empty. It is on screen for as long as the route made for it is. */
  const panelKey = ref('');
  const groups = shallowRef<PanelGroup[]>([]);

  /** Leaves its place to its neighbour. */
  function removeConsole(key: string): void {
    const at = panelDataConnect.value.findIndex((console) => console.key === key);
    if (at < 0) return;
    panelDataConnect.value.splice(at, 1);
    if (panelKey.value === key) panelKey.value = panelDataConnect.value.at(Math.max(0, at - 1))?.key ?? '';
  }
  // By itself, or as the desktop closes any window; the person may be on another screen.
  window.panel_closed_callbacks.on(removeConsole);

  async function readGroups(): Promise<void> {
    groups.value = (await answerOf(window.panelGroup.list())) ?? groups.value;
  }

  return { panelDataConnect, panelKey, removeConsole, groups, readGroups };
});
