import { useEventListener } from '@vueuse/core';
import { findUnentered, focusDialog } from '../focus';

/** The parts of the window, of which a screen may add some. */
const PARTS = '#kv-header, #kv-side, #kv-side ~ main, main aside, #kv-side ~ aside';

const REACHABLE = 'a[href], button, input, select, textarea, [tabindex]';

/**
 * Control+F6 leads to the next part of the window, with Shift to the one before, and there to where the
 * focus was last. A terminal keeps every other key for its programs, so this is the way out of it, also into a
 * dialog that has opened over it by itself.
 */
export function usePartKeys(): void {
  const lastIn = new WeakMap<Element, HTMLElement>();

  function startOf(part: HTMLElement): HTMLElement | undefined {
    const own = (element: HTMLElement) =>
      element.closest(PARTS) === part &&
      element.tabIndex >= 0 &&
      element.checkVisibility({ visibilityProperty: true }) &&
      !element.closest('[inert]');
    const last = lastIn.get(part);
    return last && own(last) ? last : [...part.querySelectorAll<HTMLElement>(REACHABLE)].find(own);
  }

  function goOn(step: 1 | -1): void {
    const parts = [...document.querySelectorAll<HTMLElement>(PARTS)];
    const from = document.activeElement;
    const part = from?.closest<HTMLElement>(PARTS);
    if (part && from instanceof HTMLElement) lastIn.set(part, from);
    const at = part ? parts.indexOf(part) : -1;
    const following = [...parts.slice(at + 1), ...parts.slice(0, Math.max(at, 0))];
    const starts = (step > 0 ? following : following.reverse()).flatMap((one) => startOf(one) ?? []);
    starts[0]?.focus();
  }

  useEventListener(
    window,
    'keydown',
    (event) => {
      if (event.key !== 'F6' || !event.ctrlKey || event.altKey || event.metaKey) return;
      const dialog = findUnentered();
      // These are left by an answer.
      if (!dialog && document.activeElement?.closest('[role=dialog], [role=menu]')) return;
      event.preventDefault();
      event.stopPropagation();
      if (dialog) focusDialog(dialog);
      else goOn(event.shiftKey ? -1 : 1);
    },
    { capture: true },
  );
}
