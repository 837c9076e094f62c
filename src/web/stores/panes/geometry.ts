import {
  appendNode,
  leavesOf,
  newLeaf,
  type PaneLayout,
  type PaneNode,
  type SplitDirection,
} from './pane_tree';

/** In a pane with fewer pixels than this, nobody can work. */
const MIN_PANE_WIDTH_PX = 180;
const MIN_PANE_HEIGHT_PX = 120;

export function leastSize(direction: SplitDirection): number {
  return direction === 'row' ? MIN_PANE_WIDTH_PX : MIN_PANE_HEIGHT_PX;
}

/** In percent. Shares of a hundred don't add up exactly. */
const TOLERANCE = 0.01;

/** A rectangle in percent of the tab's area. */
export interface Rect {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface Size {
  width: number;
  height: number;
}

/** The line between a branch's child at `index` and the next one. In a "row" it is vertical. */
export interface Divider {
  nodeId: string;
  direction: SplitDirection;
  index: number;
  left: number;
  top: number;
  span: number;
}

interface LayoutGeometry {
  paneRects: Map<string, Rect>;
  branchRects: Map<string, Rect>;
  dividers: Divider[];
}

export type PaneSide = 'left' | 'right' | 'up' | 'down';

/** Where each pane, each branch and each line between panes stands. */
export function computeLayoutGeometry(layout: PaneLayout): LayoutGeometry {
  const geometry: LayoutGeometry = { paneRects: new Map(), branchRects: new Map(), dividers: [] };
  place(layout.root, { left: 0, top: 0, width: 100, height: 100 }, geometry);
  return geometry;
}

function place(node: PaneNode, rect: Rect, geometry: LayoutGeometry): void {
  if (node.kind === 'leaf') {
    geometry.paneRects.set(node.paneId, rect);
    return;
  }
  const { nodeId, direction, children } = node;
  geometry.branchRects.set(nodeId, rect);
  const total = children.reduce((sum, child) => sum + child.weight, 0);
  let { left, top } = rect;
  children.forEach((child, index) => {
    const share = total > 0 ? child.weight / total : 1 / children.length;
    const width = direction === 'row' ? rect.width * share : rect.width;
    const height = direction === 'row' ? rect.height : rect.height * share;
    place(child, { left, top, width, height }, geometry);
    if (direction === 'row') left += width;
    else top += height;
    if (index === children.length - 1) return;
    const span = direction === 'row' ? rect.height : rect.width;
    geometry.dividers.push({ nodeId, direction, index, left, top, span });
  });
}

/** Where a pane from another tab would stand in this one. */
export function landingRect(layout: PaneLayout): Rect | undefined {
  const draft = structuredClone(layout);
  const leaf = newLeaf();
  appendNode(draft, leaf, 'row');
  return computeLayoutGeometry(draft).paneRects.get(leaf.paneId);
}

/**
 * The weights of a branch after the line behind the child at `index` has moved by `pixels`. `extent` is the
 * branch's length in pixels. Both neighbours keep the least size; if they are too small already, nothing
 * moves.
 */
export function moveDivider(
  weights: number[],
  { direction, index }: Pick<Divider, 'direction' | 'index'>,
  pixels: number,
  extent: number,
): number[] {
  const [before, after] = [weights[index], weights[index + 1]];
  if (before === undefined || after === undefined || extent <= 0) return weights;
  const unitsPerPixel = weights.reduce((sum, weight) => sum + weight, 0) / extent;
  const least = leastSize(direction) * unitsPerPixel;
  if (before + after < 2 * least) return weights;
  const change = Math.min(after - least, Math.max(least - before, pixels * unitsPerPixel));
  return weights.with(index, before + change).with(index + 1, after - change);
}

/** Whether every pane has room to work in. */
export function layoutFits(layout: PaneLayout, size: Size): boolean {
  return [...computeLayoutGeometry(layout).paneRects.values()].every(
    ({ width, height }) =>
      (width / 100) * size.width >= MIN_PANE_WIDTH_PX && (height / 100) * size.height >= MIN_PANE_HEIGHT_PX,
  );
}

/** The id of the nearest pane on that side, or empty. Of equally near ones, it is the upper or left one. */
export function adjacentPane(layout: PaneLayout, paneId: string, side: PaneSide): string {
  const { paneRects } = computeLayoutGeometry(layout);
  const from = paneRects.get(paneId);
  if (!from) return '';
  const best = { paneId: '', gap: Number.POSITIVE_INFINITY, start: 0 };
  for (const leaf of leavesOf(layout.root)) {
    const rect = paneRects.get(leaf.paneId);
    if (!rect || leaf.paneId === paneId) continue;
    const { gap, overlap, start } = compare(from, rect, side);
    if (gap < -TOLERANCE || overlap <= TOLERANCE) continue;
    const isNearer = gap < best.gap - TOLERANCE;
    const isTied = Math.abs(gap - best.gap) <= TOLERANCE;
    if (isNearer || (isTied && start < best.start)) Object.assign(best, { paneId: leaf.paneId, gap, start });
  }
  return best.paneId;
}

function compare(from: Rect, to: Rect, side: PaneSide): { gap: number; overlap: number; start: number } {
  const gap = {
    left: from.left - (to.left + to.width),
    right: to.left - (from.left + from.width),
    up: from.top - (to.top + to.height),
    down: to.top - (from.top + from.height),
  }[side];
  if (side === 'left' || side === 'right') {
    const end = Math.min(from.top + from.height, to.top + to.height);
    return { gap, overlap: end - Math.max(from.top, to.top), start: to.top };
  }
  const end = Math.min(from.left + from.width, to.left + to.width);
  return { gap, overlap: end - Math.max(from.left, to.left), start: to.left };
}
