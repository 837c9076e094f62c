import { computed, type Ref, reactive } from 'vue';

interface Bounds {
  min: number;
  max: number;
}

/**
 * For a `SizeHandle`: the size that a person wants, in pixels, as far as there is room for it now. In a window that
 * is made smaller the part gives way, and comes back with the room.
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

/** The bounds of a part that leaves `rest` of the room to the others, but is never smaller than its own least. */
export function boundsIn(room: number, { min, max }: Bounds, rest: number): Bounds {
  return { min, max: Math.max(min, Math.min(max, room - rest)) };
}
