import { computed, onUnmounted, ref } from 'vue';
import type { ServiceResult } from '../../../../types/service_result';

/** What a dialog asks the main process: only the newest answer counts, and none once the dialog has closed. */
export function useNewestAnswer() {
  let newest = 0;
  const waiting = ref(false);

  function forget(): void {
    newest += 1;
    waiting.value = false;
  }
  onUnmounted(forget);

  return {
    isWaiting: computed(() => waiting.value),
    forget,
    /** Undefined when nobody wants to know any more. */
    async ask<T>(call: Promise<ServiceResult<T>>): Promise<ServiceResult<T> | undefined> {
      newest += 1;
      const question = newest;
      waiting.value = true;
      const answer = await call;
      if (question !== newest) return undefined;
      waiting.value = false;
      return answer;
    },
  };
}
