/** An interruption has left it, and nobody but the person can tell what is to become of it. */
export interface KeptFile {
  id: string;
  path: string;
  /** The path that it was set aside from, which is taken by now; null for a new file that may be incomplete. */
  name: string | null;
  /** Its address; null for this machine. */
  server: string | null;
}
