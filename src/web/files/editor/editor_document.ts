import { movedPath } from '../../../rules/moved_path';
import type { MovedFile } from '../../../types/moved_file';

/** Of all texts that were ever opened or moved. */
let arrivals = 0;

/** What is known of a text that is open in a tab. */
export abstract class EditorDocument {
  readonly id: string = crypto.randomUUID();
  /** Every line ends with LF; any other control character belongs to its line. */
  content = '';
  /** It is about to be closed, and the person has been asked. */
  isLeaving = false;
  /** Where to go, counted from 1. Each id leads there once. */
  location: { requestId: string; line: number; column: number } | undefined = undefined;
  /** Could not be loaded, and this is why, where somebody has said so. */
  failure = '';
  /** Of two texts at one path the file belongs to the one that came later: it has replaced the other's. */
  arrival = ++arrivals;

  constructor(
    /** What its tab shows, and where it is saved. Other texts may come to have the same one. */
    public path: string,
    /** The machine that its file is on, once that is known. */
    public place: string,
  ) {}

  /** Differs from what is saved. */
  abstract readonly dirty: boolean;
  abstract readonly loading: boolean;
  /** It is on the way to its file, and can be typed on. */
  abstract readonly saving: boolean;
  /** Something is being done with its file that has to end before the text can be closed. */
  abstract readonly isBusy: boolean;
  /** Why the last save has not worked; empty when it has. */
  abstract readonly saveFailure: string;
  abstract readonly readOnly: boolean;
  /** Could not be loaded; the tab offers to try again. */
  abstract readonly failed: boolean;

  /** True when this is, or lies in, what has another path now. */
  follow({ place, from, to }: MovedFile, separator: '/' | '\\' = '/'): boolean {
    const path = place === this.place ? movedPath(this.path, from, to, separator) : this.path;
    if (path === this.path) return false;
    this.path = path;
    this.arrival = ++arrivals;
    return true;
  }
}
