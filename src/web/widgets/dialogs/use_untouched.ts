import { computed, type Ref, ref, watch } from 'vue';

/** Whether a form still holds what it opened with: then Escape closes it, since nothing is lost. */
export function useUntouched(isShown: () => boolean, fields: () => unknown): Readonly<Ref<boolean>> {
  const now = computed(() => JSON.stringify(fields()));
  const atStart = ref<string>();
  // After the form has been filled.
  watch(isShown, () => (atStart.value = now.value), { flush: 'post', immediate: true });
  return computed(() => now.value === atStart.value);
}
