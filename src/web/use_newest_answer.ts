import { computed, onScopeDispose, shallowRef } from 'vue';

/**
 * Asks questions whose answers may arrive in another order. Only the answer to the newest question counts,
 * and none after `forget`.
 */
export function useNewestAnswer() {
  const newest = shallowRef<Promise<unknown>>();

  function forget(): void {
    newest.value = undefined;
  }
  onScopeDispose(forget);

  return {
    isWaiting: computed(() => newest.value !== undefined),
    forget,
    /** The answer, or undefined if it no longer counts. */
    async ask<Answer>(question: Promise<Answer>): Promise<Answer | undefined> {
      newest.value = question;
      try {
        const answer = await question;
        return newest.value === question ? answer : undefined;
      } finally {
        if (newest.value === question) newest.value = undefined;
      }
    },
  };
}
