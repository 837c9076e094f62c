import { shallowReactive } from 'vue';
import { adjacentPane, layoutFits, type PaneSide, type Size } from './geometry';
import {
  appendNode,
  branchesOf,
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

/** More panes than this show too little each. */
export const MAX_PANES_PER_TAB = 8;
/** Deeper nesting is hard to grasp, and harder to take apart again. */
export const MAX_SPLIT_DEPTH = 3;

export type DropSide = 'left' | 'right' | 'top' | 'bottom';

/**
 * The arrangement of every tab's panes, on servers and on this machine. A layout is never changed in place:
 * each operation works on a copy, which takes the layout's place when everything has gone well.
 */
const layouts = shallowReactive(new Map<string, PaneLayout>());

function change(tabId: string, apply: (draft: PaneLayout) => boolean): boolean {
  const draft = structuredClone(layouts.get(tabId));
  if (!draft || !apply(draft)) return false;
  layouts.set(tabId, draft);
  return true;
}

function isWithinLimits(layout: PaneLayout, size?: Size): boolean {
  return (
    leavesOf(layout.root).length <= MAX_PANES_PER_TAB &&
    depthOf(layout.root) <= MAX_SPLIT_DEPTH &&
    (!size || layoutFits(layout, size))
  );
}

/** The tab's layout; a tab without one gets a single pane. */
export function ensureLayout(tabId: string): PaneLayout {
  const layout = layouts.get(tabId);
  if (layout) return layout;
  const root = newLeaf();
  const created = { root, focusedPaneId: root.paneId };
  layouts.set(tabId, created);
  return created;
}

export function getLayout(tabId: string): PaneLayout | undefined {
  return layouts.get(tabId);
}

export function removeLayout(tabId: string): void {
  layouts.delete(tabId);
}

/** In reading order. */
export function listPaneIds(tabId: string): string[] {
  const layout = layouts.get(tabId);
  return layout ? leavesOf(layout.root).map(({ paneId }) => paneId) : [];
}

export function getFocusedPane(tabId: string): string {
  return layouts.get(tabId)?.focusedPaneId ?? '';
}

export function setFocusedPane(tabId: string, paneId: string): void {
  if (getFocusedPane(tabId) === paneId) return;
  change(tabId, (draft) => {
    draft.focusedPaneId = paneId;
    return findPane(draft.root, paneId) !== undefined;
  });
}

/** Comes with every piece of output, and mostly says nothing new. */
export function setPaneStatus(tabId: string, paneId: string, status: number): void {
  const layout = layouts.get(tabId);
  if (!layout || findPane(layout.root, paneId)?.leaf.status === status) return;
  change(tabId, ({ root }) => {
    const leaf = findPane(root, paneId)?.leaf;
    if (leaf) leaf.status = status;
    return leaf !== undefined;
  });
}

/** 2 as soon as one pane has failed, 1 when all are connected, otherwise 0. */
export function getTabStatus(tabId: string): 0 | 1 | 2 {
  const layout = layouts.get(tabId);
  const statuses = layout ? leavesOf(layout.root).map(({ status }) => status) : [0];
  if (statuses.some((status) => status >= 2)) return 2;
  return statuses.every((status) => status === 1) ? 1 : 0;
}

export function hasConnectedPane(tabId: string): boolean {
  const layout = layouts.get(tabId);
  return layout !== undefined && leavesOf(layout.root).some(({ status }) => status === 1);
}

/** With the size of the tab's area, both halves must be large enough to work in. */
export function canSplit(tabId: string, paneId: string, direction: SplitDirection, size?: Size): boolean {
  const layout = layouts.get(tabId);
  const place = layout && findPane(layout.root, paneId);
  if (!place || leavesOf(layout.root).length >= MAX_PANES_PER_TAB) return false;
  if (place.parent?.direction !== direction && depthOf(layout.root) >= MAX_SPLIT_DEPTH) return false;
  if (!size) return true;
  const draft = structuredClone(layout);
  return splitIn(draft, paneId, direction, newLeaf()) && layoutFits(draft, size);
}

function splitIn(layout: PaneLayout, paneId: string, direction: SplitDirection, leaf: PaneLeaf): boolean {
  const place = findPane(layout.root, paneId);
  if (place) insertBeside(layout, place, leaf, direction, true);
  return place !== undefined;
}

/** Gives half of a pane's room to a new one on its right ("row") or below it, and returns the new one's id. */
export function splitPane(tabId: string, paneId: string, direction: SplitDirection): string | undefined {
  if (!canSplit(tabId, paneId, direction)) return undefined;
  const leaf = newLeaf();
  return change(tabId, (draft) => splitIn(draft, paneId, direction, leaf)) ? leaf.paneId : undefined;
}

/** A tab keeps its last pane. */
export function removePane(tabId: string, paneId: string): boolean {
  return detachLeaf(tabId, paneId) !== undefined;
}

export function canDetachPane(tabId: string, paneId: string): boolean {
  const layout = layouts.get(tabId);
  return layout !== undefined && findPane(layout.root, paneId)?.parent !== undefined;
}

/** Takes a pane out of its tab, for another one. */
export function detachLeaf(tabId: string, paneId: string): PaneLeaf | undefined {
  let leaf: PaneLeaf | undefined;
  change(tabId, (draft) => {
    leaf = takeOut(draft, paneId);
    return leaf !== undefined;
  });
  return leaf;
}

/** Makes a detached pane the only one of a tab that was never shown. */
export function adoptLeaf(tabId: string, leaf: PaneLeaf): boolean {
  if (layouts.has(tabId)) return false;
  layouts.set(tabId, { root: { ...leaf, weight: 1 }, focusedPaneId: leaf.paneId });
  return true;
}

/** Two panes trade places; each place keeps its size. */
export function swapPanes(tabId: string, one: string, other: string): boolean {
  return change(tabId, ({ root }) => {
    const [a, b] = [findPane(root, one), findPane(root, other)];
    if (one === other || !a?.parent || !b?.parent) return false;
    [a.leaf.weight, b.leaf.weight] = [b.leaf.weight, a.leaf.weight];
    a.parent.children[a.index] = b.leaf;
    b.parent.children[b.index] = a.leaf;
    return true;
  });
}

function moveWithin(layout: PaneLayout, sourceId: string, targetId: string, side: DropSide): boolean {
  const direction = side === 'left' || side === 'right' ? 'row' : 'column';
  const after = side === 'right' || side === 'bottom';
  const [source, target] = [findPane(layout.root, sourceId), findPane(layout.root, targetId)];
  if (!source?.parent || !target || sourceId === targetId) return false;
  if (source.parent === target.parent && source.parent.direction === direction) {
    const without = target.index - (target.index > source.index ? 1 : 0);
    if (without + (after ? 1 : 0) === source.index) return false;
  }
  takeOut(layout, sourceId);
  const place = findPane(layout.root, targetId);
  if (place) insertBeside(layout, place, source.leaf, direction, after);
  return place !== undefined && depthOf(layout.root) <= MAX_SPLIT_DEPTH;
}

/** Puts a pane at a side of another one of its tab; false when it is there already. */
export function movePane(tabId: string, sourceId: string, targetId: string, side: DropSide): boolean {
  return change(tabId, (draft) => moveWithin(draft, sourceId, targetId, side));
}

export function canMovePane(
  tabId: string,
  sourceId: string,
  targetId: string,
  side: DropSide,
  size?: Size,
): boolean {
  const draft = structuredClone(layouts.get(tabId));
  if (!draft || !moveWithin(draft, sourceId, targetId, side)) return false;
  return !size || layoutFits(draft, size);
}

/** The target tab with something more in it, as long as that keeps within the limits. */
function withAppended(
  targetTabId: string,
  node: PaneNode,
  direction: SplitDirection,
  size?: Size,
): PaneLayout | undefined {
  const draft = structuredClone(layouts.get(targetTabId));
  if (!draft) return undefined;
  appendNode(draft, structuredClone(node), direction);
  return isWithinLimits(draft, size) ? draft : undefined;
}

export function canMovePaneToTab(
  sourceTabId: string,
  paneId: string,
  targetTabId: string,
  direction: SplitDirection,
  size?: Size,
): boolean {
  const source = layouts.get(sourceTabId);
  const place = source && findPane(source.root, paneId);
  if (!place?.parent || sourceTabId === targetTabId) return false;
  return withAppended(targetTabId, place.leaf, direction, size) !== undefined;
}

export function movePaneToTab(
  sourceTabId: string,
  paneId: string,
  targetTabId: string,
  direction: SplitDirection,
): boolean {
  if (!canMovePaneToTab(sourceTabId, paneId, targetTabId, direction)) return false;
  const leaf = detachLeaf(sourceTabId, paneId);
  const target = leaf && withAppended(targetTabId, leaf, direction);
  if (target) layouts.set(targetTabId, { ...target, focusedPaneId: paneId });
  return target !== undefined;
}

export function canMergeTabs(
  sourceTabId: string,
  targetTabId: string,
  direction: SplitDirection,
  size?: Size,
): boolean {
  const source = layouts.get(sourceTabId);
  if (!source || sourceTabId === targetTabId) return false;
  return withAppended(targetTabId, source.root, direction, size) !== undefined;
}

/** Puts all panes of a tab into another one; they keep their ids, and so their sessions. */
export function mergeTabs(sourceTabId: string, targetTabId: string, direction: SplitDirection): boolean {
  const source = layouts.get(sourceTabId);
  if (!source || sourceTabId === targetTabId) return false;
  const target = withAppended(targetTabId, source.root, direction);
  if (!target) return false;
  layouts.delete(sourceTabId);
  layouts.set(targetTabId, { ...target, focusedPaneId: source.focusedPaneId });
  return true;
}

export function getBranchWeights(tabId: string, nodeId: string): number[] {
  const layout = layouts.get(tabId);
  const branch = layout && branchesOf(layout.root).find((one) => one.nodeId === nodeId);
  return branch?.children.map(({ weight }) => weight) ?? [];
}

export function setBranchWeights(tabId: string, nodeId: string, weights: number[]): void {
  change(tabId, ({ root }) => {
    const branch = branchesOf(root).find((one) => one.nodeId === nodeId);
    if (branch?.children.length !== weights.length) return false;
    branch.children.forEach((child, index) => {
      child.weight = weights[index] ?? child.weight;
    });
    return true;
  });
}

/** The pane next to another one on that side; empty when there is none. */
export function findAdjacentPane(tabId: string, paneId: string, side: PaneSide): string {
  const layout = layouts.get(tabId);
  return layout ? adjacentPane(layout, paneId, side) : '';
}
