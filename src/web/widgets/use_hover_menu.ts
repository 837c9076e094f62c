import { useEventListener } from '@vueuse/core';
import { onScopeDispose, type Ref, ref } from 'vue';

/** A passing pointer opens nothing, and one that slips off for a moment closes nothing. */
const OPEN_AFTER = 150;
const CLOSE_AFTER = 200;

/**
 * The state of a menu that opens under the pointer, or by a press of its button. The root element holds
 * both; Escape, and a focus that leaves them, close it.
 */
export function useHoverMenu(root: Readonly<Ref<HTMLElement | null>>) {
  const open = ref(false);
  let timer: ReturnType<typeof setTimeout> | undefined;

  function set(next: boolean, delay = 0): void {
    clearTimeout(timer);
    if (delay === 0) open.value = next;
    else timer = setTimeout(() => set(next), delay);
  }

  /** The focus goes back to the button, and from there to wherever the choice leads. */
  function hide(): void {
    if (root.value?.contains(document.activeElement)) root.value.querySelector('button')?.focus();
    set(false);
  }

  useEventListener(root, 'mouseenter', () => set(true, OPEN_AFTER));
  useEventListener(root, 'mouseleave', () => set(false, CLOSE_AFTER));
  useEventListener(root, 'focusout', (event) => {
    const next = event.relatedTarget;
    if (next instanceof Node && !root.value?.contains(next)) set(false);
  });
  useEventListener(root, 'keydown', (event) => {
    if (event.key !== 'Escape' || !open.value) return;
    event.preventDefault();
    event.stopPropagation();
    hide();
  });
  onScopeDispose(() => clearTimeout(timer));

  return { open, show: () => set(true), hide };
}
