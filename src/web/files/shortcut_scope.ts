import { isEditableTarget, isImeComposing } from '../widgets/key_events';

const MODIFIERS = [
  ['ctrlKey', 'ctrl'],
  ['altKey', 'alt'],
  ['metaKey', 'meta'],
  ['shiftKey', 'shift'],
] as const;

/**
 * The text for a key, such as "ctrl+c". Letters go by their key's place, so that every keyboard layout has
 * the same shortcuts.
 */
function keyText(event: KeyboardEvent): string {
  const [, letter] = /^Key([A-Z])$/.exec(event.code) ?? [];
  const held = MODIFIERS.filter(([modifier]) => event[modifier]).map(([, name]) => name);
  return [...held, letter ?? event.key].join('+').toLowerCase();
}

/**
 * The keyboard shortcuts of one pane. They work while the focus is inside it, and never while text is typed.
 */
export class ShortcutScope {
  private readonly handlers = new Map<string, () => void>();
  private readonly ended = new AbortController();
  private enabled = true;

  constructor(private readonly element: HTMLElement) {
    const { signal } = this.ended;
    element.addEventListener('keydown', (event) => this.handle(event), { capture: true, signal });
  }

  /** `key` is a text such as `keyText` gives. A second handler for a key replaces the first. */
  register(key: string, handler: () => void): void {
    this.handlers.set(key.toLowerCase(), handler);
  }

  unregister(key: string): void {
    this.handlers.delete(key.toLowerCase());
  }

  enable(): void {
    this.enabled = true;
  }

  disable(): void {
    this.enabled = false;
  }

  destroy(): void {
    this.ended.abort();
    this.handlers.clear();
  }

  private handle(event: KeyboardEvent): void {
    if (!this.enabled || event.defaultPrevented || event.repeat) return;
    if (isImeComposing(event) || isEditableTarget(event.target) || !this.element.checkVisibility()) return;
    const handler = this.handlers.get(keyText(event));
    if (!handler) return;
    event.preventDefault();
    event.stopPropagation();
    handler();
  }
}
