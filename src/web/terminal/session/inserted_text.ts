import type { Terminal } from '@xterm/xterm';
import { INPUT_METHOD_KEY } from '../../widgets/key_events';

/**
 * Sends text that comes from an input method, from dictation or from a choice of emoji. The emulator would
 * look for it in its text field one turn later. On a busy machine, the next keys have come by then, or the
 * text hasn't yet, and characters were lost, doubled or out of order. So the field is emptied before the
 * emulator looks.
 */
export function takeInsertedText(emulator: Terminal, element: HTMLElement): void {
  const { textarea } = emulator;
  if (!textarea) return;
  /** The next text in the field comes from a key that the emulator sends by itself. */
  let isSent = false;
  /** A composed text that has yet to be sent. It is dropped when the field loses the keys. */
  let composed = '';
  /** The number of ended compositions for which the emulator has yet to look into the field. */
  let expected = 0;

  const send = () => {
    const text = composed;
    composed = '';
    if (text) emulator.input(text);
  };
  const listen = <Name extends keyof HTMLElementEventMap>(
    name: Name,
    listener: (event: HTMLElementEventMap[Name]) => void,
  ) => element.addEventListener(name, listener, { capture: true });

  listen('keydown', ({ keyCode, isComposing }) => {
    send();
    isSent = false;
    if (keyCode === INPUT_METHOD_KEY && !isComposing) textarea.value = '';
  });
  // After a composition, this event can come without a `keydown` before it.
  listen('keypress', (event) => {
    send();
    // Only a screen reader needs the character in the field. To put it there takes the browser longer than
    // everything else about a key.
    isSent = emulator.options.screenReaderMode === true;
    if (!isSent) event.preventDefault();
  });
  listen('blur', () => {
    composed = '';
  });
  listen('compositionstart', send);
  // This listener runs after the emulator's own, so that the emulator's timer ends first.
  element.addEventListener('compositionend', ({ data }) => {
    composed = data;
    textarea.value = '';
    expected += 1;
    setTimeout(() => {
      send();
      expected -= 1;
    });
  });
  listen('input', (event) => {
    if (!(event instanceof InputEvent) || event.inputType !== 'insertText' || !event.data) return;
    event.stopPropagation();
    if (!isSent) {
      send();
      emulator.input(event.data);
    }
    isSent = false;
    // A screen reader reads out what has come into the field, so the text stays there for it.
    if (expected > 0 || !emulator.options.screenReaderMode) textarea.value = '';
  });
}
