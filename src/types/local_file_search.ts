/** Messages between the page and the main process about searches in this machine's files. */
import type { LocalErrorCode } from './local_error_code';

export interface LocalFileSearchParams {
  /** A new UUID for each search. */
  requestId: string;
  path: string;
  query: string;
  mode: 'name' | 'content';
  caseSensitive: boolean;
  /** A pattern that file names must match, such as "*.{ts,md}"; empty for all files. */
  pattern: string;
  /** How many levels of folders are searched; 1 searches only the folder itself. */
  maxDepth: number;
  /** How much this search counts towards the limit for all searches that run together. */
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
  /** Line, column and preview are set only when a text was found in the file. Both numbers count from 1. */
  line: number | null;
  column: number | null;
  preview: string | null;
}

/** How many files and folders a search has skipped, by reason. */
export interface LocalFileSearchSkipped {
  hidden: number;
  dependency: number;
  binary: number;
  tooLarge: number;
  symlink: number;
  depth: number;
}

/** The state of a search. */
export interface LocalFileSearchProgress {
  /** Only the results since the last event. */
  results: LocalFileSearchResult[];
  scanned: number;
  matched: number;
  skipped: LocalFileSearchSkipped;
  /** The first problems; `issueCount` is the number of all. */
  issues: { path: string; code: LocalErrorCode }[];
  issueCount: number;
  /** The limit at which the search stopped early; null if it reached none. */
  truncated: 'scan' | 'results' | null;
}

export interface LocalFileSearchEvent extends LocalFileSearchProgress {
  requestId: string;
  taskId: string;
  /** Counts the events of a search from 1, without gaps. */
  sequence: number;
  /** After any type but "progress" no further event follows. */
  type: 'progress' | 'completed' | 'failed' | 'canceled';
  errorCode: LocalErrorCode | null;
}
