import { computed, onScopeDispose, shallowRef } from 'vue';

/**
 * For questions whose answers may overtake each other: only the newest one counts, and none once nobody wants to
 * know any more.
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
    /** Undefined when the answer no longer counts. */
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
