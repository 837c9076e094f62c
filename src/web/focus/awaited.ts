import { isEditableTarget } from '../widgets/key_events';
import { isShown } from './shown';

/**
 * The page's focus belongs to the person. Only what answers their last press takes it; what opens, closes or is
 * shown again after they have written or looked elsewhere leaves the keys where they are, and a dialog that
 * nobody has asked for, marked `data-uninvited`, always does. A click or Control+F6 leads there.
 */

/** The person asked for something, looked for it, or wrote into a text or chose one to write into. */
export type PersonAct = 'press' | 'look' | 'text';

const ANSWERS = '[role=dialog], [role=menu], button[aria-expanded=true], [data-autofocus]';

let lastAct: PersonAct | undefined;
/** How often the person has acted, but for answers in a dialog, after which what asked goes on. */
let acts = 0;
/** What shows now has come long after it was asked for, or by itself. */
let isUnasked = false;

/** The person has asked for something where the page hears no key and no click, such as at the window's frame. */
export function noteRequest(): void {
  noteAct('press');
}

export function noteAct(act: PersonAct, target?: EventTarget | null): void {
  lastAct = act;
  isUnasked = false;
  if (!(target instanceof Element && target.closest('[role=dialog]'))) acts += 1;
}

/** A press on what does nothing: it asks for nothing new, but the text before it is left. */
export function noteIdlePress(): void {
  lastAct = 'press';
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
