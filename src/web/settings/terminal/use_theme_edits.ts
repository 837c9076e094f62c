import { onScopeDispose } from 'vue';
import type { TerminalThemeSettings } from '../../../rules/terminal_theme';
import { useSaveQueue } from '../../stores/save_queue';
import { copyTerminalTheme } from '../../stores/terminal_look';
import { useTerminalThemeStore } from '../../stores/terminal_theme';

/**
 * Changes of the terminals' look. Each is made to the settings as they are at its turn, so that none undoes
 * the one before.
 */
export function useThemeEdits() {
  const store = useTerminalThemeStore();
  const { save, count: queued, whenSaved } = useSaveQueue();
  let gone = false;
  onScopeDispose(() => {
    gone = true;
  });

  /** True when the change is saved, or was none. */
  const edit = (change: (settings: TerminalThemeSettings) => void) =>
    save(async () => {
      if (gone || !store.ready) return false;
      const next = copyTerminalTheme(store.settings);
      change(next);
      return JSON.stringify(next) === JSON.stringify(store.settings) || store.save(next);
    });

  return { edit, queued, whenSaved };
}
