import { onBeforeUnmount, onDeactivated, shallowRef } from 'vue';

/** The menus of a toolbar's buttons. One is open at a time, below its button. */
export function useToolMenus() {
  const menu = shallowRef<{ name: string; at: Element }>();

  function closeMenu(): void {
    menu.value = undefined;
  }
  onDeactivated(closeMenu);
  onBeforeUnmount(closeMenu);

  /** The attributes that make a button open a menu. */
  const titleOf = (name: string) => ({
    'aria-haspopup': 'menu' as const,
    'aria-expanded': menu.value?.name === name,
    onClick({ currentTarget }: MouseEvent) {
      if (currentTarget instanceof Element) menu.value = { name, at: currentTarget };
    },
  });

  return { menu, closeMenu, titleOf };
}
