/**
 * Changes to the panes of a tab. Each is made to a copy of the layout, which is thrown away if the change
 * fails.
 */
import { layoutFits, type Size } from './geometry';
import {
  appendNode,
  depthOf,
  findPane,
  insertBeside,
  leavesOf,
  newLeaf,
  type PaneLayout,
  type PaneLeaf,
  type PaneNode,
  type SplitDirection,
  takeOut,
} from './pane_tree';

/** With more panes than this, each shows too little. */
const MAX_PANES_PER_TAB = 8;
/** Deeper nesting is hard to grasp, and harder to take apart again. */
const MAX_SPLIT_DEPTH = 3;

export type DropSide = 'left' | 'right' | 'top' | 'bottom';

/**
 * Whether a pane can be split. With the size of the tab's area, both halves must be large enough to work in.
 */
export function allowsSplit(
  layout: PaneLayout,
  paneId: string,
  direction: SplitDirection,
  size?: Size,
): boolean {
  const place = findPane(layout.root, paneId);
  if (!place || leavesOf(layout.root).length >= MAX_PANES_PER_TAB) return false;
  if (place.parent?.direction !== direction && depthOf(layout.root) >= MAX_SPLIT_DEPTH) return false;
  if (!size) return true;
  const draft = structuredClone(layout);
  return splitIn(draft, paneId, direction, newLeaf()) && layoutFits(draft, size);
}

export function splitIn(
  draft: PaneLayout,
  paneId: string,
  direction: SplitDirection,
  leaf: PaneLeaf,
): boolean {
  const place = findPane(draft.root, paneId);
  if (place) insertBeside(draft, place, leaf, direction, true);
  return place !== undefined;
}

export function swapIn({ root }: PaneLayout, one: string, other: string): boolean {
  const [a, b] = [findPane(root, one), findPane(root, other)];
  if (one === other || !a?.parent || !b?.parent) return false;
  [a.leaf.weight, b.leaf.weight] = [b.leaf.weight, a.leaf.weight];
  a.parent.children[a.index] = b.leaf;
  b.parent.children[b.index] = a.leaf;
  return true;
}

export function moveIn(draft: PaneLayout, sourceId: string, targetId: string, side: DropSide): boolean {
  const direction = side === 'left' || side === 'right' ? 'row' : 'column';
  const after = side === 'right' || side === 'bottom';
  const [source, target] = [findPane(draft.root, sourceId), findPane(draft.root, targetId)];
  if (!source?.parent || !target || sourceId === targetId) return false;
  if (source.parent === target.parent && source.parent.direction === direction) {
    const without = target.index - (target.index > source.index ? 1 : 0);
    if (without + (after ? 1 : 0) === source.index) return false;
  }
  takeOut(draft, sourceId);
  const place = findPane(draft.root, targetId);
  if (place) insertBeside(draft, place, source.leaf, direction, after);
  return place !== undefined && depthOf(draft.root) <= MAX_SPLIT_DEPTH;
}

/** A copy of the layout with `node` added to it; undefined if that exceeds the limits. */
export function withAppended(
  layout: PaneLayout,
  node: PaneNode,
  direction: SplitDirection,
  size?: Size,
): PaneLayout | undefined {
  const draft = structuredClone(layout);
  appendNode(draft, structuredClone(node), direction);
  const isWithinLimits =
    leavesOf(draft.root).length <= MAX_PANES_PER_TAB && depthOf(draft.root) <= MAX_SPLIT_DEPTH;
  return isWithinLimits && (!size || layoutFits(draft, size)) ? draft : undefined;
}
