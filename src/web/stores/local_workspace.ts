import { defineStore } from 'pinia';
import { ref } from 'vue';
import type { LocalTerminalProfileEntry } from '../../types/local_terminal';

/** What a pane was opened with. */
interface LocalPane {
  profile: LocalTerminalProfileEntry;
  workingDirectory: string | null;
  /** It has opened by itself, with this machine's workspace. */
  isFirst?: boolean;
}

/** The files of a tab. */
export interface TabFiles {
  /** The tab shows nothing else. */
  alone: boolean;
  /** Where they begin, in place of the folder that was open last. */
  initialPath?: string | undefined;
  open: boolean;
  /** There is no room for the terminals beside them. */
  covering: boolean;
}

interface LocalTab {
  id: string;
  name: string;
  files: TabFiles;
}

/** What is open of this machine. */
export const useLocalWorkspaceStore = defineStore('localWorkspace', () => ({
  tabs: ref<LocalTab[]>([]),
  activeTabId: ref(''),
  /** By their ids. */
  panes: ref<Partial<Record<string, LocalPane>>>({}),
  /** The list of copies and moves. */
  transferPanelOpen: ref(false),
}));
