import type { Terminal } from '@xterm/xterm';

/** Near the right edge, what an input method puts together stands over the line's end and not beyond it. */
export function keepCompositionInSight(emulator: Terminal, element: HTMLElement): void {
  const { textarea, element: whole } = emulator;
  const view = whole?.querySelector<HTMLElement>('.composition-view');
  if (!textarea || !view) return;
  // The emulator has just put both in their place.
  element.addEventListener('compositionupdate', () => {
    view.style.translate = '';
    const beyond = view.getBoundingClientRect().right - element.getBoundingClientRect().right;
    const translate = beyond > 0 ? `${-Math.ceil(beyond)}px` : '';
    for (const one of [view, textarea]) one.style.translate = translate;
  });
}
