import { defineStore } from 'pinia';
import { ref, shallowRef, watch } from 'vue';
import type { ConsoleDownload, ConsoleEvent, PanelGroup } from '../../types/panel';
import { answerOf } from '../calls';
import { closeConsole, consolePart } from '../close_console';
import { noteRequest } from '../focus/awaited';
import { t } from '../locales';
import { registerOpenPart } from '../open_parts';

/** An opened web console of a saved panel. */
interface PanelConsole {
  id: string;
  /** Identifies the embedded view that shows the console. */
  key: string;
  title: string;
}

/** Milliseconds for which a download stays in the list after its end. */
const ENDED_MS = 10_000;

/** The opened web consoles of panels, and the groups that the panels are saved in. */
export const usePanelStore = defineStore('PANEL', () => {
  const panelDataConnect = ref<PanelConsole[]>([]);
  /**
   * The key of the console that was chosen last, or empty. It is on screen while the route of the consoles
   * is.
   */
  const panelKey = ref('');
  /**
   * The web address that each console shows, by the console's key. Some are known before the console is
   * opened here.
   */
  const addresses = ref(new Map<string, string>());
  /** Downloads of the consoles by their ids, in the order in which they began. */
  const downloads = ref(new Map<string, ConsoleDownload & { key: string }>());
  const groups = shallowRef<PanelGroup[]>([]);

  /** Removes a console. If it was in front, its neighbour takes its place. */
  function removeConsole(key: string): void {
    addresses.value.delete(key);
    for (const { id, key: from, state } of [...downloads.value.values()])
      if (from === key && state === 'running') downloads.value.delete(id);
    const at = panelDataConnect.value.findIndex((console) => console.key === key);
    if (at < 0) return;
    panelDataConnect.value.splice(at, 1);
    if (panelKey.value === key) panelKey.value = panelDataConnect.value.at(Math.max(0, at - 1))?.key ?? '';
  }

  /**
   * Adds a console that another one's page has opened, beside that one. It is also shown if the other one
   * was.
   */
  function addFurther(key: string, from: string): void {
    const at = panelDataConnect.value.findIndex((console) => console.key === from);
    const opener = panelDataConnect.value[at];
    if (!opener) return;
    panelDataConnect.value.splice(at + 1, 0, { ...opener, key });
    if (panelKey.value === from) panelKey.value = key;
  }

  function noteDownload(key: string, download: ConsoleDownload): void {
    downloads.value.set(download.id, { ...download, key });
    if (download.state !== 'running') setTimeout(() => downloads.value.delete(download.id), ENDED_MS);
  }

  /** A console's running downloads, as texts for the question before it closes. */
  function runningDownloads(key: string, name: string): string[] {
    const running = [...downloads.value.values()].filter((one) => one.key === key && one.state === 'running');
    return running.map((one) => t('extra.ending.download', { name, file: one.name }));
  }

  const leave = new Map<string, () => void>();
  // Each console is registered with `open_parts.ts`, so that the window asks about its downloads before it
  // closes, whatever screen is open.
  watch(
    panelDataConnect,
    (consoles) => {
      const isOpen = (key: string) => consoles.some((console) => console.key === key);
      for (const [key, leaveParts] of leave) {
        if (isOpen(key)) continue;
        leave.delete(key);
        leaveParts();
      }
      for (const { key, title } of consoles) {
        if (leave.has(key)) continue;
        const findWork = () => runningDownloads(key, title);
        leave.set(key, registerOpenPart(consolePart(key, title, () => removeConsole(key), findWork)));
      }
    },
    { deep: 1, flush: 'sync' },
  );

  window.panel_console_callbacks.on((event: ConsoleEvent) => {
    // A console can close by itself or through the desktop, while the person is on another screen.
    if (event.type === 'closed') removeConsole(event.key);
    else if (event.type === 'opened') addFurther(event.key, event.from);
    else if (event.type === 'moved') addresses.value.set(event.key, event.address);
    else if (event.type === 'download') noteDownload(event.key, event.download);
    else if (event.type === 'close-held') {
      noteRequest();
      void closeConsole(event.key);
    }
  });

  async function readGroups(): Promise<void> {
    groups.value = (await answerOf(window.panelGroup.list())) ?? groups.value;
  }

  return { panelDataConnect, panelKey, addresses, downloads, removeConsole, groups, readGroups };
});
