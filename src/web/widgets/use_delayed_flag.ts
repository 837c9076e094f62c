import { onActivated, onDeactivated, type Ref, readonly, ref, watch } from 'vue';

/**
 * True once source and condition have both held for a while on screen, so that what ends quickly shows
 * nothing; false again at once.
 */
export function useDelayedFlag(
  source: Readonly<Ref<boolean>>,
  condition: Readonly<Ref<boolean>> = ref(true),
  delay = 300,
): Readonly<Ref<boolean>> {
  const flag = ref(false);
  const onScreen = ref(true);
  onActivated(() => {
    onScreen.value = true;
  });
  onDeactivated(() => {
    onScreen.value = false;
  });
  watch(
    () => source.value && condition.value && onScreen.value,
    (holds, _, onCleanup) => {
      flag.value = false;
      if (!holds) return;
      const timer = setTimeout(() => {
        flag.value = true;
      }, delay);
      onCleanup(() => clearTimeout(timer));
    },
    { immediate: true, flush: 'sync' },
  );
  return readonly(flag);
}
