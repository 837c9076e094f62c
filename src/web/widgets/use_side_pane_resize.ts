import { onScopeDispose, readonly, ref } from 'vue';

type Side = 'left' | 'right' | 'bottom';

/** The size of a pane, in pixels, that the person drags by the edge that faces the middle of the screen. */
export function useSidePaneResize(
  initial = 332,
  min = 150,
  side: Side = 'left',
  max = Number.POSITIVE_INFINITY,
) {
  const leftWidth = ref(initial);
  const dragging = ref(false);
  let start = { pointer: 0, size: 0 };
  let pending: number | undefined;
  let frame = 0;
  let releaseSelection = () => {};

  function position(event: MouseEvent): number {
    return side === 'bottom' ? event.clientY : event.clientX;
  }

  function sizeAt(event: MouseEvent): number {
    const moved = position(event) - start.pointer;
    return Math.min(max, Math.max(min, start.size + (side === 'left' ? moved : -moved)));
  }

  /** One size a frame, since every size lays the whole screen out anew. */
  function apply(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    if (pending !== undefined) leftWidth.value = pending;
    pending = undefined;
  }

  function move(event: MouseEvent): void {
    event.preventDefault();
    pending = sizeAt(event);
    frame ||= requestAnimationFrame(apply);
  }

  function startDrag(event: MouseEvent): void {
    event.preventDefault();
    event.stopPropagation();
    stopDrag();
    start = { pointer: position(event), size: leftWidth.value };
    dragging.value = true;
    releaseSelection = lockSelection(side === 'bottom' ? 'row-resize' : 'col-resize');
    document.addEventListener('mousemove', move);
    document.addEventListener('mouseup', stopDrag);
    window.addEventListener('blur', leave);
  }

  /** Another window may get the button's release. */
  function leave(): void {
    stopDrag();
  }

  function stopDrag(event?: MouseEvent): void {
    if (dragging.value && event) pending = sizeAt(event);
    apply();
    dragging.value = false;
    releaseSelection();
    releaseSelection = () => {};
    document.removeEventListener('mousemove', move);
    document.removeEventListener('mouseup', stopDrag);
    window.removeEventListener('blur', leave);
  }

  onScopeDispose(stopDrag);
  return { leftWidth, dragging: readonly(dragging), startDrag, stopDrag };
}

/** While a pane is dragged nothing gets selected, and the cursor keeps its form wherever it is. */
function lockSelection(cursor: string): () => void {
  const { style } = document.body;
  const before = { userSelect: style.userSelect, cursor: style.cursor };
  const refuse = (event: Event) => event.preventDefault();
  Object.assign(style, { userSelect: 'none', cursor });
  document.addEventListener('selectstart', refuse);
  document.getSelection()?.removeAllRanges();
  return () => {
    Object.assign(style, before);
    document.removeEventListener('selectstart', refuse);
  };
}
