import { watch } from 'vue';
import { useRoute } from 'vue-router';
import { isStartAwaited } from '../focus/awaited';
import { t } from '../locales';
import { withSettingsTimeout } from '../stores/settings_timeout';
import { useTerminalStore } from '../stores/terminal';
import { showErrorToast } from '../widgets/toasts';

/** Shows what this device starts with: the servers, or a terminal on this machine. */
export function useStartupPage(signal: AbortSignal) {
  const route = useRoute();
  const terminal = useTerminalStore();
  let page: 'local' | 'remote' = 'remote';

  /** Whether the person has already gone somewhere, and must not be taken elsewhere. */
  let hasMoved = false;
  const stopWatching = watch(
    () => [route.fullPath, terminal.localResourceOpened, terminal.serverConnectionActivation.sequence],
    () => {
      hasMoved = true;
    },
    { flush: 'sync' },
  );

  async function read(): Promise<void> {
    const answer = await withSettingsTimeout(() => window.settings.getStartupPage(), signal).catch(
      () => undefined,
    );
    if (signal.aborted) return;
    if (answer?.ok && (answer.data === 'local' || answer.data === 'remote')) page = answer.data;
    else showErrorToast(t('setting.startupPage.startupFailed'));
  }

  /** Opens the page once; later calls do nothing. */
  function open(): void {
    stopWatching();
    const isFree =
      !hasMoved &&
      route.name === 'terminal' &&
      !terminal.localResourceOpened &&
      terminal.serverList.length === 0;
    if (page === 'local' && isFree) {
      terminal.activateLocalResource();
      terminal.isLocalAwaited = isStartAwaited;
    }
    hasMoved = true;
  }

  return { read, open };
}
