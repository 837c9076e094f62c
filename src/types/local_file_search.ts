/** What the page and the main process tell each other about a search in this machine's files. */
import type { LocalErrorCode } from './local_error_code';

export interface LocalFileSearchParams {
  /** A new UUID for each search. */
  requestId: string;
  path: string;
  query: string;
  mode: 'name' | 'content';
  caseSensitive: boolean;
  /** Which names count, such as "*.{ts,md}"; empty for all. */
  pattern: string;
  /** 1 is the folder alone. */
  maxDepth: number;
  /** What the search takes of the room that all of them share. */
  concurrency: number;
  resultLimit: number;
  includeHidden: boolean;
}

export interface LocalFileSearchStarted {
  requestId: string;
  taskId: string;
  path: string;
  limits: {
    maxDepth: number;
    concurrency: number;
    resultLimit: number;
    scanLimit: number;
    contentBytes: number;
  };
}

export interface LocalFileSearchResult {
  id: string;
  path: string;
  parentPath: string;
  relativePath: string;
  name: string;
  kind: 'directory' | 'file';
  modifiedAt: number;
  /** These three only for a text that was found; both numbers count from 1. */
  line: number | null;
  column: number | null;
  preview: string | null;
}

/** What a search has passed by. */
export interface LocalFileSearchSkipped {
  hidden: number;
  dependency: number;
  binary: number;
  tooLarge: number;
  symlink: number;
  depth: number;
}

/** How far a search is. */
export interface LocalFileSearchProgress {
  /** Only the new ones. */
  results: LocalFileSearchResult[];
  scanned: number;
  matched: number;
  skipped: LocalFileSearchSkipped;
  /** The first ones; `issueCount` counts on. */
  issues: { path: string; code: LocalErrorCode }[];
  issueCount: number;
  /** What kept it from the rest. */
  truncated: 'scan' | 'results' | null;
}

export interface LocalFileSearchEvent extends LocalFileSearchProgress {
  requestId: string;
  taskId: string;
  /** From 1, without gaps. */
  sequence: number;
  /** Everything but "progress" is the last one. */
  type: 'progress' | 'completed' | 'failed' | 'canceled';
  errorCode: LocalErrorCode | null;
}
