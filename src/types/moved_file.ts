/** A file, or a folder with all that it holds, has another path now. */
export interface MovedFile {
  /** The machine: a server as `serverOf` of its session gives it, or `local`. */
  place: string;
  from: string;
  to: string;
}
