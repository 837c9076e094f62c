import { timeId } from '../../time_id';

export type SplitDirection = 'row' | 'column';

/** A pane. `status` is 0 while it connects or rests, 1 connected, 2 or more ended or failed. */
export interface PaneLeaf {
  kind: 'leaf';
  paneId: string;
  /** The pane's share of the room, relative to the weights of its siblings. */
  weight: number;
  status: number;
  /**
   * The id of the terminal's session. When the page is loaded again, it takes the session over by this id.
   */
  sessionId?: string;
}

/** Panes side by side ("row") or stacked ("column"). There are always at least two. */
interface PaneBranch {
  kind: 'branch';
  nodeId: string;
  direction: SplitDirection;
  weight: number;
  children: PaneNode[];
}

export type PaneNode = PaneLeaf | PaneBranch;

/** How the panes of one tab are arranged. */
export interface PaneLayout {
  root: PaneNode;
  /** The pane that gets the keys and commands, and that is split. */
  focusedPaneId: string;
}

interface PanePlace {
  leaf: PaneLeaf;
  /** Missing for a tab's only pane. */
  parent?: PaneBranch;
  index: number;
}

export function newLeaf(): PaneLeaf {
  return { kind: 'leaf', paneId: `pane-${timeId()}`, weight: 1, status: 0 };
}

function newBranch(direction: SplitDirection, weight: number, children: PaneNode[]): PaneBranch {
  return { kind: 'branch', nodeId: `node-${timeId()}`, direction, weight, children };
}

/** All panes below a node in reading order. */
export function leavesOf(node: PaneNode): PaneLeaf[] {
  return node.kind === 'leaf' ? [node] : node.children.flatMap(leavesOf);
}

export function depthOf(node: PaneNode): number {
  return node.kind === 'leaf' ? 0 : 1 + Math.max(...node.children.map(depthOf));
}

export function branchesOf(node: PaneNode): PaneBranch[] {
  return node.kind === 'leaf' ? [] : [node, ...node.children.flatMap(branchesOf)];
}

export function findPane(root: PaneNode, paneId: string): PanePlace | undefined {
  if (root.kind === 'leaf') return root.paneId === paneId ? { leaf: root, index: 0 } : undefined;
  for (const parent of branchesOf(root)) {
    const index = parent.children.findIndex((child) => child.kind === 'leaf' && child.paneId === paneId);
    const leaf = parent.children[index];
    if (leaf?.kind === 'leaf') return { leaf, parent, index };
  }
  return undefined;
}

function replaceNode(layout: PaneLayout, node: PaneNode, next: PaneNode): void {
  next.weight = node.weight;
  const parent = branchesOf(layout.root).find(({ children }) => children.includes(node));
  if (parent) parent.children.splice(parent.children.indexOf(node), 1, next);
  else layout.root = next;
}

/**
 * Takes a pane out, unless it is the only one. A neighbour gets its room, and also the focus if the pane had
 * it.
 */
export function takeOut(layout: PaneLayout, paneId: string): PaneLeaf | undefined {
  const place = findPane(layout.root, paneId);
  if (!place?.parent) return undefined;
  const { leaf, parent, index } = place;
  parent.children.splice(index, 1);
  const neighbour = parent.children[index] ?? parent.children[index - 1];
  if (!neighbour) return undefined;
  neighbour.weight += leaf.weight;
  if (parent.children.length === 1) replaceNode(layout, parent, neighbour);
  if (layout.focusedPaneId === paneId) layout.focusedPaneId = leavesOf(neighbour)[0]?.paneId ?? '';
  return leaf;
}

/** Puts a pane before or after another one, which gives it half of its room, and focuses the new one. */
export function insertBeside(
  layout: PaneLayout,
  { leaf: target, parent, index }: PanePlace,
  leaf: PaneLeaf,
  direction: SplitDirection,
  after: boolean,
): void {
  layout.focusedPaneId = leaf.paneId;
  if (parent?.direction === direction) {
    target.weight /= 2;
    leaf.weight = target.weight;
    parent.children.splice(after ? index + 1 : index, 0, leaf);
    return;
  }
  const branch = newBranch(direction, target.weight, []);
  replaceNode(layout, target, branch);
  branch.children = after ? [target, leaf] : [leaf, target];
  target.weight = 1;
  leaf.weight = 1;
}

/** Adds a pane, or all panes of another tab, at the right end or the bottom. */
export function appendNode(layout: PaneLayout, node: PaneNode, direction: SplitDirection): void {
  const { root } = layout;
  const last = root.kind === 'branch' && root.direction === direction && root.children.at(-1);
  if (last) {
    last.weight /= 2;
    node.weight = last.weight;
    root.children.push(node);
  } else {
    layout.root = newBranch(direction, 1, [root, node]);
    root.weight = 1;
    node.weight = 1;
  }
}
