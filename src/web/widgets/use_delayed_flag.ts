import { type Ref, readonly, ref, watch } from 'vue';
import { useOnScreen } from './use_on_screen';

/**
 * In milliseconds. What asks by itself can be answered only after it has been in sight for this long, so that the
 * person has noticed what a press would mean.
 */
export const NOTICED_AFTER_MS = 500;

/**
 * True once `source` and `condition` have both been true for a while on screen, so that what ends quickly
 * shows nothing. It becomes false again at once.
 */
export function useDelayedFlag(
  source: Readonly<Ref<boolean>>,
  condition: Readonly<Ref<boolean>> = ref(true),
  delay = 300,
): Readonly<Ref<boolean>> {
  const flag = ref(false);
  const isOnScreen = useOnScreen();
  watch(
    () => source.value && condition.value && isOnScreen.value,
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
