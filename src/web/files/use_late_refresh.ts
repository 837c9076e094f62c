import { useDebounceFn } from '@vueuse/core';
import { ref, watch } from 'vue';

/** Milliseconds: many files may arrive at once. */
const REFRESH_AFTER = 200;
const REFRESH_WITHIN = 2000;

/**
 * Reads a folder again after something else than its pane has changed it, and only when that disturbs nobody.
 * Gives back what notes such a change.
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
