import { defineStore } from 'pinia';
import { computed, onScopeDispose, ref } from 'vue';
import { createDefaults, type TerminalThemeSettings } from '../../rules/terminal_theme';
import type { ServiceResult } from '../../types/service_result';
import { codeOf } from '../failure';
import { useConfigStore } from './config';
import { withSettingsTimeout } from './settings_timeout';
import { copyTerminalTheme, isTerminalThemeSettings, resolveTerminalColors } from './terminal_look';

interface Answer {
  settings: TerminalThemeSettings;
  /** Whether the stored record was damaged, and this is what was left of it. */
  recovered: boolean;
}

/** The look of all terminals on this device. */
export const useTerminalThemeStore = defineStore('TERMINAL_THEME', () => {
  const config = useConfigStore();
  const disposal = new AbortController();
  onScopeDispose(() => disposal.abort());
  const { signal } = disposal;

  const settings = ref(createDefaults());
  /** Whether `settings` is what the device holds, so that it may be changed and saved. */
  const ready = ref(false);
  const loading = ref(false);
  const saving = ref(false);
  const recovered = ref(false);
  const errorCode = ref('');
  const resolvedColors = computed(() => resolveTerminalColors(settings.value, config.themeColor));
  let pendingLoad: Promise<boolean> | undefined;

  /** Loads the stored look. Until that has worked, the terminals have the default one. */
  async function load(force = false): Promise<boolean> {
    if (signal.aborted || saving.value) return false;
    if (pendingLoad) return pendingLoad;
    if (ready.value && !force) return true;
    loading.value = true;
    pendingLoad = call(() => window.settings.getTerminalTheme(), 'TERMINAL_THEME_READ_FAILED');
    const loaded = await pendingLoad;
    pendingLoad = undefined;
    if (signal.aborted) return false;
    ready.value = loaded;
    loading.value = false;
    return loaded;
  }

  /**
   * Saves a new look. After a failure, the look must be loaded again before the next save, unless the record
   * itself was refused.
   */
  async function save(next: TerminalThemeSettings): Promise<boolean> {
    if (signal.aborted || loading.value || saving.value) return false;
    if (!ready.value) return refuse(errorCode.value || 'TERMINAL_THEME_READ_FAILED');
    if (!isTerminalThemeSettings(next)) return refuse('TERMINAL_THEME_INVALID');
    if (next.revision !== settings.value.revision) return refuse('TERMINAL_THEME_CONFLICT');
    saving.value = true;
    const record = copyTerminalTheme(next);
    const saved = await call(() => window.settings.setTerminalTheme(record), 'TERMINAL_THEME_SAVE_FAILED');
    if (signal.aborted) return false;
    if (!saved && errorCode.value !== 'TERMINAL_THEME_INVALID') ready.value = false;
    saving.value = false;
    return saved;
  }

  function refuse(code: string): false {
    errorCode.value = code;
    return false;
  }

  /** Takes over the record that the service answers with. False, with an error code, when it gives none. */
  async function call(ask: () => Promise<ServiceResult<Answer>>, failure: string): Promise<boolean> {
    errorCode.value = '';
    try {
      const answer = await withSettingsTimeout(ask, signal);
      if (signal.aborted) return false;
      if (!answer.ok) return refuse(codeOf(answer, failure));
      if (!isTerminalThemeSettings(answer.data?.settings)) return refuse(failure);
      settings.value = copyTerminalTheme(answer.data.settings);
      recovered.value = answer.data.recovered;
      return true;
    } catch {
      return signal.aborted ? false : refuse(failure);
    }
  }

  return { settings, ready, loading, saving, recovered, errorCode, resolvedColors, load, save };
});
