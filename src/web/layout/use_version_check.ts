import { ref } from 'vue';
import { t } from '../locales';
import { useConfigStore } from '../stores/config';
import { showErrorToast } from '../widgets/toasts';

/** Looks once whether a newer version is out. */
export function useVersionCheck(signal: AbortSignal) {
  const config = useConfigStore();
  const currentVersion = ref('');
  /** When the newest version came out, in seconds since the epoch. */
  const newestCreatedAt = ref(0);

  /** `announce` opens the notice when there is one. */
  async function check(announce: boolean): Promise<void> {
    try {
      await compare(announce);
    } catch {
      if (!signal.aborted) showErrorToast(t('setting.startupPage.updateFailed'));
    }
  }

  async function compare(announce: boolean): Promise<void> {
    const running = await window.update.version();
    if (signal.aborted || !running.ok) return;
    currentVersion.value = running.data;
    const releases = await window.update.versions();
    const newest = releases.ok ? releases.data?.find((release) => release.is_latest) : undefined;
    if (signal.aborted || !newest) return;
    config.isVer = newest.version !== currentVersion.value;
    if (!config.isVer) return;
    config.verValue = newest.version;
    newestCreatedAt.value = newest.createdAt;
    if (announce) config.updateModel = true;
  }

  return { check, currentVersion, newestCreatedAt };
}
