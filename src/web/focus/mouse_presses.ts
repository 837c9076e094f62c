import { useEventListener } from '@vueuse/core';
import { lendKeys } from './awaited';
import { isShell, MOVES, REACHABLE } from './person_acts';
import { latestWork, PASSING } from './places';
import { canTakeFocus } from './shown';

/** What a blank or Enter would press. */
const PRESSABLE =
  'button, a, [role=button], [role=tab], [role=tree], [role=radio], [role=switch], [role=combobox][readonly], [type=checkbox], [type=radio]';

/** What the mouse has pressed, and no key has led to since. */
const pressed = new WeakSet<Element>();

/** Focuses an element to which keys have led. They stay there, even if the mouse has pressed it before. */
export function focusByKeys(element: HTMLElement): void {
  pressed.delete(element);
  element.focus();
}

/** When an element gets the focus next, the keys go on to where the person worked before, as after a mouse press. */
export function passNextFocusOn(element: HTMLElement): void {
  pressed.add(element);
}

/**
 * For the page's frame: the mouse only points. Whoever presses a button with it types on where they worked before,
 * or the next blank would press the button again. Only whoever has come there by keys stays.
 */
export function useMousePresses(): void {
  let isDown = false;
  let isMoving = false;

  /** `isReturn` says that what the press has opened is closed again, which ends the press. */
  function leaveSoon(isReturn: boolean): void {
    // By then, everything has opened or closed.
    setTimeout(() => {
      const { activeElement } = document;
      if (isDown || !activeElement || !pressed.has(activeElement) || isInUse(activeElement)) return;
      if (isReturn) pressed.delete(activeElement);
      lendKeys(workBeside(activeElement));
    });
  }

  const capture = { capture: true };
  // Menus and lists stop clicks on their way, so this listens before them.
  useEventListener(
    window,
    'pointerdown',
    ({ target, button }) => {
      isDown = true;
      isMoving = false;
      const hit = pressedAt(target);
      // The keys go on from a row that was chosen.
      if (hit?.matches('[role=tree]') && isRow(target) && button === 0) pressed.delete(hit);
      else if (hit) pressed.add(hit);
    },
    capture,
  );
  useEventListener(window, 'mousedown', (event) => {
    if (isShell(document.activeElement) && isIdle(event.target)) event.preventDefault();
  });
  // A press that becomes a drag ends without a click.
  useEventListener(
    window,
    ['pointerup', 'pointercancel', 'dragend'],
    () => {
      isDown = false;
      leaveSoon(false);
    },
    capture,
  );
  useEventListener(
    window,
    'keydown',
    ({ key }) => {
      isMoving = MOVES.has(key);
      // The list of a select closes while its field has the keys.
      if (key === 'Escape') leaveSoon(false);
    },
    capture,
  );
  useEventListener(window, 'focusin', ({ target }) => {
    if (!(target instanceof Element) || !pressed.has(target)) return;
    if (isMoving) pressed.delete(target);
    else leaveSoon(true);
  });
}

/** Whether a press does nothing here, not even begin to select a text. */
const isIdle = (target: EventTarget | null) =>
  target instanceof Element &&
  !target.closest(`${REACHABLE}, [draggable=true]`) &&
  getComputedStyle(target).userSelect === 'none';

const isRow = (target: EventTarget | null) =>
  target instanceof Element && target.closest('[role=treeitem]') !== null;

function pressedAt(target: EventTarget | null): Element | undefined {
  if (!(target instanceof Element)) return undefined;
  // The component kit's select gives the keys to a field that takes up only a part of it.
  const select = target.closest('.el-select')?.querySelector('[role=combobox][readonly]');
  return target.closest(PRESSABLE) ?? select ?? target.closest('label')?.control ?? undefined;
}

/** Whether the keys belong where the press has led: to an open menu or dialog, or to boxes that are being ticked. */
function isInUse(element: Element): boolean {
  return (
    element.closest(PASSING) !== null ||
    element.matches('[aria-haspopup][aria-expanded=true], [aria-multiselectable=true]')
  );
}

/** Beside the field for a task, whatever is pressed is about the task. */
function workBeside(element: Element): HTMLElement | undefined {
  const field = element.closest('aside, main')?.querySelector<HTMLElement>('[data-task-text]') ?? undefined;
  return canTakeFocus(field) ? field : latestWork();
}
