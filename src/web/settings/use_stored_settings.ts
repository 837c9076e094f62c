import { shallowRef, watch } from 'vue';
import type { AppSettings } from '../../types/app_settings';
import { useSaveQueue } from '../stores/save_queue';
import { useSettingsStore } from '../stores/settings';

/**
 * Settings for a page's controls. A change is visible at once. Once it was saved or refused, the controls
 * show what is stored. `pick` takes the values that the controls need out of all settings.
 */
export function useStoredSettings<Shown extends object>(
  initial: Shown,
  pick: (settings: AppSettings) => Shown,
) {
  const settings = useSettingsStore();
  const shown = shallowRef(initial);
  const saves = useSaveQueue();

  function show(): void {
    // While changes are being saved, they are newer than what was read.
    if (settings.stored && saves.count.value === 0) shown.value = pick(settings.stored);
  }
  watch(() => settings.stored, show, { immediate: true });

  async function change(changes: Partial<Shown>, save: () => Promise<unknown>): Promise<void> {
    shown.value = { ...shown.value, ...changes };
    await saves.save(save);
    await settings.reload();
    show();
  }

  return { shown, change };
}
