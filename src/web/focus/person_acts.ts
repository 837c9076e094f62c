import { useEventListener } from '@vueuse/core';
import { resolveShortcut } from '../shortcut_resolver';
import { isEditableTarget } from '../widgets/key_events';
import { noteAct, noteIdlePress, type PersonAct } from './awaited';
import { GLANCE } from './glance';

/** Keys with which a person looks around, without asking for anything yet. */
export const MOVES = new Set([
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
/** Elements that react to a press. A press anywhere else does nothing. */
export const REACHABLE = 'a, button, input, select, textarea, [contenteditable], [tabindex]';
const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'Meta']);
/** Keys that change a text, as letters do. */
const TEXT_KEYS = new Set(['Enter', 'Backspace', 'Delete', 'Process', 'Dead', 'Unidentified']);

/** Shortcuts in a terminal that may open a question. */
const ASKING = new Set(['session.paste', 'session.reconnect']);
/** Whether this is the shortcut to quit, the only one in the program's own menu. */
const isQuit = ({ code, ctrlKey, metaKey }: KeyboardEvent) => code === 'KeyQ' && (ctrlKey || metaKey);

/** When letters were last typed while a dialog's buttons had the focus. */
let blindAt = Number.NEGATIVE_INFINITY;

/**
 * Use this once in the page's frame. It notes what the person does with each key and click, and keeps typed
 * text from answering a dialog.
 */
export function usePersonActs(): void {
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
      else noteIdlePress();
    },
    { capture: true },
  );
}

/** What a key stands for; undefined if it does nothing where it is pressed. */
function actOf(event: KeyboardEvent): PersonAct | undefined {
  const { key, target, ctrlKey, altKey, metaKey } = event;
  // A shell gets all keys that aren't shortcuts of the program.
  if (isShell(target)) {
    const isAsking = ASKING.has(resolveShortcut(event, 'terminal.session') ?? '') || isQuit(event);
    return isAsking || resolveShortcut(event, 'terminal.container') ? 'press' : 'text';
  }
  // With Alt, an arrow leads to another folder.
  if (altKey && !isText(target)) return 'press';
  if (MOVES.has(key)) return 'look';
  if (ctrlKey || altKey || metaKey) return 'press';
  // Letters do nothing outside text fields. They may be meant for something that is about to open.
  if (!isText(target)) return key.length === 1 && key !== ' ' ? undefined : 'press';
  // In a field with one line, Enter means that the person has finished.
  if (key === 'Enter' && target instanceof HTMLInputElement) return 'press';
  return key.length === 1 || TEXT_KEYS.has(key) ? 'text' : 'press';
}

/**
 * Whether a key was typed without looking at the dialog that has opened. Its buttons don't need letters:
 * those belong to a text below. Tab, Space or Enter right after them do, too, and would otherwise choose an
 * answer.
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

export const isShell = (target: EventTarget | null) =>
  target instanceof Element && target.closest('.xterm') !== null;

/** Whether letters that are typed here become text. */
export function isText(target: EventTarget | null): boolean {
  const isChoice =
    target instanceof HTMLInputElement && target.matches('[readonly], [type=checkbox], [type=radio]');
  return isEditableTarget(target) && !isChoice;
}
