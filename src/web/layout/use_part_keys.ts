import { useEventListener } from '@vueuse/core';
import { findUnentered, focusDialog } from '../focus/dialog_focus';
import { PASSING } from '../focus/places';

/** The parts of the window. Screens mark further parts with `data-part`. */
const PARTS = '#kv-header, #kv-side, #kv-side ~ main, main aside, #kv-side ~ aside, [data-part]';

const REACHABLE = 'a[href], button, input, select, textarea, [tabindex]';
/** Lists get the focus before the buttons above them. */
const LISTS = '[role=tree], [data-row-key]';
const TERMINALS = '.xterm-helper-textarea';

const canTakeKeys = (element: HTMLElement) =>
  element.tabIndex >= 0 &&
  element.checkVisibility({ visibilityProperty: true }) &&
  !element.matches(':disabled') &&
  !element.closest('[inert]');

/**
 * Ctrl+F6 moves the focus to the next part of the window, and with Shift to the one before, to the element
 * that had it last. Terminals pass all other keys on to their programs, so this is the way out of them. It
 * also leads into a dialog that has opened by itself.
 */
export function usePartKeys(): void {
  const lastIn = new WeakMap<Element, HTMLElement>();

  function startOf(part: HTMLElement, places: HTMLElement[]): HTMLElement | undefined {
    const last = lastIn.get(part);
    if (last && places.includes(last)) return last;
    const content = part.matches('main') ? TERMINALS : LISTS;
    return places.find((place) => place.matches(content)) ?? places[0];
  }

  function goOn(step: 1 | -1): void {
    // The parts are sorted by their first focusable element, so that one that contains others doesn't come
    // before them.
    const parts = new Map<HTMLElement, HTMLElement[]>();
    for (const place of document.querySelectorAll<HTMLElement>(REACHABLE)) {
      const part = place.closest<HTMLElement>(PARTS);
      if (part && canTakeKeys(place)) parts.set(part, [...(parts.get(part) ?? []), place]);
    }
    const all = [...parts];
    const from = document.activeElement?.closest(PARTS);
    const at = all.findIndex(([part]) => part === from);
    const next = all.at(at < 0 && step < 0 ? -1 : (at + step) % all.length);
    if (next) startOf(...next)?.focus();
  }

  useEventListener(document, 'focusin', ({ target }) => {
    if (!(target instanceof HTMLElement) || target.closest(PASSING)) return;
    const part = target.closest(PARTS);
    if (part) lastIn.set(part, target);
  });
  useEventListener(
    window,
    'keydown',
    (event) => {
      if (event.isComposing || event.key !== 'F6' || !event.ctrlKey || event.altKey || event.metaKey) return;
      const dialog = findUnentered();
      // Dialogs and menus are left by answering them.
      if (!dialog && document.activeElement?.closest('[role=dialog], [role=menu]')) return;
      event.preventDefault();
      event.stopPropagation();
      if (dialog) focusDialog(dialog);
      else goOn(event.shiftKey ? -1 : 1);
    },
    { capture: true },
  );
}
