import { useEventListener } from '@vueuse/core';
import { nextTick } from 'vue';
import { isEditableTarget } from './widgets/key_events';

/**
 * The page's focus belongs to the person. What opens or comes back by itself asks `mayTakeFocus`, a dialog by
 * the attribute `data-uninvited`; and when the element with the focus disappears, the one before has it again.
 */

/** After a pause this long, whoever typed where nothing takes it has stopped to look. */
const TYPING_PAUSE = 1500;
/** More than ever disappear together. */
const MAX_PLACES = 50;

/** By these a person looks for something, and asks for nothing yet. */
const MOVES = new Set([
  'Tab',
  'F6',
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
  'Home',
  'End',
  'PageUp',
  'PageDown',
]);
const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'Meta']);

let typedAt = Number.NEGATIVE_INFINITY;
/** The last thing that the person did was to press something, and what comes now may be the answer. */
let hasAsked = false;
/** Where the focus has been, the latest last. */
let places: WeakRef<HTMLElement>[] = [];

/**
 * Whether something may take the focus that the person hasn't just asked for. Not from a text elsewhere, nor
 * from a question or a menu, nor from a button that was reached and is about to be pressed. `own` selects the
 * places that it belongs to; where `data-keyless` stands, typing has no effect.
 */
export function mayTakeFocus(own?: string): boolean {
  const { activeElement } = document;
  // An open menu closes when its button loses the focus.
  if (activeElement?.closest('[role=dialog], [role=menu], button[aria-expanded=true]')) return false;
  if (!activeElement || activeElement === document.body) return true;
  if (!isEditableTarget(activeElement)) return hasAsked;
  if (activeElement.closest('[data-keyless]')) return performance.now() - typedAt > TYPING_PAUSE;
  return own !== undefined && activeElement.closest(own) !== null;
}

/** Whether it is the window that is left and not the field, which then has the keys again on the return. */
export function isWindowLeft({ target }: FocusEvent): boolean {
  return target === document.activeElement;
}

/** Once drawn anew: when nothing has the focus, the latest place has it again that still can. */
export async function giveFocusBack(): Promise<void> {
  await nextTick();
  if (document.activeElement !== document.body) return;
  const latest = places.findLast((place) => canTakeFocus(place.deref()))?.deref();
  latest?.focus({ preventScroll: true });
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

/** Gives the keys to where the dialog begins, or to the dialog itself. */
export function focusDialog(dialog: HTMLElement): void {
  const marked = dialog.querySelector<HTMLElement>('[data-autofocus]') ?? dialog;
  // The kit's number field puts the mark on its frame, which can't take the focus.
  const start = (marked.matches('.el-input-number') && marked.querySelector('input')) || marked;
  start.focus();
  // Nobody can edit a password that they don't see: what is typed replaces it.
  if (start instanceof HTMLInputElement && start.type === 'password') start.select();
}

/** The dialog that has opened by itself and not taken the focus. */
export function findUninvited(): HTMLElement | undefined {
  const dialogs = [...document.querySelectorAll<HTMLElement>('[data-uninvited]')];
  return dialogs.findLast((dialog) => isShown(dialog) && !dialog.contains(document.activeElement));
}

/** For the page's frame. */
export function useFocusRules(): void {
  useEventListener(
    window,
    'keydown',
    ({ key, ctrlKey, altKey, metaKey }) => {
      if (!MODIFIERS.has(key)) hasAsked = !MOVES.has(key);
      const isText = key.length === 1 || key === 'Enter' || key === 'Process';
      if (isText && !ctrlKey && !altKey && !metaKey) typedAt = performance.now();
    },
    { capture: true },
  );
  useEventListener(
    window,
    'pointerdown',
    () => {
      hasAsked = true;
      // Whoever takes the hand from the keys has ended what they typed.
      typedAt = Number.NEGATIVE_INFINITY;
    },
    { capture: true },
  );
  useEventListener(document, 'focusin', ({ target }) => {
    if (!(target instanceof HTMLElement)) return;
    const others = places.filter((place) => place.deref() && place.deref() !== target);
    places = [...others.slice(1 - MAX_PLACES), new WeakRef(target)];
  });
  useEventListener(document, 'focusout', async ({ target, relatedTarget }) => {
    if (relatedTarget) return;
    await nextTick();
    if (target instanceof Element && !isShown(target)) await giveFocusBack();
  });
  // By these the kit's dialogs say that they are about to take the focus, and to give it back.
  useEventListener(document, 'focus-trap.focus-after-trapped', keepFromDialog, { capture: true });
  useEventListener(document, 'focus-trap.focus-after-released', keepWhereItIs, { capture: true });
}

function keepFromDialog(event: Event): void {
  if (!(event.target instanceof Element) || !event.target.matches('[data-uninvited]')) return;
  if (event.target.contains(document.activeElement) || mayTakeFocus()) return;
  event.preventDefault();
  event.stopPropagation();
}

/** The person has left the dialog before it closed. */
function keepWhereItIs(event: Event): void {
  const { activeElement, body } = document;
  if (!(event.target instanceof Element) || !event.target.matches('.el-dialog')) return;
  if (activeElement !== body && !event.target.contains(activeElement)) event.preventDefault();
}

function isShown(element: Element): boolean {
  return element.isConnected && element.checkVisibility({ visibilityProperty: true });
}

function canTakeFocus(element: HTMLElement | undefined): boolean {
  return (
    element !== undefined && isShown(element) && !element.matches(':disabled') && !element.closest('[inert]')
  );
}
