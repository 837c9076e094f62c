import { useEventListener } from '@vueuse/core';
import { findUnentered, focusDialog } from '../focus/dialog_focus';

/** The parts of the window. What a screen marks with `data-part` is one of its own. */
const PARTS = '#kv-header, #kv-side, #kv-side ~ main, main aside, #kv-side ~ aside, [data-part]';

const REACHABLE = 'a[href], button, input, select, textarea, [tabindex]';
/** They get the keys first, before the tools above them. */
const LISTS = '[role=tree], [data-row-key]';
const TERMINALS = '.xterm-helper-textarea';
/** Menus and dialogs are no place to come back to. */
const PASSING = '[role=dialog], [role=menu], [popover], .el-popper';

const canTakeKeys = (element: HTMLElement) =>
  element.tabIndex >= 0 &&
  element.checkVisibility({ visibilityProperty: true }) &&
  !element.matches(':disabled') &&
  !element.closest('[inert]');

/**
 * Control+F6 leads to the next part of the window, with Shift to the one before, and there to where the
 * focus was last. A terminal keeps every other key for its programs, so this is the way out of it, also into a
 * dialog that has opened over it by itself.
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
    // In the order of their first places: a part that lies around others isn't before them.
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
