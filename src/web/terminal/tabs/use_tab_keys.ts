import { useEventListener } from '@vueuse/core';
import type { Ref } from 'vue';
import { loadShortcuts, resolveShortcut, shortcutCombination } from '../../shortcut_resolver';
import { isEditableTarget, isImeComposing } from '../../widgets/key_events';

/**
 * Handles the shortcuts for tabs and panes before the focused element within the bar gets the key, even if
 * that is a terminal.
 */
export function useTabKeys(
  root: Readonly<Ref<HTMLElement | null>>,
  isPossible: (action: string) => boolean,
  run: (action: string) => void,
  /** A full-screen program is running in the terminal that has the keys. */
  isFullScreen: () => boolean,
): void {
  void loadShortcuts();
  useEventListener(root, 'keydown', onKeydown, { capture: true });

  function onKeydown(event: KeyboardEvent): void {
    const { target } = event;
    if (event.defaultPrevented || isImeComposing(event) || !(target instanceof Element)) return;
    if (isEditableTarget(target) && !target.closest('.xterm')) return;
    const action = resolveShortcut(event, 'terminal.container');
    if (!action || !isPossible(action) || isFileKey(event, target, action)) return;
    // Full-screen programs use the function keys themselves, for example to open their menus.
    if (/^F\d+$/.test(shortcutCombination(event)) && target.closest('.xterm') && isFullScreen()) return;
    event.preventDefault();
    event.stopPropagation();
    run(action);
  }
}

/** In a list of files, F2 renames a file, and the arrow keys move in the list. */
function isFileKey(event: KeyboardEvent, target: Element, action: string): boolean {
  if (!target.closest('[data-terminal-file-navigation]')) return false;
  return action.startsWith('pane.') || (action === 'tab.rename' && shortcutCombination(event) === 'F2');
}
