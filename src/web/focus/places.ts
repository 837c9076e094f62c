import { useEventListener, useMutationObserver } from '@vueuse/core';
import { nextTick } from 'vue';
import { isEditableTarget } from '../widgets/key_events';
import { isAwaited } from './awaited';
import { canTakeFocus, isShown } from './shown';

/** More places than ever disappear together. */
const MAX_PLACES = 50;

/** Where the focus has been, the latest last. */
let places: WeakRef<HTMLElement>[] = [];
/** Of a place, the screen marked `data-home` that it lay in. */
const homes = new WeakMap<HTMLElement, HTMLElement>();

/** For the page's frame: what had the focus and goes, or is disabled while it works, doesn't take the keys along. */
export function usePlacesOfFocus(): void {
  useEventListener(document, 'focusin', ({ target }) => {
    // The component library leaves the focus on the page itself when what had it before a dialog can't take it.
    if (!(target instanceof HTMLElement) || target === document.body) return;
    const others = places.filter((place) => place.deref() && place.deref() !== target);
    places = [...others.slice(1 - MAX_PLACES), new WeakRef(target)];
    const home = target.closest<HTMLElement>('[data-home]');
    if (home) homes.set(target, home);
  });
  useEventListener(document, 'focusout', async ({ target, relatedTarget }) => {
    if (relatedTarget) return;
    await nextTick();
    if (!(target instanceof Element)) return;
    if (!isShown(target)) await giveFocusBack();
    else if (target.matches(':disabled')) followToEnd(target);
  });
  // A button that was disabled while it worked has the keys again, unless they are elsewhere.
  const backOn = (changes: MutationRecord[]) => {
    const latest = latestPlace();
    if (changes.some(({ target }) => target === latest)) void giveFocusBack();
  };
  const switches = { subtree: true, attributeFilter: ['disabled'] };
  useMutationObserver(document.body, backOn, switches);
}

/** A button that is disabled while it works may be gone afterwards, and by then has no focus left to lose. */
function followToEnd(button: Element): void {
  const observer = new MutationObserver(() => {
    if (button.isConnected && document.activeElement === document.body) return;
    observer.disconnect();
    void giveFocusBack();
  });
  observer.observe(document.body, { subtree: true, childList: true });
}

/** Whether it is the window that is left and not the field, which then has the keys again on the return. */
export function isWindowLeft({ target }: FocusEvent): boolean {
  return target === document.activeElement;
}

/** Once drawn anew: when nothing has the focus, the latest place has it again that still can. */
export async function giveFocusBack(): Promise<void> {
  await nextTick();
  if (document.activeElement !== document.body || !isAwaited()) return;
  latestPlace()?.focus({ preventScroll: true });
}

/** Not one in another part of the window where a later one has gone from a screen marked `data-home`, which stays. */
export function latestPlace(): HTMLElement | undefined {
  let home: HTMLElement | undefined;
  for (const place of places.toReversed()) {
    const element = place.deref();
    if (canTakeFocus(element)) return home?.contains(element) === false ? home : element;
    const itsHome = element && homes.get(element);
    if (!home && canTakeFocus(itsHome)) home = itsHome;
  }
  return home;
}

/**
 * For what is on screen again, whose places `own` selects: a text that was being edited there goes on. False when
 * the latest text was a terminal's or another one, or none is left.
 */
export function returnToText(own: string): boolean {
  const latest = places.findLast((place) => {
    const element = place.deref();
    return element?.closest(own) && isEditableTarget(element) && canTakeFocus(element);
  });
  const text = latest?.deref();
  if (!text?.closest('.ace_editor')) return false;
  text.focus({ preventScroll: true });
  return true;
}
