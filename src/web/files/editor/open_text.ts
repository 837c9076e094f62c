import type { MovedFile } from '../../../types/moved_file';
import type { EditorDocument } from './editor_document';

/**
 * A text that is open in a tab, of whichever machine. Whoever means it holds this object, or knows its document's id:
 * the path changes with the file's, and two texts can come to have the same one.
 */
export interface OpenText {
  readonly document: EditorDocument;
  edit(text: string): void;
  /** What is typed meanwhile is for the next time. */
  save(): unknown;
  /** Takes over what its file holds now, once the person agrees to lose what was typed. */
  reload(): unknown;
  follow(moved: MovedFile): void;
  /** Keeps what was typed for the next time that the program runs, until it is saved. */
  storeDraft(): Promise<unknown>;
  /** It was saved, or nobody wants it any more: what was kept goes, but for what nobody has decided on. */
  giveUp(): Promise<boolean>;
  close(): Promise<void>;
}
