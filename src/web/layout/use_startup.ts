import { computed, onScopeDispose, ref, watch } from 'vue';
import { noteUnlocked } from '../focus/awaited';
import { setLocale, t } from '../locales';
import { reloadShortcuts } from '../shortcut_resolver';
import { useAppStore } from '../stores/app';
import { useCloudAccountStore } from '../stores/cloud_account';
import { normaliseTheme, useConfigStore } from '../stores/config';
import { onRecordsChange } from '../stores/live_records';
import { useSettingsStore } from '../stores/settings';
import { withSettingsTimeout } from '../stores/settings_timeout';
import { useTerminalThemeStore } from '../stores/terminal_theme';
import { showErrorToast } from '../widgets/toasts';
import { useStartupPage } from './use_startup_page';
import { useVersionCheck } from './use_version_check';
import { takeOverWorkspace } from './workspace';

/**
 * Starts the page: first the settings, which decide on lock, theme and language, and then what the screens
 * need. This runs at once; `start` tries again after a failure.
 */
export function useStartup() {
  const config = useConfigStore();
  const settings = useSettingsStore();
  const { menuData } = useAppStore();
  const disposal = new AbortController();
  onScopeDispose(() => disposal.abort());
  const { signal } = disposal;

  const loading = ref(false);
  const failed = ref(false);
  const started = ref(false);
  const locked = ref(false);
  const hasCrashed = ref(false);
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
    const answer = await withSettingsTimeout(settings.reload, signal);
    const read = answer.ok ? answer.data : undefined;
    const lock = read?.lockScreen?.enabled;
    if (!read || (lock !== 0 && lock !== 1)) throw new Error('Unusable settings');
    // If a theme was chosen meanwhile, it is newer than the one that was read.
    if (config.themeSaveVersion === themeVersion) config.cutTheme(normaliseTheme(read.ui.theme));
    config.themeReady = true;
    await setLocale(read.ui.language);
    locked.value = lock === 1;
    if (!locked.value) await open();
  }

  /** Loads everything that the main process gives only after unlocking. */
  async function open(): Promise<void> {
    useCloudAccountStore().startAccountStateMonitoring();
    const [hasTerminalTheme] = await Promise.all([
      useTerminalThemeStore().load(),
      startupPage.read(),
      repairTheme(),
    ]);
    if (signal.aborted) return;
    hasCrashed.value = await takeOverWorkspace();
    if (!hasTerminalTheme) showErrorToast(t('terminalTheme.loadFailedStartup'));
    started.value = true;
    startupPage.open();
    void versions.check(settings.stored?.system.updateTips === 1);
  }

  /** If the stored theme doesn't exist, stores the one that is shown instead. */
  async function repairTheme(): Promise<void> {
    const stored = settings.stored?.ui.theme;
    const theme = normaliseTheme(stored);
    if (theme === stored) return;
    const result = await withSettingsTimeout(() => config.saveTheme(theme), signal).catch(() => undefined);
    if (!result?.ok) showErrorToast(result?.error || t('setting.theme.saveFailed'));
  }

  async function unlock(): Promise<void> {
    locked.value = false;
    noteUnlocked();
    await open();
  }

  // Another device may have changed the theme or language. The main process uses the new language at once.
  watch(
    () => settings.stored?.ui,
    (ui) => {
      if (!ui) return;
      if (!config.themeSaving) config.cutTheme(normaliseTheme(ui.theme));
      void setLocale(ui.language);
    },
  );
  onRecordsChange('settings', reloadShortcuts);
  watch(
    () => settings.stored?.mainMenu.visible,
    (visible) => Object.assign(menuData, visible),
  );
  void start();

  const state = computed(() => {
    if (started.value) return 'working';
    if (locked.value) return 'locked';
    return failed.value ? 'failed' : 'loading';
  });
  const { currentVersion, newestCreatedAt } = versions;
  return { state, start, unlock, hasCrashed, currentVersion, newestCreatedAt };
}
