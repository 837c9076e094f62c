import { computed, type Ref, reactive } from 'vue';

interface Bounds {
  min: number;
  max: number;
}

/**
 * The size of a part beside a `SizeHandle`, in pixels: what the person wants, as far as there is room. When
 * the window gets smaller, the part does too, and it grows back with the window.
 */
export function useEdge(wanted: Ref<number>, bounds: () => Bounds) {
  const now = computed(bounds);
  return reactive({
    size: computed(() => Math.round(Math.min(now.value.max, Math.max(now.value.min, wanted.value)))),
    min: computed(() => now.value.min),
    max: computed(() => now.value.max),
    onResize(size: number): void {
      wanted.value = size;
    },
  });
}

/**
 * The bounds of a part that leaves `rest` of the room to others, but never gets smaller than its own least
 * size.
 */
export function boundsIn(room: number, { min, max }: Bounds, rest: number): Bounds {
  return { min, max: Math.max(min, Math.min(max, room - rest)) };
}
