import type { TextEncoding } from './text_encoding';

/** A text that the person typed into a server's file and never saved. */
export interface ServerTextDraft {
  draftId: string;
  /** The server, as `serverOf` gives it for its session. */
  server: string;
  path: string;
  text: string;
  /** The encoding in which the file was read; missing for UTF-8, and when it wasn't known. */
  encoding?: TextEncoding | undefined;
  /** The SHA-256 of the file's content when the person began to type, in hexadecimal digits. */
  baseVersion: string;
}

export interface ServerTextDraftInfo extends Pick<ServerTextDraft, 'draftId' | 'server' | 'path'> {
  /** The server's address. */
  host: string;
}
