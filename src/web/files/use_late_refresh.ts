import { useDebounceFn } from '@vueuse/core';
import { ref, watch } from 'vue';

/** Milliseconds to wait, because many files may arrive at once. */
const REFRESH_AFTER = 200;
const REFRESH_WITHIN = 2000;

/**
 * Reads a folder again after something other than its pane has changed it, once that disturbs nobody. Call
 * the function that it gives after each such change.
 */
export function useLateRefresh(isFree: () => boolean, refresh: () => unknown): () => void {
  const isStale = ref(false);
  watch(
    () => isStale.value && isFree(),
    (isTime) => {
      if (!isTime) return;
      isStale.value = false;
      void refresh();
    },
  );
  const note = useDebounceFn(() => (isStale.value = true), REFRESH_AFTER, { maxWait: REFRESH_WITHIN });
  return () => void note();
}
