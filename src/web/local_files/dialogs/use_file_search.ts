import { onScopeDispose, readonly, ref, shallowRef } from 'vue';
import type {
  LocalFileSearchEvent,
  LocalFileSearchParams,
  LocalFileSearchProgress,
  LocalFileSearchResult,
} from '../../../types/local_file_search';
import { codeOf } from '../../failure';

type SearchStatus = 'idle' | 'preparing' | 'running' | 'canceling' | 'completed' | 'canceled' | 'failed';

/** One search after the other in this machine's files; a new one takes the place of the last. */
export function useFileSearch() {
  const status = ref<SearchStatus>('idle');
  const results = shallowRef<LocalFileSearchResult[]>([]);
  const progress = shallowRef<LocalFileSearchProgress>();
  /** The code of why it failed. */
  const error = ref<string>();
  /** Of the search that runs; empty when none does. */
  let requestId = '';

  const callOff = (id: string) => window.localFile.cancelSearch({ requestId: id });

  /** Lets go of what is still being looked for; what was found stays. */
  function abandon(isNextSoon = false): void {
    if (requestId) void callOff(requestId);
    requestId = '';
    if (isNextSoon) status.value = 'preparing';
    else status.value = results.value.length > 0 ? 'canceled' : 'idle';
  }

  /** Forgets what was found too. */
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
      // Called off before it had begun, it has not heard of that.
      if (id !== requestId && answer.ok) void callOff(id);
      if (id !== requestId) return;
      status.value = answer.ok ? 'running' : 'failed';
      if (answer.ok) return;
      requestId = '';
      error.value = codeOf(answer);
    },
    /** Its last news then says that it has ended. */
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
