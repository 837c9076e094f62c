import { useResizeObserver } from '@vueuse/core';
import { nextTick, onBeforeUnmount, type Ref, ref, watch } from 'vue';

interface Folding {
  bar: Readonly<Ref<HTMLElement | null>>;
  /** How many parts can be folded away; 0 while the bar keeps its form. */
  most(): number;
  /** Reads everything on which the width of the bar's content depends. */
  content(): unknown;
  /** Called each time that parts remain folded. */
  onFolded(): void;
}

/** Folds parts of a bar away, one after the other, until the others fit. */
export function useFolding({ bar, most, content, onFolded }: Folding) {
  const folded = ref(0);
  const isTooNarrow = ref(false);
  let frame = 0;

  const overflows = () => bar.value !== null && bar.value.scrollWidth > bar.value.clientWidth;

  function fold(count: number): Promise<void> {
    folded.value = count;
    return nextTick();
  }

  /** Ends before the browser draws again, so that no form in between is seen. */
  async function refold(): Promise<void> {
    isTooNarrow.value = false;
    await fold(Math.min(folded.value, most()));
    while (overflows() && folded.value < most()) await fold(folded.value + 1);
    isTooNarrow.value = overflows();
    while (folded.value > 0 && !overflows()) await fold(folded.value - 1);
    if (folded.value < most() && overflows()) await fold(folded.value + 1);
    if (folded.value > 0) onFolded();
  }

  function refoldSoon(): void {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => void refold());
  }

  useResizeObserver(bar, refoldSoon);
  watch([content, most], refoldSoon, { deep: true });
  onBeforeUnmount(() => cancelAnimationFrame(frame));
  return {
    /** How many parts are folded away. */
    folded,
    /** Whether the bar is too narrow even with all parts folded away. */
    isTooNarrow,
  };
}
