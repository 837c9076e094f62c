/**
 * The terminal's shortcuts, what they are bound to on each platform, and how a person may change
 * that. The page matches keys against the resolved table and names the actions.
 *
 * A binding is its modifiers in a fixed order and the physical key's code, so that a key press
 * matches it as text whatever the keyboard's layout is.
 */
import type { Platform } from '../types/platform';
import type { SHELL_KEYS_TEXTS } from './texts/shell_keys';

export interface ShortcutAction {
  id: string;
  group: 'window' | 'tab' | 'pane' | 'session' | 'view';
  /** Where the shortcut works: in the whole window, in all tabs of terminals, or in a single terminal. */
  scope: 'window' | 'terminal.container' | 'terminal.session';
  /** False for shortcuts that a terminal can't do without. */
  rebindable: boolean;
  defaults: Record<Platform, string | null>;
}

/**
 * The person's own bindings by action id; null means that the action has none. They may come from other
 * devices, so every value is checked.
 */
export type ShortcutOverrides = Readonly<Record<string, unknown>>;
export type ResolvedShortcuts = Record<string, string | null>;

/** The code of the text that says what a shell does with a key. */
export type ShellUse = keyof typeof SHELL_KEYS_TEXTS;

export type ShortcutRejection =
  | { reason: 'unknown-action' | 'not-rebindable' | 'invalid-key' | 'needs-modifier' }
  | { reason: 'reserved'; use: ShellUse }
  /** `holder` is the action that already has the binding. */
  | { reason: 'conflict'; holder: string };

const SCOPES = {
  window: 'window',
  tab: 'terminal.container',
  pane: 'terminal.container',
  session: 'terminal.session',
  view: 'terminal.session',
} as const;

function action(id: string, standard: string, darwin = standard): ShortcutAction {
  const group = id.slice(0, id.indexOf('.')) as ShortcutAction['group'];
  return {
    id,
    group,
    scope: SCOPES[group],
    rebindable: group !== 'window' && id !== 'session.interrupt',
    defaults: { win32: standard, darwin, linux: standard },
  };
}

/** All actions. If two want the same binding, the earlier one gets it. */
export const SHORTCUT_ACTIONS: readonly ShortcutAction[] = [
  action('window.nextPart', 'ctrl+F6'),
  action('tab.new', 'ctrl+shift+KeyT', 'meta+KeyT'),
  action('tab.rename', 'F2'),
  action('tab.close', 'ctrl+shift+KeyW', 'meta+KeyW'),
  action('tab.next', 'ctrl+Tab', 'meta+shift+BracketRight'),
  action('tab.prev', 'ctrl+shift+Tab', 'meta+shift+BracketLeft'),
  action('tab.last', 'ctrl+shift+Digit9', 'meta+Digit9'),
  action('pane.splitRight', 'ctrl+shift+KeyD', 'meta+KeyD'),
  action('pane.splitDown', 'ctrl+shift+KeyE', 'meta+shift+KeyD'),
  action('pane.focusLeft', 'alt+ArrowLeft', 'alt+meta+ArrowLeft'),
  action('pane.focusRight', 'alt+ArrowRight', 'alt+meta+ArrowRight'),
  action('pane.focusUp', 'alt+ArrowUp', 'alt+meta+ArrowUp'),
  action('pane.focusDown', 'alt+ArrowDown', 'alt+meta+ArrowDown'),
  action('session.copy', 'ctrl+shift+KeyC', 'meta+KeyC'),
  action('session.paste', 'ctrl+KeyV', 'meta+KeyV'),
  action('session.selectAll', 'ctrl+shift+KeyA', 'meta+KeyA'),
  action('session.clear', 'ctrl+shift+KeyL', 'meta+KeyK'),
  action('session.reconnect', 'ctrl+shift+KeyR', 'meta+KeyR'),
  action('session.interrupt', 'ctrl+KeyC'),
  action('view.zoomIn', 'ctrl+shift+Equal', 'meta+Equal'),
  action('view.zoomOut', 'ctrl+shift+Minus', 'meta+Minus'),
  action('view.zoomReset', 'ctrl+shift+Digit0', 'meta+Digit0'),
  action('view.scrollTop', 'ctrl+shift+Home', 'meta+ArrowUp'),
  action('view.scrollBottom', 'ctrl+shift+End', 'meta+ArrowDown'),
];

/** Keys that every program in a terminal relies on. No action can have them. */
export const RESERVED_BINDINGS: Readonly<Record<string, ShellUse>> = {
  'ctrl+KeyC': 'KEY_INTERRUPTS',
  'ctrl+KeyD': 'KEY_ENDS_INPUT',
};

/**
 * Keys that a shell uses itself. An action can have them, and the person is told what the shell then loses.
 */
export const SHADOWED_BINDINGS: Readonly<Record<string, ShellUse>> = {
  'ctrl+KeyV': 'KEY_TYPES_LITERALLY',
  'ctrl+KeyR': 'KEY_SEARCHES_HISTORY',
  'ctrl+KeyA': 'KEY_GOES_TO_START',
  'ctrl+KeyE': 'KEY_GOES_TO_END',
  'ctrl+KeyU': 'KEY_DELETES_TO_START',
  'ctrl+KeyK': 'KEY_DELETES_TO_END',
  'ctrl+KeyW': 'KEY_DELETES_WORD',
  'ctrl+KeyL': 'KEY_CLEARS',
  'ctrl+KeyZ': 'KEY_SUSPENDS',
};

