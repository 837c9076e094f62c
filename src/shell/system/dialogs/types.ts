import type { OpenDialog, SaveDialog } from '../../types';

export interface Message {
  title: string;
  text: string;
  button: string;
}

export interface Question {
  title: string;
  text: string;
  yes: string;
  no: string;
}

/** One way to put a dialog on the screen. Whoever closes it without an answer has said no or chosen nothing. */
export interface Dialogs {
  tell(message: Message): Promise<void>;
  ask(question: Question): Promise<boolean>;
  /**
   * `parent` is the window that the dialog stands before, as `SystemWindow` names it; the signal takes the
   * dialog away.
   */
  open(dialog: OpenDialog, parent: string, signal?: AbortSignal): Promise<string[]>;
  save(dialog: SaveDialog, parent: string, signal?: AbortSignal): Promise<string[]>;
}
