import { computed } from 'vue';
import { t } from '../locales';
import { useSettingsStore } from '../stores/settings';

/** 0 ends the program, 1 keeps it running out of sight. */
export type CloseAction = 0 | 1;

/** What closing the window can do on this desktop. */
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
