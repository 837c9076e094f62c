import { useEventListener, useMutationObserver } from '@vueuse/core';
import { nextTick } from 'vue';
import { isAwaited } from './awaited';
import { isShell, isText } from './person_acts';
import { canTakeFocus, isShown } from './shown';

/** How many places are kept. More never disappear at once. */
const MAX_PLACES = 50;

/** Menus and dialogs, which have the focus only until they close. */
export const PASSING = '[role=dialog], [role=menu], [popover], .el-popper';
/** Lists whose rows take the focus. */
const LISTS = '[role=grid], [role=listbox]';

/**
 * The elements that have had the focus, the latest last. Before a row comes its list, which is still there when the
 * row has gone.
 */
let places: WeakRef<HTMLElement>[] = [];
/** The screen marked `data-home` in which each of these elements was. */
const homes = new WeakMap<HTMLElement, HTMLElement>();

/**
 * Use this once in the page's frame. When the focused element goes, or is disabled while its action runs, the
 * focus returns to an earlier place.
 */
export function usePlacesOfFocus(): void {
  useEventListener(document, 'focusin', ({ target }) => {
    // After a dialog, the component kit focuses the page itself if the earlier element can't take the focus.
    if (!(target instanceof HTMLElement) || target === document.body) return;
    const list = target.matches('[data-row-key]') && target.closest<HTMLElement>(LISTS);
    const latest = list ? [list, target] : [target];
    const others = places.filter((place) => !latest.includes(place.deref() ?? target));
    places = [...others, ...latest.map((place) => new WeakRef(place))].slice(-MAX_PLACES);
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
  // A button that was disabled while its action ran gets the focus back, unless that is elsewhere.
  const backOn = (changes: MutationRecord[]) => {
    const latest = latestPlace();
    if (changes.some(({ target }) => target === latest)) void giveFocusBack();
  };
  const switches = { subtree: true, attributeFilter: ['disabled'] };
  useMutationObserver(document.body, backOn, switches);
}

/**
 * Watches a disabled button. If it is removed after its action, that causes no event by which the focus could
 * be given back.
 */
function followToEnd(button: Element): void {
  const observer = new MutationObserver(() => {
    if (button.isConnected && document.activeElement === document.body) return;
    observer.disconnect();
    void giveFocusBack();
  });
  observer.observe(document.body, { subtree: true, childList: true });
}

/**
 * Whether the whole window has lost the focus, and not the field. The field has it again when the person
 * returns.
 */
export function isWindowLeft({ target }: FocusEvent): boolean {
  return target === document.activeElement;
}

/**
 * When nothing has the focus, gives it to the latest place that can take it. This waits until the page is up
 * to date.
 */
export async function giveFocusBack(): Promise<void> {
  await nextTick();
  if (document.activeElement !== document.body || !isAwaited()) return;
  latestPlace()?.focus({ preventScroll: true });
}

/**
 * The latest place that can take the focus. If a later one has gone from a screen marked `data-home`, an
 * element outside that screen isn't used, but the screen itself.
 */
export function latestPlace(): HTMLElement | undefined {
  let home: HTMLElement | undefined;
  for (const place of places.toReversed()) {
    const element = entryOf(place.deref());
    if (canTakeFocus(element)) return home?.contains(element) === false ? home : element;
    const itsHome = element && homes.get(element);
    if (!home && canTakeFocus(itsHome)) home = itsHome;
  }
  return home;
}

/** Where the focus goes for a place. In a list, that is the row that the Tab key would reach. */
function entryOf(place: HTMLElement | undefined): HTMLElement | undefined {
  const row = place?.matches(LISTS) && place.querySelector<HTMLElement>('[data-row-key][tabindex="0"]');
  return row || place;
}

/** The terminals, texts, fields and lists in which the person has worked, the latest last. */
const workPlaces = () => places.flatMap((place) => entryOf(place.deref()) ?? []).filter(isWork);

/** Where the person worked last: in a terminal, a text, a field or a list of files. */
export function latestWork(): HTMLElement | undefined {
  // Another tab or screen may have come in place of a terminal. It takes the focus itself.
  return workPlaces().findLast((element) => isShell(element) || canTakeFocus(element));
}

const isWork = (element: HTMLElement) => isText(element) || element.matches(`${LISTS}, [data-row-key]`);

/**
 * Gives the focus back to the text editor or list of files in which the person worked last in a part that is on screen
 * again. `own` is a selector for its elements. False when the person worked elsewhere there, such as in a terminal.
 */
export function returnToFiles(own: string): boolean {
  const latest = workPlaces().findLast((element) => element.closest(own) && canTakeFocus(element));
  if (!latest?.closest('.ace_editor, .file-list')) return false;
  latest.focus({ preventScroll: true });
  return true;
}
