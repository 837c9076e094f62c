/**
 * The person types for a server as soon as they have opened it, but the first terminal after a start takes a moment to
 * be there: its keys wait here, or a command would lose its first letters and run all the same.
 */

/** In milliseconds. A terminal that isn't there by then has failed. */
const LIMIT = 10_000;
const TEXTS: Partial<Record<string, string>> = { Enter: '\r', Backspace: '\x7f', Tab: '\t' };

let held = '';
let listening = new AbortController();

/** From now on, until `takeKeys` or a click. */
export function holdKeys(): void {
  takeKeys();
  listening = new AbortController();
  const { signal } = listening;
  window.addEventListener('keydown', hold, { capture: true, signal });
  window.addEventListener('pointerdown', takeKeys, { capture: true, signal });
  const timer = setTimeout(takeKeys, LIMIT);
  signal.addEventListener('abort', () => clearTimeout(timer));
}

/** Gives what was typed, and leaves the keys to the page again. */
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
