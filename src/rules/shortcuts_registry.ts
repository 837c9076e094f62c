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
  /** The element whose key presses it takes: the window, that of all tabs, or one session's pane. */
  scope: 'window' | 'terminal.container' | 'terminal.session';
  /** False for what a terminal cannot do without. */
  rebindable: boolean;
  defaults: Record<Platform, string | null>;
}

/** Action ids and their bindings; null is unbound. Comes from other devices too, so nothing in it is trusted. */
export type ShortcutOverrides = Readonly<Record<string, unknown>>;
export type ResolvedShortcuts = Record<string, string | null>;

/** What a shell does with a binding: the code of a text. */
export type ShellUse = keyof typeof SHELL_KEYS_TEXTS;

export type ShortcutRejection =
  | { reason: 'unknown-action' | 'not-rebindable' | 'invalid-key' | 'needs-modifier' }
  | { reason: 'reserved'; use: ShellUse }
  /** The action that has the binding. */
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

/** Of two actions that want one binding, the earlier has it. */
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

/** What every terminal program relies on; no action may take them. */
export const RESERVED_BINDINGS: Readonly<Record<string, ShellUse>> = {
  'ctrl+KeyC': 'KEY_INTERRUPTS',
  'ctrl+KeyD': 'KEY_ENDS_INPUT',
};

/** What a shell does with them; an action may take them, and the person is told what it costs. */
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

/** With Shift alone these write a character, which only this combination can. */
const SHIFTED_CHARACTER =
  /^shift\+(?:Key[A-Z]|Digit\d|Equal|Minus|BracketLeft|BracketRight|Backslash|Semicolon|Quote|Backquote|Comma|Period|Slash)$/;

export const MODIFIER_ORDER = ['ctrl', 'alt', 'meta', 'shift'] as const;
const MAIN_KEY =
  /^(?:Key[A-Z]|Digit\d|Numpad\d|F(?:[1-9]|1[0-2])|Equal|Minus|BracketLeft|BracketRight|Backslash|Semicolon|Quote|Backquote|Comma|Period|Slash|Arrow(?:Left|Right|Up|Down)|Tab|Enter|Space|Escape|Backspace|Delete|Home|End|PageUp|PageDown|Insert)$/;
/** Nobody types with these. */
const STANDALONE_KEY = /^(?:F\d+|Escape)$/;

/** The one spelling of a binding; the empty text for what is none. */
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

/** Null when the action may have the binding; null as the binding takes its binding away. */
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
  // A key press reaches a session's pane and the tabs around it, so both scopes share all bindings.
  const holder = SHORTCUT_ACTIONS.find(
    (other) => other !== wanted && effectiveBinding(other, platform, overrides) === normalized,
  );
  return holder ? { reason: 'conflict', holder: holder.id } : null;
}

/** The binding of every action. It repairs whatever it is given, and no binding stands twice in it. */
export function resolve(platform: Platform, overrides: ShortcutOverrides = {}): ResolvedShortcuts {
  const resolved: ResolvedShortcuts = {};
  const claimed = new Set<string>();
  const claim = (id: string, candidates: (string | null)[]) => {
    const binding = candidates.find((one) => one !== null && !claimed.has(one)) ?? null;
    if (binding !== null) claimed.add(binding);
    resolved[id] = binding;
  };
  // What cannot be changed comes first, so that nothing takes its binding.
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
