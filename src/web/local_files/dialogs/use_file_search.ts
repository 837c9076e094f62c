import { onScopeDispose, readonly, ref, shallowRef } from 'vue';
import type {
  LocalFileSearchEvent,
  LocalFileSearchParams,
  LocalFileSearchProgress,
  LocalFileSearchResult,
} from '../../../types/local_file_search';
import { codeOf } from '../../failure';

type SearchStatus = 'idle' | 'preparing' | 'running' | 'canceling' | 'completed' | 'canceled' | 'failed';

/** Searches this machine's files. A new search replaces the last one. */
export function useFileSearch() {
  const status = ref<SearchStatus>('idle');
  const results = shallowRef<LocalFileSearchResult[]>([]);
  const progress = shallowRef<LocalFileSearchProgress>();
  /** The error code if the search failed. */
  const error = ref<string>();
  /** The id of the running search; empty when none is running. */
  let requestId = '';

  const callOff = (id: string) => window.localFile.cancelSearch({ requestId: id });

  /** Stops the search. What was found stays on screen. */
  function abandon(isNextSoon = false): void {
    if (requestId) void callOff(requestId);
    requestId = '';
    if (isNextSoon) status.value = 'preparing';
    else status.value = results.value.length > 0 ? 'canceled' : 'idle';
  }

  /** Stops the search and also removes what was found. */
  function reset(): void {
    abandon();
    status.value = 'idle';
    results.value = [];
    progress.value = undefined;
    error.value = undefined;
  }

  function receive(event: LocalFileSearchEvent): void {
    if (event.requestId !== requestId) return;
    if (event.results.length > 0) results.value = [...results.value, ...event.results];
    progress.value = event;
    if (event.type === 'progress') return;
    requestId = '';
    status.value = event.type;
    error.value = event.errorCode ?? undefined;
  }
  const stopListening = window.local_file_search_callbacks.on(receive);
  onScopeDispose(() => {
    stopListening();
    abandon();
  });

  return {
    status: readonly(status),
    results,
    progress,
    error: readonly(error),
    abandon,
    reset,
    async start(params: Omit<LocalFileSearchParams, 'requestId'>): Promise<void> {
      reset();
      const id = crypto.randomUUID();
      requestId = id;
      status.value = 'preparing';
      const answer = await window.localFile.search({ ...params, requestId: id });
      // The search was called off before the main process knew of it, so it has to be called off again.
      if (id !== requestId && answer.ok) void callOff(id);
      if (id !== requestId) return;
      status.value = answer.ok ? 'running' : 'failed';
      if (answer.ok) return;
      requestId = '';
      error.value = codeOf(answer);
    },
    /** Asks the search to stop. Its last event then says that it has ended. */
    async cancel(): Promise<void> {
      const id = requestId;
      if (!id) {
        abandon();
        return;
      }
      status.value = 'canceling';
      const answer = await callOff(id);
      if (id !== requestId || answer.ok) return;
      status.value = 'running';
      error.value = codeOf(answer);
    },
  };
}
