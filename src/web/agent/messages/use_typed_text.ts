import { usePreferredReducedMotion } from '@vueuse/core';
import { readonly, ref, watch } from 'vue';

const STEP_MS = 20;
/** The most steps in which a text is written out, so that nobody has to wait long for a long one. */
const MAX_STEPS = 240;

/**
 * Writes out a text that arrives while the person looks. A text that was there from the start shows at once.
 */
export function useTypedText(source: () => string) {
  const shown = ref(source());
  const motion = usePreferredReducedMotion();

  watch(source, (text, _, onCleanup) => {
    if (text === '' || motion.value === 'reduce') {
      shown.value = text;
      return;
    }
    const perStep = Math.max(2, Math.ceil(text.length / MAX_STEPS));
    const begin = performance.now();
    shown.value = '';
    const timer = setInterval(() => {
      // The length follows the clock, so that a page that was busy catches up.
      const length = Math.ceil((performance.now() - begin) / STEP_MS) * perStep;
      shown.value = text.slice(0, length).replace(HALF_A_SIGN, '');
      if (length < text.length) return;
      shown.value = text;
      clearInterval(timer);
    }, STEP_MS);
    onCleanup(() => clearInterval(timer));
  });

  return readonly(shown);
}

const HALF_A_SIGN = /[\uD800-\uDBFF]$/;
