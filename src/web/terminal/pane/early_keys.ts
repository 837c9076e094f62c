/**
 * Keeps what the person types right after they have opened a server. The first terminal after a start takes a
 * moment to load; without this, a command would lose its first letters and run all the same.
 */

/**
 * In milliseconds. If there is no terminal by then, it has failed to load, and the keys go to the page again.
 */
const LIMIT = 10_000;
const TEXTS: Partial<Record<string, string>> = { Enter: '\r', Backspace: '\x7f', Tab: '\t' };

let held = '';
let listening = new AbortController();

/** Keeps all typed text from now on, until `takeKeys` is called or the person clicks. */
export function holdKeys(): void {
  takeKeys();
  listening = new AbortController();
  const { signal } = listening;
  window.addEventListener('keydown', hold, { capture: true, signal });
  window.addEventListener('pointerdown', takeKeys, { capture: true, signal });
  const timer = setTimeout(takeKeys, LIMIT);
  signal.addEventListener('abort', () => clearTimeout(timer));
}

/** Returns the text that was typed, and gives the keys back to the page. */
export function takeKeys(): string {
  const text = held;
  held = '';
  listening.abort();
  return text;
}

function hold(event: KeyboardEvent): void {
  const { key, ctrlKey, altKey, metaKey, isComposing } = event;
  const text = key.length === 1 ? key : TEXTS[key];
  if (text === undefined || ctrlKey || altKey || metaKey || isComposing) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  held += text;
}
