/**
 * Keeps what the person types right after they have opened a server or the agent, which take a moment to load after
 * a start. Without this, a command would lose its first letters and run all the same, and a task for the agent would
 * run in the shell behind it.
 */

type Reader = 'terminal' | 'agent';

/**
 * In milliseconds. If nothing has taken the keys by then, it has failed to load, and they go to the page again.
 */
const LIMIT = 10_000;
const TEXTS: Partial<Record<string, string>> = { Enter: '\r', Backspace: '\x7f', Tab: '\t' };

let held = '';
let heldFor: Reader | undefined;
let listening = new AbortController();

/** Keeps all typed text from now on, until `takeKeys` is called for the same reader or the person clicks. */
export function holdKeys(reader: Reader): void {
  giveUp();
  heldFor = reader;
  listening = new AbortController();
  const { signal } = listening;
  window.addEventListener('keydown', hold, { capture: true, signal });
  window.addEventListener('pointerdown', giveUp, { capture: true, signal });
  const timer = setTimeout(giveUp, LIMIT);
  signal.addEventListener('abort', () => clearTimeout(timer));
}

/** Returns the text that was typed for this reader, and gives the keys back to the page. */
export function takeKeys(reader: Reader): string {
  if (heldFor !== reader) return '';
  const text = held;
  giveUp();
  return text;
}

function giveUp(): void {
  held = '';
  heldFor = undefined;
  listening.abort();
}

/** What a key types into a terminal; undefined for keys that type nothing. */
export function typedBy({ key, ctrlKey, altKey, metaKey, isComposing }: KeyboardEvent): string | undefined {
  if (ctrlKey || altKey || metaKey || isComposing) return undefined;
  return key.length === 1 ? key : TEXTS[key];
}

function hold(event: KeyboardEvent): void {
  const text = typedBy(event);
  if (text === undefined) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  held += text;
}
