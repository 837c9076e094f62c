import { localFileErrorCode } from '../../local/path';
import { newSearchProgress } from '../../local/search_progress';
import type { LocalFileSearchProgress, LocalFileSearchResult } from '../../types/local_file_search';
import type { Progress, SearchRequest } from '../operations';

/**
 * A search ends after this time. Somebody who hasn't found anything by then needs other words, not more time.
 */
const TIME_LIMIT_MS = 60_000;
const MAX_ISSUES = 50;
/** Most results in one piece of news, and about how much text. */
const MAX_RESULTS = 50;
const MAX_UNITS = 128 * 1024;

/** What a search has to tell, and whether it may go on. */
export class SearchReport {
  readonly progress = newSearchProgress();
  /** Measured by a clock that doesn't go on while the machine sleeps. */
  readonly #end = performance.now() + TIME_LIMIT_MS;
  /** Length of the results that haven't been told yet. */
  #units = 0;

  constructor(
    private readonly request: SearchRequest,
    private readonly news: Progress<LocalFileSearchProgress>,
  ) {}

  get isOver(): boolean {
    if (performance.now() > this.#end) this.truncate('scan');
    return this.progress.truncated !== null || this.news.canceled.aborted;
  }

  get room(): number {
    return this.request.resultLimit - this.progress.matched;
  }

  /** Ends the search early. Only the first reason counts. */
  truncate(reason: 'scan' | 'results'): void {
    this.progress.truncated ??= reason;
  }

  skip(what: keyof LocalFileSearchProgress['skipped']): void {
    this.progress.skipped[what] += 1;
  }

  /** Something that could not be searched, while the rest goes on. */
  issue(path: string, error: unknown): void {
    const { issues } = this.progress;
    this.progress.issueCount += 1;
    if (issues.length < MAX_ISSUES) issues.push({ path, code: localFileErrorCode(error) });
  }

  async add(result: Omit<LocalFileSearchResult, 'id'>): Promise<void> {
    if (this.room <= 0) return;
    const units = 3 * result.path.length + (result.preview?.length ?? 0) + 200;
    if (this.#units + units > MAX_UNITS) await this.#tell();
    this.progress.matched += 1;
    this.progress.results.push({ id: `${this.request.taskId}:${this.progress.matched}`, ...result });
    this.#units += units;
    if (this.progress.results.length >= MAX_RESULTS) await this.#tell();
    if (this.room <= 0) this.truncate('results');
  }

  /** Tells the program that the search is alive, as often as a person looks. */
  async keepInTouch(): Promise<void> {
    if (this.news.isDue) await this.#tell();
  }

  async #tell(): Promise<void> {
    await this.news.tell(this.progress);
    this.progress.results = [];
    this.#units = 0;
  }
}
