import { isEditableTarget } from '../widgets/key_events';
import { isShown } from './shown';

/**
 * Rules for the keyboard focus, which belongs to the person. Only what answers their last press takes it.
 * Whatever opens, closes or appears again after they have typed or looked elsewhere leaves the focus where it
 * is. A dialog that opens by itself is marked `data-uninvited` and never takes it. A click or Ctrl+F6 leads
 * there.
 */

/**
 * What the person did last: "press" asked for something, "look" only looked around, and "text" typed or chose
 * a text field.
 */
export type PersonAct = 'press' | 'look' | 'text';

const ANSWERS = '[role=dialog], [role=menu], button[aria-expanded=true], [data-autofocus]';

let lastAct: PersonAct | undefined;
/** Counts the person's acts, except answers in a dialog. After those, whatever has asked goes on. */
let acts = 0;
/** Whether the present change of the page was not asked for, or came too late. */
let isUnasked = false;
/** The place that has the keys only until something appears that the last press has asked for. */
let lentTo: Element | undefined;

/** Call this when the person has asked for something outside the page, such as at the window's frame. */
export function noteRequest(): void {
  noteAct('press');
}

export function noteAct(act: PersonAct, target?: EventTarget | null): void {
  lastAct = act;
  isUnasked = false;
  lentTo = undefined;
  if (!(target instanceof Element && target.closest('[role=dialog]'))) acts += 1;
}

/**
 * Notes a press on something that does nothing. It asks for nothing new, but the person no longer types in
 * the text from before.
 */
export function noteIdlePress(): void {
  lastAct = 'press';
}

/**
 * Gives the keys back to where the person worked before a press with the mouse. Whatever the press has asked for can
 * still take them there.
 */
export function lendKeys(place: HTMLElement | undefined): void {
  place?.focus({ preventScroll: true });
  lentTo = place;
}

/** Whether what appears now, or comes back, answers the person's last press. */
export function isAwaited(): boolean {
  const { activeElement } = document;
  const isNowhere = !activeElement || activeElement === document.body || !isShown(activeElement);
  return isNowhere ? lastAct !== 'text' : lastAct === 'press' && !isUnasked;
}

/**
 * Call this right before the page changes by itself. Nothing that appears through the change takes the focus.
 */
export function changeUnasked(): void {
  isUnasked = true;
  // Everything that follows from the change happens before the timer.
  setTimeout(() => {
    isUnasked = false;
  });
}

/**
 * For a change of the page that takes a while. Call this when the change is asked for, and the function that
 * it gives right before the change is made. That function gives false if the person has gone elsewhere since;
 * the focus then stays there. `answerOf`, `reportOutcome` and `callEach` do this by themselves.
 */
export function expectChange(): () => boolean {
  // What follows from a late answer is late as well.
  const [isLate, asked, place] = [isUnasked, acts, document.activeElement];
  return () => {
    const isStillAwaited = !isLate && (acts === asked || document.activeElement === place);
    if (isStillAwaited) isUnasked = false;
    else changeUnasked();
    return isStillAwaited;
  };
}

/**
 * Waits for something that the person has asked for. If they have gone elsewhere meanwhile, whatever opens
 * afterwards doesn't take the focus.
 */
export async function whenReady<T>(work: Promise<T>): Promise<T> {
  const beginChange = expectChange();
  const result = await work;
  beginChange();
  return result;
}

/**
 * Whether something that is ready now may take the focus. It may not take it from a text field elsewhere, or
 * from a question or menu to which the person has just been led. `own` is a selector for its own elements.
 */
export function mayTakeFocus(own?: string): boolean {
  const { activeElement } = document;
  // An open menu would close if its button lost the focus.
  if (activeElement?.closest(ANSWERS)) return false;
  const isOwn = activeElement === lentTo || (own && activeElement?.closest(own));
  const isElsewhere = isEditableTarget(activeElement) && !isOwn;
  return isAwaited() && !isElsewhere;
}

/**
 * For something that isn't there yet when it is asked for. Call this then, and the function that it gives
 * when the thing is there: it tells whether the person is still waiting for it, so that it may take the
 * focus.
 */
export function awaitKeys(): () => boolean {
  const asked = acts;
  return () => acts === asked && isAwaited() && !document.activeElement?.closest(ANSWERS);
}

/**
 * Like the function from `awaitKeys`, for what the page opens by itself when it starts, while nothing has the
 * focus yet.
 */
export const isStartAwaited = () => acts === 0 && document.activeElement === document.body;

/** Call this when the program has been unlocked. Typing the passphrase doesn't count as going elsewhere. */
export function noteUnlocked(): void {
  acts = 0;
}
