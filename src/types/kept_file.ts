/** It was set aside while another one took its place, and its name is taken by now. */
export interface KeptFile {
  id: string;
  path: string;
  /** The path that it belongs to. */
  name: string;
  /** Its address; null for this machine. */
  server: string | null;
}
