type TreeNode<Node> = { children?: Node[] };
type Visit<Node> = (node: Node, index: number, siblings: Node[]) => void;

/**
 * Visits every node with that key. The visitor gets the tree's own list of siblings, so that it can move the
 * node.
 */
export function findTreeNodeByKey<Node extends TreeNode<Node> & { key: unknown }>(
  nodes: Node[],
  key: Node['key'],
  visit: Visit<Node>,
): void {
  walk(nodes, (node) => node.key === key, visit);
}

export function findTreeNodeById<Node extends TreeNode<Node> & { id: unknown }>(
  nodes: Node[],
  id: Node['id'],
  visit: Visit<Node>,
): void {
  walk(nodes, (node) => node.id === id, visit);
}

function walk<Node extends TreeNode<Node>>(
  nodes: Node[],
  matches: (node: Node) => boolean,
  visit: Visit<Node>,
): void {
  for (const node of [...nodes]) {
    if (matches(node)) visit(node, nodes.indexOf(node), nodes);
    else if (node.children) walk(node.children, matches, visit);
  }
}

/** The ids of the groups above a node, outermost first; empty for a node at the top and for an unknown one. */
export function ancestorIdPath<Id, Node extends TreeNode<Node> & { id: Id }>(nodes: Node[], id: Id): Id[] {
  return pathTo(nodes, id) ?? [];
}

function pathTo<Id, Node extends TreeNode<Node> & { id: Id }>(nodes: Node[], id: Id): Id[] | undefined {
  for (const node of nodes) {
    if (node.id === id) return [];
    const below = pathTo(node.children ?? [], id);
    if (below) return [node.id, ...below];
  }
  return undefined;
}

/** All nodes, each before those below it. */
export function treeNodes<Node extends TreeNode<Node>>(nodes: Node[]): Node[] {
  return nodes.flatMap((node) => [node, ...treeNodes(node.children ?? [])]);
}
