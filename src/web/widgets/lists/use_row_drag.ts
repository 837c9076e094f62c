import { shallowRef } from 'vue';
import { isLeftByDrag } from './left_by_drag';

/** Where something is dropped: beside a row, or into the group that the row is. */
export type DropPlace = 'before' | 'inside' | 'after';

/** So that nothing from elsewhere is taken for a row. */
const DRAG_TYPE = 'application/x-kv-row';

interface RowDrag<Row> {
  /** The place at a height from 0 to 1 down the row; undefined where it takes nothing. */
  placeAt(height: number, row: Row, dragged: Row): DropPlace | undefined;
  move(dragged: Row, target: Row, place: DropPlace): void;
}

/** Rows that are dragged to other places of their list. */
export function useRowDrag<Row extends object>({ placeAt, move }: RowDrag<Row>) {
  const dragged = shallowRef<Row>();
  const target = shallowRef<{ row: Row; place: DropPlace }>();

  function start(event: DragEvent, row: Row): void {
    dragged.value = row;
    event.dataTransfer?.setData(DRAG_TYPE, '');
    if (event.dataTransfer) event.dataTransfer.effectAllowed = 'move';
  }

  function end(): void {
    dragged.value = undefined;
    target.value = undefined;
  }

  function over(event: DragEvent, row: Row): void {
    const element = event.currentTarget;
    if (!event.dataTransfer?.types.includes(DRAG_TYPE) || !(element instanceof Element)) return;
    const { top, height } = element.getBoundingClientRect();
    const place =
      dragged.value && row !== dragged.value
        ? placeAt((event.clientY - top) / height, row, dragged.value)
        : undefined;
    target.value = place && { row, place };
    if (place) event.preventDefault();
  }

  function leave(event: DragEvent): void {
    if (isLeftByDrag(event)) target.value = undefined;
  }

  function drop(event: DragEvent): void {
    if (!dragged.value || !target.value) return;
    event.preventDefault();
    move(dragged.value, target.value.row, target.value.place);
    end();
  }

  return {
    /** For the element that is taken hold of. */
    handleOf: (row: Row) => ({
      draggable: true,
      onDragstart: (event: DragEvent) => start(event, row),
      onDragend: end,
    }),
    /** For the row's own element. */
    rowOf: (row: Row) => ({
      class: [
        row === dragged.value && 'dragged',
        row === target.value?.row && `drop-${target.value.place}`,
      ].filter(Boolean),
      onDragover: (event: DragEvent) => over(event, row),
      onDragleave: leave,
      onDrop: drop,
    }),
  };
}
