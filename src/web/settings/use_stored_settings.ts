import { shallowRef } from 'vue';
import type { AppSettings } from '../../types/app_settings';
import { useSaveQueue } from '../stores/save_queue';

/**
 * Settings as their controls show them: a change is seen at once, and after it, saved or refused, what is
 * stored. `pick` takes what the controls need out of all settings.
 */
export function useStoredSettings<Shown extends object>(
  initial: Shown,
  pick: (settings: AppSettings) => Shown,
) {
  const shown = shallowRef(initial);
  const saves = useSaveQueue();

  async function load(): Promise<void> {
    const stored = await window.settings.get();
    // What is still on its way is newer than what was read.
    if (stored.ok && saves.count.value === 0) shown.value = pick(stored.data);
  }
  void load();

  async function change(changes: Partial<Shown>, save: () => Promise<unknown>): Promise<void> {
    shown.value = { ...shown.value, ...changes };
    await saves.save(save);
    await load();
  }

  return { shown, load, change };
}
