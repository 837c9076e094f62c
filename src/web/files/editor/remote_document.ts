import type { ServerTextDraft } from '../../../types/server_text';
import type { TextEncoding } from '../../../types/text_encoding';
import { EditorDocument } from './editor_document';

/** The text as the editor needs it, where every line ends with LF. */
export const withPlainLines = (text: string) => text.replaceAll('\r\n', '\n');

/** A text on a server that is being edited. Its place is the server and login that it was loaded from. */
export class RemoteDocument extends EditorDocument {
  /** The text that the server has; null from the beginning of a save until it has worked. */
  saved: string | null = '';
  encoding: TextEncoding = 'utf-8';
  /** Every line of the file ends with CR and LF. */
  hasCrLf = false;
  loading = false;
  saving = false;
  /** The person has asked for another save while one was running. */
  isSavedAgain = false;
  saveFailure = '';
  /** The server doesn't answer a save, and the person may give up the save with its text. */
  isOverdue = false;
  failed = false;
  /** Saving the text would damage the file. */
  isProtected = false;
  /** What the file may hold if nobody else has written to it. Empty where the file could not be read. */
  loaded: string[] = [];
  /** Why a save would undo somebody else's change, until the person has chosen what to do. */
  conflict: 'changed' | 'gone' | 'otherServer' | '' = '';
  /** A draft that was never saved before the program ended, until the person has decided on it. */
  recovery: ServerTextDraft | null = null;
  /** The error code when the draft could not be stored; otherwise empty. */
  draftError = '';

  constructor(path: string) {
    super(path, '');
  }

  get dirty(): boolean {
    return this.content !== this.saved;
  }

  get isBusy(): boolean {
    return this.saving && !this.isOverdue;
  }

  get readOnly(): boolean {
    return this.isProtected || this.isLeaving || this.recovery !== null;
  }

  /** The text with the line ends of its file. */
  get text(): string {
    return this.withOwnLines(this.content);
  }

  /** Gives a text from the editor the line ends of the file. */
  withOwnLines(content: string): string {
    return this.hasCrLf ? content.replaceAll('\n', '\r\n') : content;
  }

  /** Replaces the text with what the file holds. */
  take(text: string): void {
    // A file that ends its lines in different ways keeps them as they are, and new ones get an LF.
    this.hasCrLf = text.includes('\r\n') && !/\r(?!\n)|(?<!\r)\n/.test(text);
    this.content = this.saved = this.hasCrLf ? withPlainLines(text) : text;
    this.loaded = [text];
    this.conflict = '';
    this.saveFailure = '';
  }
}
