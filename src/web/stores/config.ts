import { usePreferredDark } from '@vueuse/core';
import { defineStore } from 'pinia';
import { computed, ref, watch } from 'vue';
import type { ServiceResult } from '../../types/service_result';
import { failedResult } from '../failure';

export const THEMES = ['light', 'dark', 'system'] as const;
export type Theme = (typeof THEMES)[number];

/** Page storage keeps the theme of last time, since the settings arrive only after the first picture. */
const STORAGE_KEY = 'THEME';

export type SettingsSection =
  'account' | 'system' | 'localWorkspace' | 'settings' | 'agentPool' | 'shortcuts' | 'theme' | 'update';

export function normaliseTheme(value: unknown): Theme {
  return THEMES.find((theme) => theme === value) ?? 'light';
}

/** The program's look, and the flags through which any screen opens the settings dialog. */
export const useConfigStore = defineStore('CONFIG', () => {
  const theme = ref(normaliseTheme(localStorage.getItem(STORAGE_KEY)));
  const themeReady = ref(false);
  const themeSaveVersion = ref(0);
  const savesInFlight = ref(0);
  const themeSaving = computed(() => savesInFlight.value > 0);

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
    // Ahead of everything else that reacts, since others read colours from the styles.
    { immediate: true, flush: 'sync' },
  );

  function cutTheme(next: Theme): void {
    theme.value = next;
    localStorage.setItem(STORAGE_KEY, next);
  }

  /** What the settings hold already and the page doesn't show yet, because a later save was under way. */
  let confirmed: Theme | undefined;
  let lastSave: Promise<unknown> = Promise.resolve();

  /** Saves one after the other; the page takes the last theme that the settings hold, once all are through. */
  async function saveTheme(next: Theme): Promise<ServiceResult> {
    themeSaveVersion.value += 1;
    const version = themeSaveVersion.value;
    const save = lastSave.then(() => window.settings.setTheme(next)).catch(failedResult);
    lastSave = save;
    savesInFlight.value += 1;
    const result = await save;
    savesInFlight.value -= 1;
    if (result.ok) confirmed = next;
    if (version === themeSaveVersion.value && confirmed) {
      cutTheme(confirmed);
      confirmed = undefined;
    }
    return result;
  }

  return {
    theme,
    themeColor,
    themeReady,
    themeSaveVersion,
    themeSaving,
    cutTheme,
    saveTheme,
    settingPath: ref<string>('account'),
    localWorkspaceSettingsSection: ref<'terminal' | 'files' | 'transfer'>('terminal'),
    settingModelOpen: ref(false),
    isVer: ref(false),
    verValue: ref(''),
    updateModel: ref(false),
  };
});
