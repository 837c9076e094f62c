import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import type { AppSettings } from '../../types/app_settings';
import type { ServiceResult } from '../../types/service_result';
import { onRecordsChange } from './live_records';

type Reading = Promise<ServiceResult<AppSettings>>;

/** The program's settings as they are now, whoever changes them: this page, another device, or the program itself. */
export const useSettingsStore = defineStore('settings', () => {
  /** Missing until they have been read, which the start of the page does. */
  const stored = shallowRef<AppSettings>();
  let newest: Reading;

  /** Answers once `stored` is as new as the call. Never begins by waiting for an earlier reading, which may hang. */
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
