import { computed, type Ref, ref, watch } from 'vue';

/**
 * Whether a form still holds the values with which it opened. Escape may close it then, since nothing is
 * lost.
 */
export function useUntouched(isShown: () => boolean, fields: () => unknown): Readonly<Ref<boolean>> {
  const now = computed(() => JSON.stringify(fields()));
  const atStart = ref<string>();
  // Runs after the form has been filled.
  watch(isShown, () => (atStart.value = now.value), { flush: 'post', immediate: true });
  return computed(() => now.value === atStart.value);
}
