import { useEventListener, useTimeoutFn, useWindowSize } from '@vueuse/core';
import { computed, watch } from 'vue';
import { useRoute } from 'vue-router';
import type { Screen } from '../screens';
import { useAppStore } from '../stores/app';
import { useFtpStore } from '../stores/ftp';
import { useTerminalStore } from '../stores/terminal';

/** A window with fewer pixels than this has no room for a side pane beside what is open. */
const ROOM_FOR_BOTH = 900;
/** Two clicks with fewer milliseconds between them are a double click. */
const DOUBLE_CLICK_MS = 500;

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
  const foldNow = () => {
    if (isNarrow.value && isOpen()) app.issUnfold = false;
  };
  // The first click of a double click shows what is open already. The list has to stay under the pointer, or the
  // second click would reach what lies behind it.
  const foldLater = useTimeoutFn(foldNow, DOUBLE_CLICK_MS, { immediate: false });
  let firstClickAt = Number.NEGATIVE_INFINITY;
  useEventListener(
    'click',
    ({ detail, timeStamp }) => {
      firstClickAt = detail === 1 ? timeStamp : Number.NEGATIVE_INFINITY;
    },
    { capture: true },
  );
  const fold = () => {
    foldLater.stop();
    if (performance.now() - firstClickAt < DOUBLE_CLICK_MS) foldLater.start();
    else foldNow();
  };

  /** Whether the pane was unfolded when there was last room for both. */
  let wasUnfolded = app.issUnfold;
  watch(isNarrow, (narrow) => {
    if (narrow) wasUnfolded = app.issUnfold;
    else app.issUnfold = wasUnfolded;
    foldNow();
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
  watch(() => [ftp.ftpConnectionActivation, app.toolboxActiveMenu], fold);
  watch(() => route.name, foldNow);
}
