import { useEventListener } from '@vueuse/core';
import { computed, ref } from 'vue';
import { t } from '../../locales';
import type { FilePair, Side } from './file_pair';

interface DropPlace {
  directory: string;
  /** The folder's key in the list; missing for the one that is on screen. */
  key?: string;
}

interface PairDrop {
  pair: FilePair | undefined;
  side: Side;
  /** The folder under the pointer, if there is one. */
  placeAt(target: EventTarget | null): DropPlace | undefined;
}

/** Files that are dragged onto a pane from the one beside it. The pane binds the handlers to its element. */
export function usePairDrop({ pair, side, placeAt }: PairDrop) {
  const place = ref<DropPlace>();
  if (pair) useEventListener(window, ['dragend', 'blur'], () => pair.endDrag());

  function onDragover(event: DragEvent): void {
    if (!pair?.isDrag(event)) return;
    event.preventDefault();
    event.stopPropagation();
    const next = pair.canDrop(side) ? placeAt(event.target) : undefined;
    if (next?.directory !== place.value?.directory || next?.key !== place.value?.key) place.value = next;
    if (event.dataTransfer) event.dataTransfer.dropEffect = next ? 'copy' : 'none';
  }

  return {
    dropKey: computed(() => (pair?.dragCount.value ? place.value?.key : undefined)),
    /** What letting go would do. */
    hint: computed(() => {
      const count = pair?.dragCount.value ?? 0;
      if (count === 0 || !place.value) return '';
      const values = { count, path: place.value.directory };
      return side === 'remote' ? t('sftpFiles.dropUpload', values) : t('sftpFiles.dropDownload', values);
    }),
    handlers: {
      onDragover,
      onDragleave({ currentTarget, relatedTarget }: DragEvent): void {
        const isInside = relatedTarget instanceof Node && (currentTarget as Element).contains(relatedTarget);
        if (!isInside) place.value = undefined;
      },
      onDrop(event: DragEvent): void {
        if (!pair?.isDrag(event)) return;
        event.preventDefault();
        event.stopPropagation();
        const target = placeAt(event.target);
        place.value = undefined;
        void pair.drop(event, side, target?.directory);
      },
    },
  };
}
