/*
 * Follows a pane that is dragged over the other panes of its tab, and rearranges the layout when
 * it is dropped. Dragging over a pane works out a position, asks whether the layout allows it and
 * keeps the answer in `drop`; dropping acts on that answer without measuring again. The source of
 * the drag is state that all pages share, so both steps first check that it belongs to this page.
 */
import { onDeactivated, onUnmounted, shallowRef } from 'vue';
import { usePaneLayoutTree } from '../../stores/pane_layout_tree';
import { type DropPosition, dropPosition } from '../../stores/panes/drop_position';
import { isLeftByDrag } from '../../widgets/lists/left_by_drag';
import { endLayoutDrag, getDragSource } from './layout_drag';
import { getPaneHost } from './pane_hosts';
import { settleTab } from './settle';

interface PaneDrop {
  paneId: string;
  position: DropPosition;
  rejected: boolean;
}

/** Lets a dragged pane drop on the other panes of its tab. */
export function usePaneDrop(page: { serverKey: string; disabled?: boolean; singlePane?: boolean }) {
  const layouts = usePaneLayoutTree();
  /** Where the dragged pane would land now. */
  const drop = shallowRef<PaneDrop>();

  function draggedPane(): string | undefined {
    const source = getDragSource();
    const isOurs = source?.kind === 'pane' && source.serverKey === page.serverKey;
    return isOurs && !page.disabled && !page.singlePane ? source.paneId : undefined;
  }

  function isAccepted(tabId: string, paneId: string, position: DropPosition): boolean {
    const source = getDragSource();
    if (!source || source.tabId !== tabId) return false;
    // A swap adds no split and moves no border, so neither depth nor size needs a check.
    if (position === 'center') return true;
    // Only local tabs are measured; for others the size stays undefined, and just the limits of
    // the layout count.
    const host = source.resourceKind === 'local' ? getPaneHost(tabId) : undefined;
    const size = host && { width: host.clientWidth, height: host.clientHeight };
    return layouts.canMovePane(tabId, source.paneId, paneId, position, size);
  }

  function dragOver(event: DragEvent, tabId: string, paneId: string): void {
    const dragged = draggedPane();
    if (!dragged || dragged === paneId || getDragSource()?.tabId !== tabId) return;
    if (!(event.currentTarget instanceof Element)) return;
    const position = dropPosition(event, event.currentTarget.getBoundingClientRect());
    const rejected = !isAccepted(tabId, paneId, position);
    drop.value = { paneId, position, rejected };
    if (rejected) return;
    // The browser fires no drop on an element whose dragover keeps its default, so a rejected
    // position can't be dropped on.
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'move';
  }

  function dragLeave(event: DragEvent): void {
    if (isLeftByDrag(event)) clear();
  }

  function dropOn(event: DragEvent, tabId: string, paneId: string): void {
    const dragged = draggedPane();
    const { value: target } = drop;
    if (!dragged || target?.paneId !== paneId || target.rejected) return;
    event.preventDefault();
    const { position } = target;
    const isMoved =
      position === 'center'
        ? layouts.swapPanes(tabId, dragged, paneId)
        : layouts.movePane(tabId, dragged, paneId, position);
    // The drag ends even if the layout has refused the change. `dragged` was read before, because
    // this empties the shared source.
    clear();
    endLayoutDrag();
    if (!isMoved) return;
    layouts.setFocusedPane(tabId, dragged);
    void settleTab(tabId);
  }

  function clear(): void {
    drop.value = undefined;
  }

  /** Ends the drag when the page disappears during it. */
  function abandon(): void {
    // A drag that began on another page goes on when this one disappears.
    if (draggedPane()) endLayoutDrag();
    clear();
  }
  onDeactivated(abandon);
  onUnmounted(abandon);

  return { drop, dragOver, dragLeave, dropOn, clear };
}
