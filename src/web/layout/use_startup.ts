import { computed, onScopeDispose, ref } from 'vue';
import { setLocale, t } from '../locales';
import { useAppStore } from '../stores/app';
import { normaliseTheme, useConfigStore } from '../stores/config';
import { withSettingsTimeout } from '../stores/settings_timeout';
import { useTerminalThemeStore } from '../stores/terminal_theme';
import { showErrorToast } from '../widgets/toasts';
import { useStartupPage } from './use_startup_page';
import { useVersionCheck } from './use_version_check';

/**
 * Brings the page from nothing to the working layout: settings first, since they decide on lock, look and
 * language, then what the screens need. Runs at once; `start` tries again after a failure.
 */
export function useStartup() {
  const config = useConfigStore();
  const disposal = new AbortController();
  onScopeDispose(() => disposal.abort());
  const { signal } = disposal;

  const loading = ref(false);
  const failed = ref(false);
  const started = ref(false);
  const locked = ref(false);
  const startupPage = useStartupPage(signal);
  const versions = useVersionCheck(signal);

  async function start(): Promise<void> {
    if (loading.value || started.value || signal.aborted) return;
    loading.value = true;
    failed.value = false;
    try {
      await load();
    } catch {
      failed.value = true;
    }
    if (signal.aborted) return;
    config.themeReady = true;
    loading.value = false;
  }

  async function load(): Promise<void> {
    const themeVersion = config.themeSaveVersion;
    const answer = await withSettingsTimeout(() => window.settings.get(), signal);
    const settings = answer.ok ? answer.data : undefined;
    const lock = settings?.lockScreen?.enabled;
    if (!settings || (lock !== 0 && lock !== 1)) throw new Error('Unusable settings');
    locked.value = lock === 1;
    // A theme chosen meanwhile is newer than the one that was read.
    if (config.themeSaveVersion === themeVersion) await applyTheme(settings.ui.theme);
    config.themeReady = true;
    Object.assign(useAppStore().menuData, settings.mainMenu.visible);
    await setLocale(settings.ui.language);

    const [hasTerminalTheme] = await Promise.all([useTerminalThemeStore().load(), startupPage.read()]);
    if (signal.aborted) return;
    if (!hasTerminalTheme) showErrorToast(t('terminalTheme.loadFailedStartup'));
    started.value = true;
    if (!locked.value) startupPage.open();
    void versions.check(settings.system.updateTips === 1);
  }

  /** A value that no theme has is put right in the settings too. */
  async function applyTheme(stored: string): Promise<void> {
    const theme = normaliseTheme(stored);
    config.cutTheme(theme);
    if (theme === stored) return;
    const result = await withSettingsTimeout(() => config.saveTheme(theme), signal);
    if (!result.ok) showErrorToast(result.error || t('setting.theme.saveFailed'));
  }

  function unlock(): void {
    locked.value = false;
    startupPage.open();
  }

  void start();

  const state = computed(() => {
    if (!started.value) return failed.value ? 'failed' : 'loading';
    return locked.value ? 'locked' : 'working';
  });
  const { currentVersion, newestCreatedAt } = versions;
  return { state, start, unlock, currentVersion, newestCreatedAt };
}
