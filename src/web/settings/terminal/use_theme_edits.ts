import { onScopeDispose } from 'vue';
import type { TerminalThemeSettings } from '../../../rules/terminal_theme';
import { useSaveQueue } from '../../stores/save_queue';
import { copyTerminalTheme } from '../../stores/terminal_look';
import { useTerminalThemeStore } from '../../stores/terminal_theme';

/**
 * Changes to the look of the terminals. Each one is made to the latest settings when its turn comes, so that
 * none undoes the one before.
 */
export function useThemeEdits() {
  const store = useTerminalThemeStore();
  const { save, count: queued, whenSaved } = useSaveQueue();
  let gone = false;
  onScopeDispose(() => {
    gone = true;
  });

  /** Makes a change. True when it was saved, or when nothing had to be changed. */
  const edit = (change: (settings: TerminalThemeSettings) => void) =>
    save(async () => {
      if (gone || !store.ready) return false;
      const next = copyTerminalTheme(store.settings);
      change(next);
      return JSON.stringify(next) === JSON.stringify(store.settings) || store.save(next);
    });

  return { edit, queued, whenSaved };
}
