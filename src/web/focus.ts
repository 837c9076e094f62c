import { useEventListener, useMutationObserver } from '@vueuse/core';
import { nextTick } from 'vue';
import { resolveShortcut } from './shortcut_resolver';
import { isEditableTarget } from './widgets/key_events';

/**
 * The page's focus belongs to the person. Only what answers their last press takes it; what opens, closes or is
 * shown again after they have written or looked elsewhere leaves the keys where they are, and a dialog that
 * nobody has asked for, marked `data-uninvited`, always does. A click or Control+F6 leads there.
 */

/** More than ever disappear together. */
const MAX_PLACES = 50;
/** In milliseconds. Whoever pauses so long between two keys has seen what became of the ones before. */
export const GLANCE = 1000;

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
/** A press on anything else leads nowhere. */
const REACHABLE = 'a, button, input, select, textarea, [contenteditable], [tabindex]';
const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'Meta']);
/** They change a text like the keys of letters. */
const TEXT_KEYS = new Set(['Enter', 'Backspace', 'Delete', 'Process', 'Dead', 'Unidentified']);

/** Told to the window when a dialog opens: no menu stays above it. */
export const DIALOG_OPENS = 'dialogopens';

/** Told to a dialog that has opened and doesn't get the keys. */
export const UNENTERED = 'unentered';

/** What a terminal may answer by a question. */
const ASKING = new Set(['session.paste', 'session.reconnect']);
/** The one key of the program's menu. */
const isQuit = ({ code, ctrlKey, metaKey }: KeyboardEvent) => code === 'KeyQ' && (ctrlKey || metaKey);

/** Of the kit, with its picture that covers the window. */
const DIALOGS = '.el-dialog, .el-image-viewer__wrapper';

const ANSWERS = '[role=dialog], [role=menu], button[aria-expanded=true], [data-autofocus]';

/** When letters were last typed into a dialog whose buttons had the keys. */
let blindAt = Number.NEGATIVE_INFINITY;

/** What the person did last: asked for something, looked for it, or wrote into a text or chose one to write into. */
let lastAct: 'press' | 'look' | 'text' | undefined;
/** How often they have done any of that, but for answers in a dialog, after which what asked goes on. */
let acts = 0;
/** What shows now has come long after it was asked for, or by itself. */
let isUnasked = false;
/** Where the focus has been, the latest last. */
let places: WeakRef<HTMLElement>[] = [];
const homes = new WeakMap<HTMLElement, HTMLElement>();

/** The person has asked for something where the page hears no key and no click, such as at the window's frame. */
export function noteRequest(): void {
  noteAct('press');
}

function noteAct(act: typeof lastAct, target?: EventTarget | null): void {
  lastAct = act;
  isUnasked = false;
  if (!(target instanceof Element && target.closest('[role=dialog]'))) acts += 1;
}

/** Whether what appears now, or comes back, answers the person's last press. */
export function isAwaited(): boolean {
  const { activeElement } = document;
  const isNowhere = !activeElement || activeElement === document.body || !isShown(activeElement);
  return isNowhere ? lastAct !== 'text' : lastAct === 'press' && !isUnasked;
}

/** For a change of the page by itself, right before it is made: nothing that shows by it takes the keys. */
export function changeUnasked(): void {
  isUnasked = true;
  // All that follows from the change does so before the next turn.
  setTimeout(() => {
    isUnasked = false;
  });
}

/**
 * For a change of the page that takes a while. Called when it is asked for, it gives what to call right before the
 * change is made: whoever has gone elsewhere since keeps the keys there, which it answers by false. Asking twice is
 * waiting. `answerOf`, `reportOutcome` and `callEach` do so by themselves.
 */
export function expectChange(): () => boolean {
  // What follows from a late answer is as late.
  const [isLate, asked, place] = [isUnasked, acts, document.activeElement];
  return () => {
    const isStillAwaited = !isLate && (acts === asked || document.activeElement === place);
    if (isStillAwaited) isUnasked = false;
    else changeUnasked();
    return isStillAwaited;
  };
}

/**
 * Waits for what the person has asked for. Whatever opens by it leaves the keys to those who have gone elsewhere
 * meanwhile.
 */
export async function whenReady<T>(work: Promise<T>): Promise<T> {
  const beginChange = expectChange();
  const result = await work;
  beginChange();
  return result;
}

/**
 * Whether something may take the focus that has become ready for it: not from a text elsewhere, nor from a
 * question, a menu or what else the person has just been led to. `own` selects the places that it belongs to.
 */
export function mayTakeFocus(own?: string): boolean {
  const { activeElement } = document;
  // An open menu closes when its button loses the focus.
  if (activeElement?.closest(ANSWERS)) return false;
  const isElsewhere = isEditableTarget(activeElement) && !(own && activeElement?.closest(own));
  return isAwaited() && !isElsewhere;
}

/**
 * For what isn't there yet when it is asked for. Called then, it gives a question for the moment when it is there:
 * whether the person still waits for it, and so it may take the keys.
 */
export function awaitKeys(): () => boolean {
  const asked = acts;
  return () => acts === asked && isAwaited() && !document.activeElement?.closest(ANSWERS);
}

/** The same question for what the page opens by itself as it starts, when nothing has the keys yet. */
export const isStartAwaited = () => acts === 0 && document.activeElement === document.body;

