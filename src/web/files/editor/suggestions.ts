import type { Ace } from 'ace-builds';

interface Completer {
  /** Whether the list has opened by itself. */
  autoShown: boolean;
  /** Whether the list is open. */
  activated: boolean;
  keyboardHandler: { handleKeyboard(data: unknown, modifiers: number, key: string, code: number): unknown };
  showPopup(editor: Ace.Editor, options?: unknown): void;
}

/**
 * The list of words opens by itself behind what is typed. It then takes no key but Escape: all others are meant
 * for the text, until the person asks for the list.
 */
export function tameSuggestions(editor: Ace.Editor): void {
  const completer = editor.completer as unknown as Completer;
  const { keyboardHandler, showPopup } = completer;
  const { handleKeyboard } = keyboardHandler;
  keyboardHandler.handleKeyboard = (...pressed) => {
    const [, , key] = pressed;
    return completer.autoShown && key !== 'esc' ? undefined : handleKeyboard.apply(keyboardHandler, pressed);
  };
  Object.defineProperty(completer, 'autoSelect', { get: () => !completer.autoShown, set: () => {} });

  let isAsked = false;
  completer.showPopup = (...given) => {
    // The list that was to open by itself comes a moment after the last key, and the person may have asked for
    // it meanwhile.
    if (completer.autoShown && completer.activated && isAsked) {
      completer.autoShown = false;
      return;
    }
    isAsked = !completer.autoShown;
    // The person may also have gone elsewhere. The list would then cover whatever is there, and stay.
    if (editor.isFocused()) showPopup.apply(completer, given);
  };
}
