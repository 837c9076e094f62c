import { shallowRef } from 'vue';
import { isLeftByDrag } from './left_by_drag';

/** Where a row is dropped: before or after another one, or into the group that the other one is. */
export type DropPlace = 'before' | 'inside' | 'after';

/** Marks a dragged row, so that things dragged from elsewhere aren't taken for one. */
const DRAG_TYPE = 'application/x-kv-row';

interface RowDrag<Row> {
  /**
   * Where a drop would go, at a height from 0 (top) to 1 (bottom) of the row; undefined where nothing can be
   * dropped.
   */
  placeAt(height: number, row: Row, dragged: Row): DropPlace | undefined;
  move(dragged: Row, target: Row, place: DropPlace): void;
}

/** Lets rows be dragged to other places in their list. */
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
    /** The attributes for the element by which a row is dragged. */
    handleOf: (row: Row) => ({
      draggable: true,
      onDragstart: (event: DragEvent) => start(event, row),
      onDragend: end,
    }),
    /** The attributes for the row's own element. */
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