/** Once the lock is open: what was pressed for that was no way to another place. */
export function noteUnlocked(): void {
  acts = 0;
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
function latestPlace(): HTMLElement | undefined {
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

/** Gives the keys to where the dialog begins, or to the dialog itself. A mark "select" is for a text to be replaced. */
export function focusDialog(dialog: HTMLElement): void {
  const marked = dialog.querySelector<HTMLElement>('[data-autofocus]') ?? dialog;
  // The kit's number field puts the mark on its frame, which can't take the focus.
  const start = (marked.matches('.el-input-number') && marked.querySelector('input')) || marked;
  start.focus();
  if (!(start instanceof HTMLInputElement)) return;
  // Nobody can edit a password that they don't see: what is typed replaces it.
  if (start.type === 'password' || start.dataset.autofocus === 'select') start.select();
}

/** The dialog above all else, if it has opened without taking the keys. */
export function findUnentered(): HTMLElement | undefined {
  const layer = (dialog: HTMLElement) =>
    Number((dialog.closest<HTMLElement>('.el-overlay') ?? dialog).style.zIndex);
  const dialogs = [...document.querySelectorAll<HTMLElement>(DIALOGS)].filter(isShown);
  const top = dialogs.sort((one, other) => layer(one) - layer(other)).at(-1);
  return top?.contains(document.activeElement) ? undefined : top;
}

/** For the page's frame. */
export function useFocusRules(): void {
  useEventListener(
    window,
    'keydown',
    (event) => {
      if (MODIFIERS.has(event.key)) return;
      const act = actOf(event);
      if (act) noteAct(act, event.target);
      if (!isTypedBlind(event)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    { capture: true },
  );
  useEventListener(
    window,
    'pointerdown',
    ({ target }) => {
      const isReachable = target instanceof Element && target.closest(REACHABLE);
      if (isText(target) || isShell(target)) noteAct('text', target);
      else if (isReachable) noteAct('press', target);
      else lastAct = 'press';
    },
    { capture: true },
  );
  useEventListener(document, 'focusin', ({ target }) => {
    // The kit's dialogs leave the focus on the page itself when what had it before can't take it.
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
  // A button that is disabled while it works loses the keys. It has them again afterwards, unless they are elsewhere.
  const backOn = (changes: MutationRecord[]) => {
    const latest = latestPlace();
    if (changes.some(({ target }) => target === latest)) void giveFocusBack();
  };
  const switches = { subtree: true, attributeFilter: ['disabled'] };
  useMutationObserver(document.body, backOn, switches);
  // By these the kit's dialogs say that they are about to take the focus, and to give it back.
  useEventListener(document, 'focus-trap.focus-after-trapped', keepFromDialog, { capture: true });
  useEventListener(document, 'focus-trap.focus-after-released', keepWhereItIs, { capture: true });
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

/** Nothing for a key that does nothing where it is pressed. */
function actOf(event: KeyboardEvent): typeof lastAct {
  const { key, target, ctrlKey, altKey, metaKey } = event;
  // A shell has a use for every key that the program doesn't keep for itself.
  if (isShell(target)) {
    const isAsking = ASKING.has(resolveShortcut(event, 'terminal.session') ?? '') || isQuit(event);
    return isAsking || resolveShortcut(event, 'terminal.container') ? 'press' : 'text';
  }
  if (MOVES.has(key)) return 'look';
  if (ctrlKey || altKey || metaKey) return 'press';
  // Letters do nothing there, and may be meant for what is about to open.
  if (!isText(target)) return key.length === 1 && key !== ' ' ? undefined : 'press';
  // In a field of one line Enter says that it is done.
  if (key === 'Enter' && target instanceof HTMLInputElement) return 'press';
  return key.length === 1 || TEXT_KEYS.has(key) ? 'text' : 'press';
}

/**
 * Letters mean nothing to a dialog's buttons: they belong to a line for what lies below, and so do the Tab, the blank
 * and the Enter that follow, which would choose an answer and give it.
 */
function isTypedBlind({ key, target, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  const isAnswering = target instanceof Element && target.matches('.el-dialog, .el-dialog__footer button');
  if (!isAnswering || key === 'Escape' || ctrlKey || altKey || metaKey) return false;
  const now = performance.now();
  const isLetter = key.length === 1 && key !== ' ';
  if (!isLetter && now - blindAt >= GLANCE) return false;
  blindAt = now;
  return true;
}

const isShell = (target: EventTarget | null) =>
  target instanceof Element && target.closest('.xterm') !== null;

function isText(target: EventTarget | null): boolean {
  const isChoice =
    target instanceof HTMLInputElement && target.matches('[readonly], [type=checkbox], [type=radio]');
  return isEditableTarget(target) && !isChoice;
}

function keepFromDialog(event: Event): void {
  if (!(event.target instanceof Element) || !event.target.matches(DIALOGS)) return;
  if (event.target.contains(document.activeElement)) return;
  if (isAwaited() && !event.target.matches('[data-uninvited]')) return;
  event.preventDefault();
  event.stopPropagation();
  event.target.dispatchEvent(new Event(UNENTERED));
}

/** The person has left the dialog before it closed, or still writes in it and doesn't mean what lies below. */
function keepWhereItIs(event: Event): void {
  if (!(event.target instanceof Element) || !event.target.matches(DIALOGS)) return;
  const { activeElement, body } = document;
  const isLeft = activeElement !== body && !event.target.contains(activeElement);
  if (isLeft || !isAwaited()) event.preventDefault();
}

function isShown(element: Element): boolean {
  return element.isConnected && element.checkVisibility({ visibilityProperty: true });
}

function canTakeFocus(element: HTMLElement | undefined): element is HTMLElement {
  if (!element || !isShown(element) || element.matches(':disabled')) return false;
  // A dialog that was answered is still there while it fades.
  return !element.closest('[inert], .dialog-fade-leave-active');
}
