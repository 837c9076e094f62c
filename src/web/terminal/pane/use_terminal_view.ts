import { useEventListener, useResizeObserver } from '@vueuse/core';
import { computed, type Ref, ref, watch } from 'vue';
import { useTerminalThemeStore } from '../../stores/terminal_theme';
import type { ShellTerminal } from '../session/shell_terminal';

/**
 * Keeps a terminal in step with the size of its pane and with this device's colours and font, and opens its
 * menu.
 */
export function useTerminalView(
  element: Readonly<Ref<HTMLElement | null>>,
  session: Readonly<Ref<ShellTerminal | undefined>>,
  /** The terminal is on screen. */
  isActive: () => boolean,
) {
  const theme = useTerminalThemeStore();
  const menuAt = ref<MouseEvent | Element>();

  function fitWhenActive(): void {
    if (isActive()) session.value?.resizeTerminal();
  }

  useResizeObserver(element, fitWhenActive);
  useEventListener(element, 'contextmenu', (event) => {
    event.preventDefault();
    menuAt.value = event;
  });
  useEventListener(element, 'keydown', openMenuByKey, { capture: true });
  watch(isActive, fitWhenActive, { flush: 'post' });
  watch(
    () => theme.resolvedColors,
    () => session.value?.setTheme(),
    { flush: 'post' },
  );
  watch(
    () => ({ ...theme.settings.font }),
    () => session.value?.setFont(isActive()),
    { flush: 'post' },
  );

  /** The keys that open menus would otherwise go to the shell. */
  function openMenuByKey(event: KeyboardEvent): void {
    const isMenuKey = event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey);
    if (!isMenuKey || event.isComposing || !element.value) return;
    event.preventDefault();
    event.stopPropagation();
    const { left, top } = element.value.getBoundingClientRect();
    menuAt.value = new MouseEvent('contextmenu', { clientX: left + 10, clientY: top + 10 });
  }

  const colours = computed(() => ({
    '--terminal-ground': theme.resolvedColors.background,
    '--terminal-text': theme.resolvedColors.foreground,
  }));
  /** Text was selected when the menu opened. */
  const hasSelection = computed(() => menuAt.value !== undefined && session.value?.hasSelection === true);
  return { menuAt, hasSelection, colours, fitWhenActive };
}
