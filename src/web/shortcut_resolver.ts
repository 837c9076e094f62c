import { MODIFIER_ORDER, type ShortcutAction } from '../rules/shortcuts_registry';
import { readAgain } from './read_again';

type Answer = Extract<Awaited<ReturnType<typeof window.settings.getShortcuts>>, { ok: true }>;
/** All actions, their present shortcuts, and what the person has changed. */
export type Shortcuts = Answer['data'];
export type ShortcutScope = ShortcutAction['scope'];
type KeyPress = Pick<KeyboardEvent, 'code' | 'ctrlKey' | 'altKey' | 'metaKey' | 'shiftKey'>;

const MODIFIER_CODE = /^(?:Control|Alt|Meta|Shift)(?:Left|Right)$/;

let snapshot: Shortcuts | undefined;
let actionByCombination = new Map<string, ShortcutAction>();

/** Reads the shortcuts again. If that fails, the present ones stay in force. */
export const reloadShortcuts = readAgain(async () => {
  const answer = await window.settings.getShortcuts();
  // Without an answer, all keys keep their meaning.
  if (answer.ok && answer.data) take(answer.data);
  return snapshot;
});

let first: Promise<unknown> | undefined;

/** Reads the shortcuts once for the page, and again only if that has failed. */
export async function loadShortcuts(): Promise<void> {
  if (!snapshot) first ??= reloadShortcuts();
  await first;
  first = undefined;
}

function take(next: Shortcuts): void {
  snapshot = next;
  actionByCombination = new Map();
  for (const [id, combination] of Object.entries(next.resolved)) {
    const action = next.registry.find((one) => one.id === id);
    if (combination && action) actionByCombination.set(combination, action);
  }
}

/** A key press in the format of a shortcut; empty for a modifier alone. */
export function shortcutCombination(event: KeyPress): string {
  if (MODIFIER_CODE.test(event.code)) return '';
  const held = { ctrl: event.ctrlKey, alt: event.altKey, meta: event.metaKey, shift: event.shiftKey };
  return [...MODIFIER_ORDER.filter((modifier) => held[modifier]), event.code].join('+');
}

/** The id of the action for a key press in a scope; empty if there is none. */
export function resolveShortcut(event: KeyPress, scope: ShortcutScope): string {
  const action = actionByCombination.get(shortcutCombination(event));
  if (!action && scope === 'terminal.session' && isBrowserPaste(event)) return 'session.paste';
  return action?.scope === scope ? action.id : '';
}

/**
 * Keys with which the browser itself would paste. The whole page would then wait for the program from which
 * the text was copied.
 */
function isBrowserPaste({ code, ctrlKey, shiftKey, altKey, metaKey }: KeyPress): boolean {
  return shiftKey && !altKey && !metaKey && code === (ctrlKey ? 'KeyV' : 'Insert');
}
