import { movedPath } from '../../../rules/moved_path';
import type { MovedFile } from '../../../types/moved_file';

/** Counts how often any text was opened or moved. */
let arrivals = 0;

/** What is known of a text that is open in a tab. */
export abstract class EditorDocument {
  readonly id: string = crypto.randomUUID();
  /** The text in the editor. Every line ends with LF; any other control character belongs to its line. */
  content = '';
  /** The text is about to be closed, and the person has been asked about it. */
  isLeaving = false;
  /** Where to move the cursor, counted from 1. Each `requestId` does so once. */
  location: { requestId: string; line: number; column: number } | undefined = undefined;
  /** Why the text could not be loaded; empty where no reason is known. */
  failure = '';
  /**
   * Where two texts have the same path, the file belongs to the one with the higher number, which replaced
   * the other's.
   */
  arrival = ++arrivals;

  constructor(
    /** The path where the text is saved, which its tab shows. Other texts may get the same path. */
    public path: string,
    /** The machine that the file is on, once that is known. */
    public place: string,
  ) {}

  /** Whether the text differs from what is saved. */
  abstract readonly dirty: boolean;
  abstract readonly loading: boolean;
  /** Whether the text is being saved. It can be typed on meanwhile. */
  abstract readonly saving: boolean;
  /** Something is being done with the file that has to end before the text can be closed. */
  abstract readonly isBusy: boolean;
  /** Why the last save failed; empty when it worked. */
  abstract readonly saveFailure: string;
  abstract readonly readOnly: boolean;
  /** The text could not be loaded, and its tab offers to try again. */
  abstract readonly failed: boolean;

  /**
   * Takes over a new path when the file, or a folder around it, was moved. True if that concerned this text.
   */
  follow({ place, from, to }: MovedFile, separator: '/' | '\\' = '/'): boolean {
    const path = place === this.place ? movedPath(this.path, from, to, separator) : this.path;
    if (path === this.path) return false;
    this.path = path;
    this.arrival = ++arrivals;
    return true;
  }
}
