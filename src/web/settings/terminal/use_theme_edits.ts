import { onScopeDispose, ref } from 'vue';
import type { TerminalThemeSettings } from '../../../class/settings/terminal_theme';
import { useTerminalThemeStore } from '../../stores/terminal_theme';
import { copyTerminalTheme } from '../../terminal/theme';

/**
 * Saves changes of the terminals' look one after the other. Each is made to the settings as they are at its
 * turn, so that none undoes the one before.
 */
export function useThemeEdits() {
  const store = useTerminalThemeStore();
  const queued = ref(0);
  let last: Promise<unknown> = Promise.resolve();
  let gone = false;
  onScopeDispose(() => {
    gone = true;
  });

  /** True when the change is saved, or was none. */
  async function edit(change: (settings: TerminalThemeSettings) => void): Promise<boolean> {
    queued.value += 1;
    const saved = last.then(() => save(change));
    last = saved;
    try {
      return await saved;
    } finally {
      queued.value -= 1;
    }
  }

  async function save(change: (settings: TerminalThemeSettings) => void): Promise<boolean> {
    if (gone || !store.ready) return false;
    const next = copyTerminalTheme(store.settings);
    change(next);
    return JSON.stringify(next) === JSON.stringify(store.settings) || store.save(next);
  }

  return { edit, queued, whenSaved: () => last };
}
