/** Says that a file, or a folder with everything in it, has a new path. */
export interface MovedFile {
  /** The machine: `local`, or for a server the text that `serverOf` gives for its session. */
  place: string;
  from: string;
  to: string;
}
