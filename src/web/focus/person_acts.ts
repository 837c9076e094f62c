import { useEventListener } from '@vueuse/core';
import { resolveShortcut } from '../shortcut_resolver';
import { isEditableTarget } from '../widgets/key_events';
import { noteAct, noteIdlePress, type PersonAct } from './awaited';
import { GLANCE } from './glance';

/** By these keys a person looks for something, and asks for nothing yet. */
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
/** These keys change a text as letters do. */
const TEXT_KEYS = new Set(['Enter', 'Backspace', 'Delete', 'Process', 'Dead', 'Unidentified']);

/** Shortcuts that a terminal may answer by a question. */
const ASKING = new Set(['session.paste', 'session.reconnect']);
/** Quitting is the one shortcut of the program's menu. */
const isQuit = ({ code, ctrlKey, metaKey }: KeyboardEvent) => code === 'KeyQ' && (ctrlKey || metaKey);

/** When letters were last typed into a dialog whose buttons had the keys. */
let blindAt = Number.NEGATIVE_INFINITY;

/** For the page's frame: each key and click tells what the person does, and letters answer no dialog. */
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

/** Undefined for a key that does nothing where it is pressed. */
function actOf(event: KeyboardEvent): PersonAct | undefined {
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
