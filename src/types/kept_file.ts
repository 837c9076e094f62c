/** A file that was left by an interruption. Only the person can decide what to do with it. */
export interface KeptFile {
  id: string;
  path: string;
  /**
   * The file's original path, which another file has taken since; null for a new file that may be incomplete.
   */
  name: string | null;
  /** The server's address; null for this machine. */
  server: string | null;
}
