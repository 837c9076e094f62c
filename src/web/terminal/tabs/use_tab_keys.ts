import { useEventListener } from '@vueuse/core';
import type { Ref } from 'vue';
import { loadShortcuts, resolveShortcut, shortcutCombination } from '../../shortcut_resolver';
import { isEditableTarget, isImeComposing } from '../../widgets/key_events';

/** Takes the shortcuts of tabs and panes before whatever has the focus within the bar, terminals included. */
export function useTabKeys(
  root: Readonly<Ref<HTMLElement | null>>,
  isPossible: (action: string) => boolean,
  run: (action: string) => void,
  /** A program has the screen of the terminal for itself that has the keys. */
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
    // By these such programs open their menus.
    if (/^F\d+$/.test(shortcutCombination(event)) && target.closest('.xterm') && isFullScreen()) return;
    event.preventDefault();
    event.stopPropagation();
    run(action);
  }
}

/** Among files, F2 renames a file, and the arrows are the list's. */
function isFileKey(event: KeyboardEvent, target: Element, action: string): boolean {
  if (!target.closest('[data-terminal-file-navigation]')) return false;
  return action.startsWith('pane.') || (action === 'tab.rename' && shortcutCombination(event) === 'F2');
}
