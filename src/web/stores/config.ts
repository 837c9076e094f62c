import { usePreferredDark } from '@vueuse/core';
import { defineStore } from 'pinia';
import { computed, ref, watch } from 'vue';
import { THEMES, type Theme } from '../../rules/settings';
import type { ServiceResult } from '../../types/service_result';
import { useSaveQueue } from './save_queue';

/**
 * The theme is also kept in the page's storage, since the settings arrive only after the window is first
 * drawn.
 */
const STORAGE_KEY = 'THEME';

export type SettingsSection =
  'account' | 'system' | 'localWorkspace' | 'settings' | 'agentPool' | 'shortcuts' | 'theme' | 'update';

/** The parts of the settings section "localWorkspace". */
export type LocalSettingsPart = 'terminal' | 'files' | 'transfer';

export function normaliseTheme(value: unknown): Theme {
  return THEMES.find((theme) => theme === value) ?? 'light';
}

/** The program's theme, and the way into the settings from any screen. */
export const useConfigStore = defineStore('CONFIG', () => {
  const theme = ref(normaliseTheme(localStorage.getItem(STORAGE_KEY)));
  const themeReady = ref(false);
  const themeSaveVersion = ref(0);
  const saves = useSaveQueue();
  const themeSaving = computed(() => saves.count.value > 0);

  const systemIsDark = usePreferredDark();
  const themeColor = computed<'light' | 'dark'>(() => {
    if (theme.value === 'system') return systemIsDark.value ? 'dark' : 'light';
    return theme.value;
  });

  localStorage.setItem(STORAGE_KEY, theme.value);
  watch(
    themeColor,
    (color) => {
      document.documentElement.dataset.theme = color === 'dark' ? 'dark' : '';
    },
    // Runs before everything else that watches the theme, since others read colours from the styles.
    { immediate: true, flush: 'sync' },
  );

  function cutTheme(next: Theme): void {
    theme.value = next;
    localStorage.setItem(STORAGE_KEY, next);
  }

  /** A theme that the settings hold but the page doesn't show yet, because a later save was under way. */
  let confirmed: Theme | undefined;

  /** Saves a theme. The page shows the last one that the settings hold, once all saves are done. */
  async function saveTheme(next: Theme): Promise<ServiceResult> {
    themeSaveVersion.value += 1;
    const version = themeSaveVersion.value;
    const result = await saves.save(() => window.settings.setTheme(next));
    if (result.ok) confirmed = next;
    if (version === themeSaveVersion.value && confirmed) {
      cutTheme(confirmed);
      confirmed = undefined;
    }
    return result;
  }

  const settingPath = ref<string>('account');
  const localWorkspaceSettingsSection = ref<LocalSettingsPart>('terminal');
  const settingModelOpen = ref(false);

  /** Opens the settings dialog at a section, or by default where it was last. */
  function openSettings(section?: SettingsSection, part?: LocalSettingsPart): void {
    if (section) settingPath.value = section;
    if (part) localWorkspaceSettingsSection.value = part;
    settingModelOpen.value = true;
  }

  return {
    theme,
    themeColor,
    themeReady,
    themeSaveVersion,
    themeSaving,
    cutTheme,
    saveTheme,
    settingPath,
    localWorkspaceSettingsSection,
    settingModelOpen,
    openSettings,
    isVer: ref(false),
    verValue: ref(''),
    updateModel: ref(false),
  };
});
