import { useWindowSize } from '@vueuse/core';
import { computed, watch } from 'vue';
import { useRoute } from 'vue-router';
import type { Screen } from '../screens';
import { useAppStore } from '../stores/app';
import { useFtpStore } from '../stores/ftp';
import { useTerminalStore } from '../stores/terminal';

/** A window with fewer pixels than this has no room for a side pane beside what is open. */
const ROOM_FOR_BOTH = 900;

/** Folds the side pane in a narrow window as soon as something is open, and unfolds it again where there is room. */
export function usePaneFolding(): void {
  const app = useAppStore();
  const terminal = useTerminalStore();
  const ftp = useFtpStore();
  const route = useRoute();
  const { width } = useWindowSize();
  const isNarrow = computed(() => width.value < ROOM_FOR_BOTH);

  const isInUse: Record<Screen['name'], () => boolean> = {
    terminal: () => terminal.localResourceOpened || terminal.serverList.length > 0,
    ftp: () => ftp.ftpDataConnect.length > 0,
    panel: () => false,
    toolbox: () => app.toolboxOpenMenus.length > 0,
  };
  const isOpen = () => route.meta.screen !== undefined && isInUse[route.meta.screen.name]();
  const fold = () => {
    if (isNarrow.value && isOpen()) app.issUnfold = false;
  };

  /** Whether the pane was unfolded when there was last room for both. */
  let wasUnfolded = app.issUnfold;
  watch(isNarrow, (narrow) => {
    if (narrow) wasUnfolded = app.issUnfold;
    else app.issUnfold = wasUnfolded;
    fold();
  });
  // Only servers fold the pane. At the start, this machine's terminal may open by itself, and people then
  // still need the list of servers.
  watch(
    () => terminal.serverConnectionActivation,
    ({ id }) => id && fold(),
  );
  // If nothing is open, there is only the list to look at.
  watch(isOpen, (open) => {
    if (isNarrow.value && !open) app.issUnfold = true;
  });
  watch(() => [route.name, ftp.ftpConnectionActivation, app.toolboxActiveMenu], fold);
}
