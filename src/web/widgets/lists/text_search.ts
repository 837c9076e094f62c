/** Whether a text holds what somebody looks for in a list; upper and lower case are alike, and nothing finds all. */
export function searchFor(query: string): (text: string) => boolean {
  const wanted = query.trim().toLowerCase();
  return (text) => text.toLowerCase().includes(wanted);
}

/**
 * What a search leaves of a tree, and the keys of the groups to unfold, outer before inner. A group that is found keeps
 * all that it has; without anything in it none is shown. With nothing to look for, all is there and nothing unfolds.
 */
export function searchTree<Node extends { children?: Node[] | undefined }>(
  tree: Node[],
  query: string,
  textOf: (node: Node) => string,
  keyOf: (node: Node) => string,
): { nodes: Node[]; keys: string[] } {
  const isSearched = query.trim() !== '';
  const keys: string[] = [];
  const holds = searchFor(query);

  function keep(nodes: Node[], isFound: boolean): Node[] {
    return nodes.flatMap((node) => {
      const isKept = isFound || holds(textOf(node));
      if (!node.children) return isKept ? node : [];
      keys.push(keyOf(node));
      const children = keep(node.children, isKept);
      if (children.length > 0 || !isSearched) return { ...node, children };
      keys.pop();
      return [];
    });
  }

  return { nodes: keep(tree, false), keys: isSearched ? keys : [] };
}
