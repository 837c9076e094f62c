import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import type { AppSettings } from '../../types/app_settings';
import type { ServiceResult } from '../../types/service_result';
import { onRecordsChange } from './live_records';

type Reading = Promise<ServiceResult<AppSettings>>;

/** The program's settings as they are now, even if another device or the program itself changes them. */
export const useSettingsStore = defineStore('settings', () => {
  /** Missing until the settings have been read, which happens when the page starts. */
  const stored = shallowRef<AppSettings>();
  let newest: Reading;

  /**
   * Reads the settings, and resolves once `stored` is as new as this call. It doesn't wait for an earlier
   * reading first, since that may hang.
   */
  function reload(): Reading {
    const reading: Reading = window.settings.get().then((answer) => {
      if (reading !== newest) return newest;
      if (answer.ok) stored.value = answer.data;
      return answer;
    });
    newest = reading;
    return reading;
  }
  onRecordsChange('settings', reload);

  return { stored, reload };
});
