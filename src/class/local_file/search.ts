import { randomUUID } from 'node:crypto';
import { anySignal } from '../../common/any_signal';
import { sendToPage } from '../../common/common';
import { lazy } from '../../common/lazy';
import { languageInForce } from '../../common/say';
import { requireUuid } from '../../local/checks';
import { LocalError } from '../../local/local_error';
import { parseNamePattern } from '../../local/name_pattern';
import { localFileErrorCode, normalizeLocalFilePath } from '../../local/path';
import {
  invalidRequest,
  requireBoolean,
  requireFields,
  requireOneOf,
  requireWholeNumber,
} from '../../local/requests';
import { SEARCHED_ENTRIES, SEARCHED_FILE_BYTES } from '../../local/search_limits';
import { newSearchProgress } from '../../local/search_progress';
import { isPlainRecord } from '../../rules/records';
import type {
  LocalFileSearchEvent,
  LocalFileSearchParams,
  LocalFileSearchStarted,
} from '../../types/local_file_search';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import { callerSignal } from '../page_document/caller';
import { nativeHelper } from '../process/native_helper';

const MAX_SEARCHES = 2;
/** Each search names how many files it reads at once; this is the limit for all searches together. */
const MAX_CONCURRENCY = 16;
const MAX_QUERY_LENGTH = 256;
/** If a search reports nothing for this long, it hangs in a drive that has gone. */
const SILENCE_LIMIT_MS = 5000;

const FIELDS = [
  'requestId',
  'path',
  'query',
  'mode',
  'caseSensitive',
  'pattern',
  'maxDepth',
  'concurrency',
  'resultLimit',
  'includeHidden',
] as const;

interface Search {
  taskId: string;
  /** Aborted when the page that has asked for the search goes. */
  page: AbortSignal;
  params: LocalFileSearchParams;
  cancel: AbortController;
}

export interface SearchesDependencies {
  /** The signal fires when the page document goes; throws when it has gone already. */
  callerSignal(owner: LocalIpcContext): AbortSignal;
  emit(event: LocalFileSearchEvent): void;
}

/** Searches the files below a folder. Each search runs in a helper process, and ends with its page. */
export class LocalFileSearches {
  /** Includes canceled searches that hang in a dead drive: they count until their process is gone. */
  readonly #running = new Set<Search>();

  constructor(private readonly dependencies: SearchesDependencies) {}

  search(owner: LocalIpcContext, value: unknown): LocalFileSearchStarted {
    const page = this.dependencies.callerSignal(owner);
    const params = parseParams(value);
    const patterns = parseNamePattern(params.pattern);
    this.#requireRoom(page, params);
    const search = { taskId: randomUUID(), page, params, cancel: new AbortController() };
    this.#running.add(search);
    void this.#run(search, patterns).finally(() => this.#running.delete(search));
    const { requestId, path, maxDepth, concurrency, resultLimit } = params;
    const limits = { maxDepth, concurrency, resultLimit };
    return {
      requestId,
      taskId: search.taskId,
      path,
      limits: { ...limits, scanLimit: SEARCHED_ENTRIES, contentBytes: SEARCHED_FILE_BYTES },
    };
  }

  /** Does nothing if the search has ended already. */
  cancelSearch(owner: LocalIpcContext, value: unknown): void {
    const page = this.dependencies.callerSignal(owner);
    const name = isPlainRecord(value) && Object.hasOwn(value, 'requestId') ? 'requestId' : 'taskId';
    const id = requireUuid(requireFields(value, [name])[name]);
    for (const search of this.#running) {
      if ((name === 'taskId' ? search.taskId : search.params.requestId) !== id) continue;
      if (search.page !== page) throw new LocalError('LOCAL_CALLER_FORBIDDEN');
      search.cancel.abort();
    }
  }

  #requireRoom(page: AbortSignal, { requestId, concurrency }: LocalFileSearchParams): void {
    const all = [...this.#running];
    const own = all.filter((search) => search.page === page);
    if (own.some(({ params }) => params.requestId === requestId))
      throw new LocalError('LOCAL_REQUEST_CONFLICT');
    const taken = all.reduce((sum, { params }) => sum + params.concurrency, 0);
    if (own.length >= MAX_SEARCHES || taken + concurrency > MAX_CONCURRENCY)
      throw new LocalError('LOCAL_RESOURCE_LIMIT');
  }

  async #run({ taskId, page, params, cancel }: Search, patterns: string[]): Promise<void> {
    const { requestId, path, query, mode, caseSensitive, maxDepth, resultLimit, includeHidden } = params;
    const request = {
      taskId,
      path,
      query,
      mode,
      caseSensitive,
      patterns,
      maxDepth,
      resultLimit,
      includeHidden,
      language: languageInForce(),
    };
    let last = newSearchProgress();
    let sequence = 0;
    const tell = (
      type: LocalFileSearchEvent['type'],
      errorCode: LocalFileSearchEvent['errorCode'] = null,
    ) => {
      sequence += 1;
      if (!page.aborted) this.dependencies.emit({ requestId, taskId, sequence, type, errorCode, ...last });
      last = { ...last, results: [] };
    };
    using signal = anySignal(page, cancel.signal);
    try {
      last = await nativeHelper.read('search', request, {
        signal,
        silenceMs: SILENCE_LIMIT_MS,
        onNews(progress) {
          last = progress;
          tell('progress');
        },
      });
      tell(cancel.signal.aborted ? 'canceled' : 'completed');
    } catch (error) {
      if (cancel.signal.aborted) tell('canceled');
      else tell('failed', localFileErrorCode(error));
    }
  }
}

export const localFileSearches = lazy(
  () => new LocalFileSearches({ callerSignal, emit: (event) => sendToPage('local_file_search', event) }),
);

function parseParams(value: unknown): LocalFileSearchParams {
  const fields = requireFields(value, FIELDS);
  return {
    requestId: requireUuid(fields.requestId),
    path: normalizeLocalFilePath(fields.path, process.platform),
    query: requireQuery(fields.query),
    mode: requireOneOf(fields.mode, ['name', 'content']),
    caseSensitive: requireBoolean(fields.caseSensitive),
    includeHidden: requireBoolean(fields.includeHidden),
    maxDepth: requireWholeNumber(fields.maxDepth, 1, 64),
    concurrency: requireWholeNumber(fields.concurrency, 1, 16),
    resultLimit: requireWholeNumber(fields.resultLimit, 50, 5000),
    pattern: requireText(fields.pattern),
  };
}

/**
 * Blanks at the ends are part of the query. A query of blanks alone is refused, since it would find
 * everything.
 */
function requireQuery(value: unknown): string {
  const query = requireText(value);
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
  if (query.length > MAX_QUERY_LENGTH || query.trim() === '' || /[\0-\x1f\x7f]/.test(query))
    throw invalidRequest();
  return query;
}

function requireText(value: unknown): string {
  if (typeof value !== 'string') throw invalidRequest();
  return value;
}
