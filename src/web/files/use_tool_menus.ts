import { nextTick, onBeforeUnmount, onDeactivated, shallowRef } from 'vue';

/** How long the pointer rests on a button before its menu opens. */
const OPEN_AFTER = 100;

/** The menus of a toolbar's buttons: one is open at a time, below its button. */
export function useToolMenus() {
  /** The one that is open, and whether the pointer has opened it by resting. */
  const menu = shallowRef<{ name: string; at: Element; hovered: boolean }>();
  let hoverTimer = 0;

  async function openMenu(name: string, at: EventTarget | null, hovered: boolean): Promise<void> {
    clearTimeout(hoverTimer);
    if (!(at instanceof Element) || (hovered && menu.value?.name === name)) return;
    if (menu.value?.name !== name) closeMenu();
    await nextTick();
    menu.value = { name, at, hovered };
  }

  function closeMenu(): void {
    clearTimeout(hoverTimer);
    menu.value = undefined;
  }
  onDeactivated(closeMenu);
  onBeforeUnmount(closeMenu);

  /** What makes a button the title of a menu. */
  function titleOf(name: string, trigger: 'click' | 'hover') {
    return {
      'aria-haspopup': 'menu' as const,
      'aria-expanded': menu.value?.name === name,
      onClick: ({ currentTarget }: MouseEvent) => openMenu(name, currentTarget, false),
      onPointerenter({ currentTarget }: PointerEvent) {
        if (trigger === 'click') return;
        clearTimeout(hoverTimer);
        hoverTimer = window.setTimeout(openMenu, OPEN_AFTER, name, currentTarget, true);
      },
      onPointerleave: () => clearTimeout(hoverTimer),
    };
  }

  return { menu, closeMenu, titleOf };
}
