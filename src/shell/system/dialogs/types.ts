import type { OpenDialog, SaveDialog } from '../../types';

export interface Message {
  title: string;
  text: string;
  button: string;
}

/** One way to put a dialog on the screen. Whoever closes it without an answer has chosen nothing. */
export interface Dialogs {
  tell(message: Message): Promise<void>;
  /**
   * `parent` is the window that the dialog stands before, as `SystemWindow` names it; the signal takes the
   * dialog away.
   */
  open(dialog: OpenDialog, parent: string, signal?: AbortSignal): Promise<string[]>;
  save(dialog: SaveDialog, parent: string, signal?: AbortSignal): Promise<string[]>;
}
