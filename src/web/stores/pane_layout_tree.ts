import { defineStore } from 'pinia';
import { shallowReactive } from 'vue';
import { adjacentPane, layoutFits, type PaneSide, type Size } from './panes/geometry';
import { allowsSplit, type DropSide, moveIn, splitIn, swapIn, withAppended } from './panes/layout_changes';
import {
  branchesOf,
  findPane,
  leavesOf,
  newLeaf,
  type PaneLayout,
  type PaneLeaf,
  type SplitDirection,
  takeOut,
} from './panes/pane_tree';

/**
 * The arrangement of the panes in every tab, for servers and for this machine. A layout is never changed in
 * place: each operation works on a copy, which replaces the layout if everything went well.
 */
export const usePaneLayoutTree = defineStore('paneLayoutTree', () => {
  const layouts = shallowReactive(new Map<string, PaneLayout>());

  function change(tabId: string, apply: (draft: PaneLayout) => boolean): boolean {
    const draft = structuredClone(layouts.get(tabId));
    if (!draft || !apply(draft)) return false;
    layouts.set(tabId, draft);
    return true;
  }

  /** The tab's layout; a tab without one gets a single pane. */
  function ensureLayout(tabId: string): PaneLayout {
    const layout = layouts.get(tabId);
    if (layout) return layout;
    const root = newLeaf();
    const created = { root, focusedPaneId: root.paneId };
    layouts.set(tabId, created);
    return created;
  }

  function getLayout(tabId: string): PaneLayout | undefined {
    return layouts.get(tabId);
  }

  function removeLayout(tabId: string): void {
    layouts.delete(tabId);
  }

  function leavesIn(tabId: string): PaneLeaf[] {
    const layout = layouts.get(tabId);
    return layout ? leavesOf(layout.root) : [];
  }

  /** The ids of a tab's panes in reading order. */
  function listPaneIds(tabId: string): string[] {
    return leavesIn(tabId).map(({ paneId }) => paneId);
  }

  function getFocusedPane(tabId: string): string {
    return layouts.get(tabId)?.focusedPaneId ?? '';
  }

  function setFocusedPane(tabId: string, paneId: string): void {
    if (getFocusedPane(tabId) === paneId) return;
    change(tabId, (draft) => {
      draft.focusedPaneId = paneId;
      return findPane(draft.root, paneId) !== undefined;
    });
  }

  /** Notes a pane's status. This is called with every piece of output, and mostly changes nothing. */
  function setPaneStatus(tabId: string, paneId: string, status: number, sessionId = ''): void {
    const known = leafOf(tabId, paneId);
    if (!known || (known.status === status && known.sessionId === sessionId)) return;
    change(tabId, ({ root }) => {
      const leaf = findPane(root, paneId)?.leaf;
      return leaf !== undefined && Object.assign(leaf, { status, sessionId }) === leaf;
    });
  }

  function leafOf(tabId: string, paneId: string): PaneLeaf | undefined {
    const layout = layouts.get(tabId);
    return layout && findPane(layout.root, paneId)?.leaf;
  }

  /** The session of the terminal that is or was last in the pane; empty when there has been none. */
  const getPaneSession = (tabId: string, paneId: string) => leafOf(tabId, paneId)?.sessionId ?? '';

  const isPaneRunning = (tabId: string, paneId: string) => leafOf(tabId, paneId)?.status === 1;

  /** The status of a whole tab: 2 as soon as one pane has failed, 1 when all are connected, otherwise 0. */
  function getTabStatus(tabId: string): 0 | 1 | 2 {
    const leaves = leavesIn(tabId);
    if (leaves.some(({ status }) => status >= 2)) return 2;
    return leaves.length > 0 && leaves.every(({ status }) => status === 1) ? 1 : 0;
  }

  function hasConnectedPane(tabId: string): boolean {
    return leavesIn(tabId).some(({ status }) => status === 1);
  }

  /**
   * Whether a pane can be split. With the size of the tab's area, both halves must be large enough to work
   * in.
   */
  function canSplit(tabId: string, paneId: string, direction: SplitDirection, size?: Size): boolean {
    const layout = layouts.get(tabId);
    return layout !== undefined && allowsSplit(layout, paneId, direction, size);
  }

  /** Gives half of a pane's room to a new one on its right ("row") or below it, and returns the new one's id. */
  function splitPane(tabId: string, paneId: string, direction: SplitDirection): string | undefined {
    if (!canSplit(tabId, paneId, direction)) return undefined;
    const leaf = newLeaf();
    return change(tabId, (draft) => splitIn(draft, paneId, direction, leaf)) ? leaf.paneId : undefined;
  }

  /** Removes a pane, unless it is the tab's last one. */
  function removePane(tabId: string, paneId: string): boolean {
    return detachLeaf(tabId, paneId) !== undefined;
  }

  function canDetachPane(tabId: string, paneId: string): boolean {
    const layout = layouts.get(tabId);
    return layout !== undefined && findPane(layout.root, paneId)?.parent !== undefined;
  }

  /** Takes a pane out of its tab, so that another tab can have it. */
  function detachLeaf(tabId: string, paneId: string): PaneLeaf | undefined {
    let leaf: PaneLeaf | undefined;
    change(tabId, (draft) => {
      leaf = takeOut(draft, paneId);
      return leaf !== undefined;
    });
    return leaf;
  }

  /** Makes a detached pane the only one of a tab that was never shown. */
  function adoptLeaf(tabId: string, leaf: PaneLeaf): boolean {
    if (layouts.has(tabId)) return false;
    layouts.set(tabId, { root: { ...leaf, weight: 1 }, focusedPaneId: leaf.paneId });
    return true;
  }

  /** Lets two panes change places. Each place keeps its size. */
  function swapPanes(tabId: string, one: string, other: string): boolean {
    return change(tabId, (draft) => swapIn(draft, one, other));
  }

  /** Puts a pane at a side of another one of its tab; false when it is there already. */
  function movePane(tabId: string, sourceId: string, targetId: string, side: DropSide): boolean {
    return change(tabId, (draft) => moveIn(draft, sourceId, targetId, side));
  }

  function canMovePane(
    tabId: string,
    sourceId: string,
    targetId: string,
    side: DropSide,
    size?: Size,
  ): boolean {
    const draft = structuredClone(layouts.get(tabId));
    if (!draft || !moveIn(draft, sourceId, targetId, side)) return false;
    return !size || layoutFits(draft, size);
  }

  /** The target's layout with a pane of another tab in it; undefined when that isn't possible. */
  function withPane(
    sourceTabId: string,
    paneId: string,
    targetTabId: string,
    direction: SplitDirection,
    size?: Size,
  ): PaneLayout | undefined {
    const [source, target] = [layouts.get(sourceTabId), layouts.get(targetTabId)];
    const place = source && findPane(source.root, paneId);
    if (!place?.parent || !target || source === target) return undefined;
    return withAppended(target, place.leaf, direction, size);
  }

  function canMovePaneToTab(...move: Parameters<typeof withPane>): boolean {
    return withPane(...move) !== undefined;
  }

  function movePaneToTab(
    sourceTabId: string,
    paneId: string,
    targetTabId: string,
    direction: SplitDirection,
  ): boolean {
    const target = withPane(sourceTabId, paneId, targetTabId, direction);
    if (!target || !removePane(sourceTabId, paneId)) return false;
    layouts.set(targetTabId, { ...target, focusedPaneId: paneId });
    return true;
  }

  /** The target's layout with all panes of another tab in it; undefined when that isn't possible. */
  function withTab(
    sourceTabId: string,
    targetTabId: string,
    direction: SplitDirection,
    size?: Size,
  ): PaneLayout | undefined {
    const [source, target] = [layouts.get(sourceTabId), layouts.get(targetTabId)];
    if (!source || !target || source === target) return undefined;
    return withAppended(target, source.root, direction, size);
  }

  function canMergeTabs(...merge: Parameters<typeof withTab>): boolean {
    return withTab(...merge) !== undefined;
  }

  /** Moves all panes of a tab into another one. They keep their ids, and so their sessions. */
  function mergeTabs(sourceTabId: string, targetTabId: string, direction: SplitDirection): boolean {
    const target = withTab(sourceTabId, targetTabId, direction);
    if (!target) return false;
    layouts.set(targetTabId, { ...target, focusedPaneId: getFocusedPane(sourceTabId) });
    removeLayout(sourceTabId);
    return true;
  }

  function getBranchWeights(tabId: string, nodeId: string): number[] {
    const layout = layouts.get(tabId);
    const branch = layout && branchesOf(layout.root).find((one) => one.nodeId === nodeId);
    return branch?.children.map(({ weight }) => weight) ?? [];
  }

  function setBranchWeights(tabId: string, nodeId: string, weights: number[]): void {
    change(tabId, ({ root }) => {
      const branch = branchesOf(root).find((one) => one.nodeId === nodeId);
      if (branch?.children.length !== weights.length) return false;
      branch.children.forEach((child, index) => {
        child.weight = weights[index] ?? child.weight;
      });
      return true;
    });
  }

  /** The id of the next pane on that side; empty when there is none. */
  function findAdjacentPane(tabId: string, paneId: string, side: PaneSide): string {
    const layout = layouts.get(tabId);
    return layout ? adjacentPane(layout, paneId, side) : '';
  }

  const readAll = () => [...layouts];

  function restoreAll(entries: ReturnType<typeof readAll>): void {
    for (const [tabId, layout] of entries) layouts.set(tabId, layout);
  }

  return {
    readAll,
    restoreAll,
    getPaneSession,
    isPaneRunning,
    ensureLayout,
    getLayout,
    removeLayout,
    listPaneIds,
    getFocusedPane,
    setFocusedPane,
    setPaneStatus,
    getTabStatus,
    hasConnectedPane,
    canSplit,
    splitPane,
    removePane,
    canDetachPane,
    detachLeaf,
    adoptLeaf,
    swapPanes,
    movePane,
    canMovePane,
    canMovePaneToTab,
    movePaneToTab,
    canMergeTabs,
    mergeTabs,
    getBranchWeights,
    setBranchWeights,
    findAdjacentPane,
  };
});
