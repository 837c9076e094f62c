import type { Terminal } from '@xterm/xterm';
import { INPUT_METHOD_KEY } from '../../widgets/key_events';

/**
 * Sends what an input method gives, dictated words and chosen emoji. The emulator would look for all of that in its
 * field a turn later, when on a busy machine the next keys have come, too, or the text hasn't yet: characters were
 * lost, doubled or out of order. So it never finds any there.
 */
export function takeInsertedText(emulator: Terminal, element: HTMLElement): void {
  const { textarea } = emulator;
  if (!textarea) return;
  /** What comes into the field next is a key's, which the emulator sends by itself. */
  let isSent = false;
  /** A composed text that has yet to be sent. It is dropped when the field loses the keys. */
  let composed = '';
  /** Compositions that have ended, and that the emulator has yet to look for. */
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
  // After a composition it can come without the key's first event.
  listen('keypress', (event) => {
    send();
    // Only a screen reader needs it in the field. To put it there keeps the browser longer than all else about a key.
    isSent = emulator.options.screenReaderMode === true;
    if (!isSent) event.preventDefault();
  });
  listen('blur', () => {
    composed = '';
  });
  listen('compositionstart', send);
  // Behind the emulator's own listener, so that its timer ends first.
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
    // A screen reader says what has come into the field.
    if (expected > 0 || !emulator.options.screenReaderMode) textarea.value = '';
  });
}
