import type { LocalFileSearchProgress } from '../types/local_file_search';

/** The progress of a search that has only begun. */
export function newSearchProgress(): LocalFileSearchProgress {
  return {
    results: [],
    scanned: 0,
    matched: 0,
    skipped: { hidden: 0, dependency: 0, binary: 0, tooLarge: 0, symlink: 0, depth: 0 },
    issues: [],
    issueCount: 0,
    truncated: null,
  };
}
