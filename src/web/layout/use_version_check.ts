import { ref } from 'vue';
import { NO_ANSWER } from '../../types/service_result';
import { t } from '../locales';
import { useConfigStore } from '../stores/config';
import { showErrorToast } from '../widgets/toasts';

/** Checks once whether there is a newer version. */
export function useVersionCheck(signal: AbortSignal) {
  const config = useConfigStore();
  const currentVersion = ref('');
  /** When the newest version came out, in seconds since the epoch. */
  const newestCreatedAt = ref(0);

  /** Checks for a newer version. With `announce`, a notice opens if there is one. */
  async function check(announce: boolean): Promise<void> {
    const running = await window.update.version();
    if (running.ok) currentVersion.value = running.data;
    const releases = running.ok ? await window.update.versions() : running;
    if (signal.aborted) return;
    if (!releases.ok) {
      if (releases.code === NO_ANSWER) showErrorToast(t('setting.startupPage.updateFailed'));
      return;
    }
    const newest = releases.data?.find((release) => release.is_latest);
    if (!newest) return;
    config.isVer = newest.version !== currentVersion.value;
    if (!config.isVer) return;
    config.verValue = newest.version;
    newestCreatedAt.value = newest.createdAt;
    if (announce) config.updateModel = true;
  }

  return { check, currentVersion, newestCreatedAt };
}