/** Keys that write a character together with Shift alone. No other combination writes that character. */
const SHIFTED_CHARACTER =
  /^shift\+(?:Key[A-Z]|Digit\d|Equal|Minus|BracketLeft|BracketRight|Backslash|Semicolon|Quote|Backquote|Comma|Period|Slash)$/;

export const MODIFIER_ORDER = ['ctrl', 'alt', 'meta', 'shift'] as const;
const MAIN_KEY =
  /^(?:Key[A-Z]|Digit\d|Numpad\d|F(?:[1-9]|1[0-2])|Equal|Minus|BracketLeft|BracketRight|Backslash|Semicolon|Quote|Backquote|Comma|Period|Slash|Arrow(?:Left|Right|Up|Down)|Tab|Enter|Space|Escape|Backspace|Delete|Home|End|PageUp|PageDown|Insert)$/;
/** Keys that can be bound without a modifier, since nobody types text with them. */
const STANDALONE_KEY = /^(?:F\d+|Escape)$/;

/** Writes a binding in its standard form; empty when it is none. */
export function normalize(binding: unknown): string {
  if (typeof binding !== 'string') return '';
  const parts = binding
    .split('+')
    .map((part) => part.trim())
    .filter(Boolean);
  const isModifier = (part: string) => MODIFIER_ORDER.some((modifier) => modifier === part.toLowerCase());
  const held = new Set(parts.filter(isModifier).map((part) => part.toLowerCase()));
  const key = parts.findLast((part) => !isModifier(part));
  return [...MODIFIER_ORDER.filter((modifier) => held.has(modifier)), ...(key ? [key] : [])].join('+');
}

export function findAction(actionId: unknown): ShortcutAction | null {
  return SHORTCUT_ACTIONS.find((one) => one.id === actionId) ?? null;
}

/**
 * Checks whether an action can have a binding, and returns null if it can. A `binding` of null, which takes
 * away the action's binding, is always possible.
 */
export function validate(
  actionId: unknown,
  binding: unknown,
  platform: Platform,
  overrides: ShortcutOverrides,
): ShortcutRejection | null {
  const wanted = findAction(actionId);
  if (!wanted) return { reason: 'unknown-action' };
  if (!wanted.rebindable) return { reason: 'not-rebindable' };
  if (binding === null) return null;
  const normalized = normalize(binding);
  const rejection = checkStructure(normalized);
  if (rejection) return rejection;
  // A key press in a terminal reaches the tabs around it, too. So actions of both scopes can't have the same
  // binding.
  const holder = SHORTCUT_ACTIONS.find(
    (other) => other !== wanted && effectiveBinding(other, platform, overrides) === normalized,
  );
  return holder ? { reason: 'conflict', holder: holder.id } : null;
}

/** The binding of every action. Invalid bindings are replaced by the defaults, and none is given twice. */
export function resolve(platform: Platform, overrides: ShortcutOverrides = {}): ResolvedShortcuts {
  const resolved: ResolvedShortcuts = {};
  const claimed = new Set<string>();
  const claim = (id: string, candidates: (string | null)[]) => {
    const binding = candidates.find((one) => one !== null && !claimed.has(one)) ?? null;
    if (binding !== null) claimed.add(binding);
    resolved[id] = binding;
  };
  // Actions whose binding can't be changed come first, so that no other action takes it.
  for (const { id, rebindable, defaults } of SHORTCUT_ACTIONS) {
    if (!rebindable) claim(id, [defaults[platform]]);
  }
  for (const { id, rebindable, defaults } of SHORTCUT_ACTIONS) {
    if (!rebindable) continue;
    const chosen = Object.hasOwn(overrides, id) ? overrides[id] : undefined;
    const normalized = normalize(chosen);
    if (chosen === null) claim(id, []);
    else claim(id, [checkStructure(normalized) ? null : normalized, defaults[platform]]);
  }
  return resolved;
}

export function getShadowedUse(binding: unknown): ShellUse | null {
  const normalized = normalize(binding);
  if (SHIFTED_CHARACTER.test(normalized)) return 'KEY_TYPES_SHIFTED';
  return useIn(SHADOWED_BINDINGS, normalized);
}

function checkStructure(normalized: string): ShortcutRejection | null {
  const key = normalized.slice(normalized.lastIndexOf('+') + 1);
  if (!MAIN_KEY.test(key)) return { reason: 'invalid-key' };
  if (key === normalized && !STANDALONE_KEY.test(key)) return { reason: 'needs-modifier' };
  const reserved = useIn(RESERVED_BINDINGS, normalized);
  return reserved === null ? null : { reason: 'reserved', use: reserved };
}

function effectiveBinding(
  { id, defaults }: ShortcutAction,
  platform: Platform,
  overrides: ShortcutOverrides,
): string | null {
  if (!Object.hasOwn(overrides, id)) return defaults[platform];
  return overrides[id] === null ? null : normalize(overrides[id]);
}

function useIn(table: Readonly<Record<string, ShellUse>>, binding: string): ShellUse | null {
  return Object.hasOwn(table, binding) ? (table[binding] ?? null) : null;
}
