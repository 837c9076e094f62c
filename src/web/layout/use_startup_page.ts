import { watch } from 'vue';
import { useRoute } from 'vue-router';
import { isStartAwaited } from '../focus/awaited';
import { t } from '../locales';
import { withSettingsTimeout } from '../stores/settings_timeout';
import { useTerminalStore } from '../stores/terminal';
import { showErrorToast } from '../widgets/toasts';

/** Where this device starts: with the servers, or with the terminal of the machine itself. */
export function useStartupPage(signal: AbortSignal) {
  const route = useRoute();
  const terminal = useTerminalStore();
  let page: 'local' | 'remote' = 'remote';

  /** Whoever has gone somewhere already is not taken elsewhere. */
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

  /** Counts once; later calls do nothing. */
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
