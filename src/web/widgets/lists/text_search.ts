/**
 * Makes a function that tells whether a text contains the query, ignoring case. An empty query matches
 * everything.
 */
export function searchFor(query: string): (text: string) => boolean {
  const wanted = query.trim().toLowerCase();
  return (text) => text.toLowerCase().includes(wanted);
}

/**
 * The part of a tree that matches a search, and the keys of the groups to unfold, outer ones first. A group
 * that matches keeps all its members; a group without members is never shown. With an empty query, everything
 * stays and nothing is unfolded.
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
