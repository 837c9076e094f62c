import type { Terminal } from '@xterm/xterm';

/**
 * Keeps text that an input method is composing within the terminal: near the right edge, it is drawn over the
 * end of the line instead of beyond it.
 */
export function keepCompositionInSight(emulator: Terminal, element: HTMLElement): void {
  const { textarea, element: whole } = emulator;
  const view = whole?.querySelector<HTMLElement>('.composition-view');
  if (!textarea || !view) return;
  // The emulator's own listener runs first, and has just placed both elements.
  element.addEventListener('compositionupdate', () => {
    view.style.translate = '';
    const beyond = view.getBoundingClientRect().right - element.getBoundingClientRect().right;
    const translate = beyond > 0 ? `${-Math.ceil(beyond)}px` : '';
    for (const one of [view, textarea]) one.style.translate = translate;
  });
}
