import { computed } from 'vue';
import { t } from '../locales';
import { useSettingsStore } from '../stores/settings';

/** What closing the window does: 0 ends the program, 1 keeps it running out of sight. */
export type CloseAction = 0 | 1;

/** The actions for closing the window that this desktop supports. */
export function useCloseActions() {
  const settings = useSettingsStore();
  return computed((): { value: CloseAction; label: string }[] => [
    { value: 0, label: t('setting.system.offType1') },
    {
      value: 1,
      label: t(settings.stored?.runtime.trayAvailable ? 'setting.system.offType2' : 'layout.minimise'),
    },
  ]);
}
