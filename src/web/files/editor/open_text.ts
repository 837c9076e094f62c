import type { MovedFile } from '../../../types/moved_file';
import type { EditorDocument } from './editor_document';

/**
 * A text that is open in a tab, from this machine or a server. Refer to it by this object or its document's
 * id, never by its path: the path changes when the file moves, and two texts can get the same one.
 */
export interface OpenText {
  readonly document: EditorDocument;
  edit(text: string): void;
  /** Saves the text as it is now. What is typed while that runs needs another save. */
  save(): unknown;
  /** Loads what the file holds now, once the person agrees to lose what was typed. */
  reload(): unknown;
  /**
   * Takes over what others have written to the file since. A text in which the person has typed, or may want
   * to restore a draft, stays as it is.
   */
  catchUp(): unknown;
  follow(moved: MovedFile): void;
  /** Stores what was typed until it is saved, so that it is there when the program starts again. */
  storeDraft(): Promise<unknown>;
  /**
   * Deletes the draft, because the text was saved or nobody wants it any more. An older draft that the person
   * hasn't decided on stays.
   */
  giveUp(): Promise<boolean>;
  close(): Promise<void>;
}
