/**
 * Takes the browser's own habits out of the window: its keys, its menu, its zoom, and what it does
 * with links and files that nothing on the page wants. The page always comes first: what it has
 * handled, by `preventDefault`, is left alone. A key whose event it only stops is its own as well:
 * the browser makes nothing more of that one, and neither does the program.
 */

/** With Ctrl or Command these act on the text under the cursor, not on the browser. */
const EDITING_KEYS = new Set([
  ...['a', 'c', 'v', 'x', 'y', 'z', 'backspace', 'delete', 'insert', 'enter'],
  ...['arrowleft', 'arrowright', 'arrowup', 'arrowdown', 'home', 'end'],
]);
/** With Shift as well, most of the others are the browser's: its developer tools, its history. */
const EDITING_KEYS_WITH_SHIFT = new Set([
  'v',
  'z',
  'arrowleft',
  'arrowright',
  'arrowup',
  'arrowdown',
  'home',
  'end',
]);
/** Beside every text the browser would undo what was typed last, wherever that stands, and take the keys there. */
const UNDO_KEYS = new Set(['y', 'z']);

export interface Habits {
  accelerators: string[];
  runAccelerator(accelerator: string): void;
  openOutside(address: string): void;
  /** The browser is about to paste by itself. */
  paste(): void;
}

export function replaceBrowserHabits({ accelerators, runAccelerator, openOutside, paste }: Habits): void {
  afterPage('keydown', (event) => {
    if (isPaste(event)) paste();
    const accelerator = event.cancelBubble
      ? undefined
      : accelerators.find((one) => matchesAccelerator(event, one));
    if (accelerator) runAccelerator(accelerator);
    if (isCopy(event)) document.execCommand('copy');
    if (accelerator || isBrowserKey(event)) event.preventDefault();
  });
  afterPage('contextmenu', (event) => event.preventDefault());
  // Always there: the browser asks only those who listened before the wheel turned.
  addEventListener('wheel', refuseZoom, { passive: false });
  // The middle button pastes what is selected; behind it are the mouse's own back and forward buttons.
  afterPage('mouseup', (event) => {
    if (event.button === 1) paste();
    if (event.button > 2) event.preventDefault();
  });
  afterPage('dragover', refuseDrop);
  afterPage('drop', refuseDrop);
  openLinksOutside(openOutside);
}

/** Listens behind every listener of the page, however late that one came, and behind the one that stops the event. */
export function afterPage<K extends keyof WindowEventMap>(
  type: K,
  act: (event: WindowEventMap[K]) => void,
): void {
  const last = (event: WindowEventMap[K]) => {
    if (!event.defaultPrevented) act(event);
  };
  const follow = (event: WindowEventMap[K]) => {
    removeEventListener(type, last);
    addEventListener(type, last);
    for (const name of ['stopPropagation', 'stopImmediatePropagation'] as const) {
      const stop = event[name].bind(event);
      event[name] = () => {
        stop();
        // Once this listener is through, which may still take the event by `preventDefault`.
        queueMicrotask(() => last(event));
      };
    }
  };
  addEventListener(type, follow, { capture: true });
}

function refuseZoom(event: WheelEvent): void {
  if (event.ctrlKey) event.preventDefault();
}

function matchesAccelerator(event: KeyboardEvent, accelerator: string): boolean {
  const parts = accelerator.toLowerCase().split('+');
  const key = parts.pop();
  return (
    event.key.toLowerCase() === key &&
    event.ctrlKey === parts.includes('ctrl') &&
    event.metaKey === parts.includes('command') &&
    event.shiftKey === parts.includes('shift') &&
    event.altKey === parts.includes('alt')
  );
}

/** Whoever works in terminals copies with Shift; elsewhere the browser would inspect its page. */
function isCopy(event: KeyboardEvent): boolean {
  return (event.ctrlKey || event.metaKey) && event.shiftKey && event.key.toLowerCase() === 'c';
}

function isPaste(event: KeyboardEvent): boolean {
  const isPrimary = (event.ctrlKey || event.metaKey) && !event.altKey;
  return isPrimary ? event.key.toLowerCase() === 'v' : event.shiftKey && event.key === 'Insert';
}

export function isBrowserKey(event: KeyboardEvent): boolean {
  // On many keyboards AltGr, which reports itself as Ctrl and Alt, writes ordinary characters.
  if (event.getModifierState('AltGraph')) return false;
  const key = event.key.toLowerCase();
  if ((event.ctrlKey || event.metaKey) && UNDO_KEYS.has(key) && !isInText(event.target)) return true;
  if (event.ctrlKey || event.metaKey)
    return !(event.shiftKey ? EDITING_KEYS_WITH_SHIFT : EDITING_KEYS).has(key);
  // Shift+F10 asks for the menu of what has the focus, which is the page's own.
  if (event.shiftKey && key === 'f10') return false;
  // Shift+Escape is the browser's task manager.
  return (
    event.altKey || /^f\d+$/.test(key) || key.startsWith('browser') || (event.shiftKey && key === 'escape')
  );
}

/** A file that is dropped beside every drop zone would open in the page's place. Text may go into a field. */
function refuseDrop(event: DragEvent): void {
  const isText = !event.dataTransfer?.types.includes('Files');
  if (isText && isInText(event.target)) return;
  event.preventDefault();
  if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
}

function isInText(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('input, textarea, [contenteditable]') !== null;
}

export function linkUnder({ target }: MouseEvent): HTMLAnchorElement | null {
  return target instanceof Element ? target.closest<HTMLAnchorElement>('a[href]') : null;
}

/** How people ask a browser to open a link beside the page. */
export function wantsWindow({ button, ctrlKey, shiftKey, metaKey }: MouseEvent): boolean {
  return button === 1 || ctrlKey || shiftKey || metaKey;
}

/** The window shows this program and nothing else; every other address belongs to the system's browser. */
function openLinksOutside(openOutside: (address: string) => void): void {
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    if (new URL(url).origin === location.origin || !event.cancelable) return;
    event.preventDefault();
    openOutside(url);
  });
  const openNewWindowOutside = (event: MouseEvent) => {
    const link = linkUnder(event);
    if (!link || !(wantsWindow(event) || (link.target && link.target !== '_self'))) return;
    event.preventDefault();
    openOutside(link.href);
  };
  afterPage('click', openNewWindowOutside);
  afterPage('auxclick', openNewWindowOutside);
  window.open = (address) => {
    if (address) openOutside(new URL(address, location.href).href);
    return null;
  };
}
