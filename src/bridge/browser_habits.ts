/**
 * Switches off what the browser does by itself: its keys, its menu, its zoom, and what it does with links and
 * files that nothing on the page handles. The page always comes first: an event that it has handled with
 * `preventDefault` is left alone. A key event that the page only stops is its own as well: neither the
 * browser nor the program does anything more with it.
 */

/** With Ctrl or Command these keys act on the text under the cursor, not on the browser. */
const EDITING_KEYS = new Set([
  ...['a', 'c', 'v', 'x', 'y', 'z', 'backspace', 'delete', 'insert', 'enter'],
  ...['arrowleft', 'arrowright', 'arrowup', 'arrowdown', 'home', 'end'],
]);
/**
 * The keys that still edit text when Shift is pressed too. Most others then belong to the browser, for
 * example its developer tools and its history.
 */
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
/**
 * When no text field has the focus, the browser would undo the last typing in any of them, and move the focus
 * there.
 */
const UNDO_KEYS = new Set(['y', 'z']);

export interface Habits {
  accelerators: string[];
  runAccelerator(accelerator: string): void;
  openOutside(address: string): void;
  /** Called when the browser is about to paste by itself. */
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
  // This listener is always there, since the browser only asks those that were added before the wheel turned.
  addEventListener('wheel', refuseZoom, { passive: false });
  // The middle button pastes the selected text. Higher numbers are the mouse's back and forward buttons.
  afterPage('mouseup', (event) => {
    if (event.button === 1) paste();
    if (event.button > 2) event.preventDefault();
  });
  afterPage('dragover', refuseDrop);
  afterPage('drop', refuseDrop);
  openLinksOutside(openOutside);
}

/**
 * Adds a listener that runs after all listeners of the page, even those that are added later or stop the
 * event.
 */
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
        // Runs after this listener, which may still handle the event with `preventDefault`.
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

/** People who work in terminals copy with Shift. In other places the browser would open its inspector. */
function isCopy(event: KeyboardEvent): boolean {
  return (event.ctrlKey || event.metaKey) && event.shiftKey && event.key.toLowerCase() === 'c';
}

function isPaste(event: KeyboardEvent): boolean {
  const isPrimary = (event.ctrlKey || event.metaKey) && !event.altKey;
  return isPrimary ? event.key.toLowerCase() === 'v' : event.shiftKey && event.key === 'Insert';
}

export function isBrowserKey(event: KeyboardEvent): boolean {
  // AltGr reports itself as Ctrl and Alt. On many keyboards it writes ordinary characters.
  if (event.getModifierState('AltGraph')) return false;
  const key = event.key.toLowerCase();
  if ((event.ctrlKey || event.metaKey) && UNDO_KEYS.has(key) && !isInText(event.target)) return true;
  if (event.ctrlKey || event.metaKey)
    return !(event.shiftKey ? EDITING_KEYS_WITH_SHIFT : EDITING_KEYS).has(key);
  // Shift+F10 opens the menu of the focused element, and that is the page's own.
  if (event.shiftKey && key === 'f10') return false;
  // Shift+Escape opens the browser's task manager.
  return (
    event.altKey || /^f\d+$/.test(key) || key.startsWith('browser') || (event.shiftKey && key === 'escape')
  );
}

/**
 * A file that is dropped outside of all drop zones would replace the page. Text may be dropped into a field.
 */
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

/** Whether the click asks the browser to open the link in a new window. */
export function wantsWindow({ button, ctrlKey, shiftKey, metaKey }: MouseEvent): boolean {
  return button === 1 || ctrlKey || shiftKey || metaKey;
}

/** The window only shows this program. Links to any other address open in the system's browser. */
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
