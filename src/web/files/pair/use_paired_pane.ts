import { useEventListener } from '@vueuse/core';
import { computed, onScopeDispose, ref } from 'vue';
import { t } from '../../locales';
import { isLeftByDrag } from '../../widgets/lists/left_by_drag';
import type { FileRow } from '../file_rows';
import type { FilePair, PairedFile, PairedPane, PairSide, RemotePane } from './file_pair';

interface DropPlace {
  directory: string;
  /** The folder's key in the list; missing for the folder that is on screen. */
  key?: string;
}

interface Paired<Row> {
  pair: FilePair | undefined;
  /** The pane itself, under the name of its side. */
  pane: { local: PairedPane } | { remote: RemotePane };
  fileOf(row: Row): PairedFile;
  /** What the list has at this element: a file, the folder itself, or nothing that takes files. */
  placeAt(target: EventTarget | null): Row | 'folder' | undefined;
}

/**
 * Joins a pane with the one beside it, if there is one, and takes files that are dragged over from there. The
 * pane binds `handlers` to its element.
 */
export function usePairedPane<Row extends FileRow>({ pair, pane, fileOf, placeAt }: Paired<Row>) {
  const side: PairSide = 'local' in pane ? 'local' : 'remote';
  const own = 'local' in pane ? pane.local : pane.remote;
  /** The folder under the pointer; "none" where nothing can be dropped. */
  const place = ref<DropPlace | 'none'>();
  if (pair) {
    onScopeDispose(pair.register(pane));
    useEventListener(window, ['dragend', 'blur'], () => pair.endDrag());
  }

  function findPlace(target: EventTarget | null): DropPlace | undefined {
    const found = placeAt(target);
    if (!found) return undefined;
    // A full list has no free ground, so any file stands for the folder that it is in.
    if (found === 'folder' || found.kind !== 'directory') return { directory: own.directory() };
    const { path, isTransferable } = fileOf(found);
    return isTransferable ? { directory: path, key: found.key } : undefined;
  }

  function onDragover(event: DragEvent): void {
    if (!pair?.isDrag(event)) return;
    event.preventDefault();
    event.stopPropagation();
    const next = pair.canDrop(side) ? (findPlace(event.target) ?? 'none') : undefined;
    if (JSON.stringify(next) !== JSON.stringify(place.value)) place.value = next;
    if (event.dataTransfer) event.dataTransfer.dropEffect = next && next !== 'none' ? 'copy' : 'none';
  }

  return {
    canDrag: () => pair?.isReady.value ?? false,
    drag: (event: DragEvent, rows: Row[]) => pair?.startDrag(event, side, rows.map(fileOf)),
    dropKey: computed(() => (pair?.dragCount.value && place.value !== 'none' ? place.value?.key : undefined)),
    /** Says what a drop would do. */
    hint: computed(() => {
      const count = pair?.dragCount.value ?? 0;
      if (count === 0 || !place.value) return '';
      if (place.value === 'none') return t('sftpFiles.invalidDrag');
      const values = { count, path: place.value.directory };
      return side === 'remote' ? t('sftpFiles.dropUpload', values) : t('sftpFiles.dropDownload', values);
    }),
    handlers: {
      onDragover,
      onDragleave(event: DragEvent): void {
        if (isLeftByDrag(event)) place.value = undefined;
      },
      onDrop(event: DragEvent): void {
        if (!pair?.isDrag(event)) return;
        event.preventDefault();
        event.stopPropagation();
        const target = findPlace(event.target);
        place.value = undefined;
        void pair.drop(event, side, target?.directory);
      },
    },
  };
}
