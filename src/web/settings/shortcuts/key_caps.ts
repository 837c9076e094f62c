/**
 * Turns a binding into the labels of its keys, in the same order. Each part is looked up among the
 * platform's modifiers, then among the named keys, and otherwise keeps its own name.
 */
const STANDARD_MODIFIERS: Record<string, string> = { ctrl: 'Ctrl', alt: 'Alt', shift: 'Shift', meta: 'Win' };
const MODIFIERS: Record<string, Record<string, string>> = {
  linux: { ...STANDARD_MODIFIERS, meta: 'Super' },
  darwin: { ctrl: '⌃', alt: '⌥', shift: '⇧', meta: '⌘' },
};

const KEYS: Record<string, string> = {
  Equal: '=',
  Minus: '−',
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Backquote: '`',
  Comma: ',',
  Period: '.',
  Slash: '/',
  ArrowLeft: '←',
  ArrowRight: '→',
  ArrowUp: '↑',
  ArrowDown: '↓',
  Escape: 'Esc',
  PageUp: 'PgUp',
  PageDown: 'PgDn',
  Delete: 'Del',
};

/** The labels on the keys of a shortcut, one text for each key. */
export function keyCaps(binding: string, platform: string): string[] {
  const modifiers = MODIFIERS[platform] ?? STANDARD_MODIFIERS;
  // A prefix is cut only before a single last letter or digit: `KeyT` becomes `T`, while `F12`
  // stays whole.
  return binding
    .split('+')
    .map(
      (part) =>
        modifiers[part] ?? KEYS[part] ?? part.replace(/^(?:Key(?=[A-Z]$)|(?:Digit|Numpad)(?=\d$))/, ''),
    );
}
