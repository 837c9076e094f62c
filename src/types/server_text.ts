import type { TextEncoding } from './text_encoding';

/** A text that was typed into a server's file and never saved. */
export interface ServerTextDraft {
  draftId: string;
  /** As `serverOf` of its session gives it. */
  server: string;
  path: string;
  text: string;
  /** What its file was read in; missing for UTF-8, and where it wasn't known. */
  encoding?: TextEncoding | undefined;
  /** SHA-256 of what the file held when the text was begun, in hexadecimal digits. */
  baseVersion: string;
}

export interface ServerTextDraftInfo extends Pick<ServerTextDraft, 'draftId' | 'server' | 'path'> {
  /** The server's address. */
  host: string;
}
