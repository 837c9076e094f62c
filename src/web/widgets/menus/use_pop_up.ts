import { computed, onBeforeUnmount, onDeactivated, ref, shallowRef } from 'vue';

/** Milliseconds, so that a pointer which only passes by opens nothing. */
const OPEN_AFTER = 150;

interface Opening {
  /** What the button opens, for screen readers. */
  kind?: 'menu' | 'dialog';
  /** Whether resting the pointer on the button opens it, too. The keyboard focus then stays where it is. */
  hover?: boolean;
}

/**
 * A button that opens a `PopUp` or a `DropMenu`: by a press, with the arrow keys, and if wanted under a
 * resting pointer.
 */
export function usePopUp({ kind = 'menu', hover = false }: Opening = {}) {
  const at = shallowRef<MouseEvent | Element>();
  const hovered = ref(false);
  let timer = 0;

  function open(place: EventTarget | null, isHovered = false): void {
    clearTimeout(timer);
    if (!(place instanceof Element) || (isHovered && at.value)) return;
    hovered.value = isHovered;
    at.value = place;
  }

  function close(): void {
    clearTimeout(timer);
    at.value = undefined;
  }
  onDeactivated(close);
  onBeforeUnmount(close);

  const listeners = {
    onClick: ({ currentTarget }: MouseEvent) => open(currentTarget),
    onKeydown(event: KeyboardEvent): void {
      if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
      event.preventDefault();
      open(event.currentTarget);
    },
    ...(hover && {
      onPointerenter({ currentTarget }: PointerEvent): void {
        timer = window.setTimeout(open, OPEN_AFTER, currentTarget, true);
      },
      onPointerleave: () => clearTimeout(timer),
    }),
  };

  /** The attributes for the button's `v-bind`. */
  const button = computed(() => ({
    'aria-haspopup': kind,
    'aria-expanded': at.value !== undefined,
    ...listeners,
  }));

  return { at, hovered, button, open, close };
}
