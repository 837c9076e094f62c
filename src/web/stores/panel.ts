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
  /** Names the embedded view that shows it. */
  key: string;
  title: string;
}

/** So long the end of a download can be read. */
const ENDED_MS = 10_000;

/** The opened web consoles of panels, and the groups that the panels are saved in. */
export const usePanelStore = defineStore('PANEL', () => {
  const panelDataConnect = ref<PanelConsole[]>([]);
  /** The console that was chosen last, or empty. It is on screen for as long as the route made for it is. */
  const panelKey = ref('');
  /** Where each console is, by its key; some are heard of before they are opened here. */
  const addresses = ref(new Map<string, string>());
  /** What consoles download, by its id, in the order in which it began. */
  const downloads = ref(new Map<string, ConsoleDownload & { key: string }>());
  const groups = shallowRef<PanelGroup[]>([]);

  /** Leaves its place to its neighbour. */
  function removeConsole(key: string): void {
    addresses.value.delete(key);
    for (const { id, key: from, state } of [...downloads.value.values()])
      if (from === key && state === 'running') downloads.value.delete(id);
    const at = panelDataConnect.value.findIndex((console) => console.key === key);
    if (at < 0) return;
    panelDataConnect.value.splice(at, 1);
    if (panelKey.value === key) panelKey.value = panelDataConnect.value.at(Math.max(0, at - 1))?.key ?? '';
  }

  /** Beside the one whose page has opened it, and in its place on screen. */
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

  /** Worded for the question before the console closes. */
  function runningDownloads(key: string, name: string): string[] {
    const running = [...downloads.value.values()].filter((one) => one.key === key && one.state === 'running');
    return running.map((one) => t('extra.ending.download', { name, file: one.name }));
  }

  const leave = new Map<string, () => void>();
  // The window asks about them before it closes, whatever screen is open.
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
    // By itself, or as the desktop closes any window; the person may be on another screen.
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
