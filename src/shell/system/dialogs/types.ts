import type { OpenDialog, SaveDialog } from '../../types';

export interface Message {
  title: string;
  text: string;
  button: string;
}

/** A way to show dialogs. If the person closes a dialog without an answer, nothing was chosen. */
export interface Dialogs {
  tell(message: Message): Promise<void>;
  /**
   * `parent` is the window in front of which the dialog is shown, as `SystemWindow.handle` names it. The
   * signal closes the dialog.
   */
  open(dialog: OpenDialog, parent: string, signal?: AbortSignal): Promise<string[]>;
  save(dialog: SaveDialog, parent: string, signal?: AbortSignal): Promise<string[]>;
}
