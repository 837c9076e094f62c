/** Messages between the page and the main process about previews, texts and changes of local files. */
import type { LocalErrorCode } from './local_error_code';
import type { LocalFileKind } from './local_file';
import type { TextEncoding } from './text_encoding';

export interface LocalFileOpenRequest {
  path: string;
  /** A new UUID for each request, by which it can be cancelled. */
  requestId: string;
}

export interface LocalTextOpenRequest extends LocalFileOpenRequest {
  /** The encoding that the person has chosen. Without it, the encoding is detected. */
  encoding?: TextEncoding;
}

interface LocalFilePreviewFacts {
  requestId: string;
  path: string;
  name: string;
  size: number;
  /** Milliseconds since 1970. */
  modifiedAt: number;
}

export type LocalFilePreviewContent =
  | { kind: 'text'; text: string; encoding: TextEncoding }
  | {
      kind: 'image';
      /** The id by which the page releases the picture. */
      resourceId: string;
      resourceUrl: string;
      mimeType: 'image/png' | 'image/gif' | 'image/webp' | 'image/jpeg';
      width: number;
      height: number;
    }
  | { kind: 'too-large'; reason: 'bytes' | 'pixels'; limit: number }
  | { kind: 'unsupported'; reason: 'type' | 'encoding'; limit: null }
  | { kind: 'invalid'; reason: 'format'; limit: null };

export type LocalFilePreviewResult = LocalFilePreviewFacts & LocalFilePreviewContent;

export type LocalTextLineEnding = 'crlf' | 'cr' | 'lf' | 'none' | 'mixed';

/** A text that the person typed and never saved. */
export interface LocalTextRecovery {
  draftId: string;
  text: string;
  updatedAt: number;
  /** The version of the file that the text was based on. */
  baseVersion: string;
}

export interface LocalTextDocument {
  documentId: string;
  draftId: string;
  path: string;
  name: string;
  text: string;
  version: string;
  encoding: TextEncoding;
  bom: boolean;
  lineEnding: LocalTextLineEnding;
  /** Some bytes of the file aren't valid in this encoding. The text can be read, but not saved. */
  isDamaged: boolean;
  readOnly: boolean;
  revision: number;
  recovery: LocalTextRecovery | null;
}

export interface LocalTextDraftRequest {
  documentId: string;
  text: string;
  /** A number that grows with every draft and every save of the document. */
  revision: number;
  /** The version of the file that the text is based on. */
  version: string;
}

export interface LocalTextDraftReceipt {
  draftId: string;
  updatedAt: number;
  revision: number;
}

export interface LocalTextSaveRequest extends LocalTextDraftRequest {
  /**
   * A new UUID for each save. A repeated request with the same id gets the same answer, and saves nothing
   * again.
   */
  requestId: string;
}

export interface LocalTextSaveResult {
  path: string;
  version: string;
  size: number;
  modifiedAt: number;
  revision: number;
  readOnly: boolean;
  lineEnding: LocalTextLineEnding;
}

export interface LocalTextDraftInfo {
  draftId: string;
  path: string;
  updatedAt: number;
}

export interface LocalFileMutationContext {
  path: string;
  kind: LocalFileKind;
  /** Sent back with each change. The change is refused if the file is another one by then. */
  version: string;
  /** The nine permission bits; null on Windows. */
  mode: number | null;
  readOnly: boolean | null;
  hidden: boolean | null;
  capabilities: { rename: boolean; delete: boolean; posixMode: boolean; windowsAttributes: boolean };
}

export interface LocalFileCreateRequest {
  /**
   * A new UUID for each change. A repeated request with the same id gets the same answer, and changes nothing
   * again.
   */
  requestId: string;
  parentPath: string;
  name: string;
  kind: 'file' | 'directory';
}

export interface LocalFileRenameRequest {
  requestId: string;
  path: string;
  version: string;
  name: string;
}

export interface LocalFileAttributesRequest {
  requestId: string;
  path: string;
  version: string;
  attributes: { mode: number } | { readOnly: boolean; hidden: boolean };
}

export type LocalFileDeleteMode = 'trash' | 'permanent';

export interface LocalFileDeleteConfirmation {
  confirmationId: string;
  mode: LocalFileDeleteMode;
  /** Milliseconds since 1970. */
  expiresAt: number;
  items: { path: string; kind: LocalFileKind; version: string }[];
}

export interface LocalFileDeleteResult {
  mode: LocalFileDeleteMode;
  results: ({ path: string; ok: true } | { path: string; ok: false; code: LocalErrorCode })[];
}
