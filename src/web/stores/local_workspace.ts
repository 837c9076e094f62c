import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { LocalTerminalProfileEntry } from '../../types/local_terminal';

/** What a terminal pane was opened with. */
interface LocalPane {
  profile: LocalTerminalProfileEntry;
  workingDirectory: string | null;
  /** Whether the pane has opened by itself, when this machine's workspace was opened. */
  isFirst?: boolean;
}

/** The files that a tab shows. */
export interface TabFiles {
  /** Whether the tab shows nothing but files. */
  alone: boolean;
  /** The folder to begin in, instead of the one that was open last. */
  initialPath?: string | undefined;
  open: boolean;
  /** Whether the files cover the terminals, because there is no room beside them. */
  covering: boolean;
}

interface LocalTab {
  id: string;
  name: string;
  files: TabFiles;
}

/** The tabs and panes of this machine that are open. */
export const useLocalWorkspaceStore = defineStore('localWorkspace', () => ({
  tabs: ref<LocalTab[]>([]),
  activeTabId: ref(''),
  /** The panes by their ids. */
  panes: ref<Partial<Record<string, LocalPane>>>({}),
  /** Whether the list of copies and moves is open. */
  transferPanelOpen: ref(false),
}));
