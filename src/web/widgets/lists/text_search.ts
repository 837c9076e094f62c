/** The words of a search, each of which is looked for by itself. */
export const wordsOf = (query: string) => query.toLowerCase().match(/\S+/g) ?? [];

/** Those of the words that don't stand in the text, ignoring case. */
export function missingIn(text: string, words: readonly string[]): readonly string[] {
  const lower = text.toLowerCase();
  return words.filter((word) => !lower.includes(word));
}

/**
 * Makes a function that tells whether a text contains all words of the query, in whatever order. An empty
 * query matches everything.
 */
export function searchFor(query: string): (text: string) => boolean {
  const words = wordsOf(query);
  return (text) => missingIn(text, words).length === 0;
}

/**
 * The part of a tree that matches a search, and the keys of the groups to unfold, outer ones first. A group
 * that matches keeps all its members, and words in its name needn't stand in theirs; a group without members
 * is never shown. With an empty query, everything stays and nothing is unfolded.
 */
export function searchTree<Node extends { children?: Node[] | undefined }>(
  tree: Node[],
  query: string,
  textOf: (node: Node) => string,
  keyOf: (node: Node) => string,
): { nodes: Node[]; keys: string[] } {
  const words = wordsOf(query);
  const isSearched = words.length > 0;
  const keys: string[] = [];

  function keep(nodes: Node[], wanted: readonly string[]): Node[] {
    return nodes.flatMap((node) => {
      const missing = missingIn(textOf(node), wanted);
      if (!node.children) return missing.length === 0 ? node : [];
      keys.push(keyOf(node));
      const children = keep(node.children, missing);
      if (children.length > 0 || !isSearched) return { ...node, children };
      keys.pop();
      return [];
    });
  }

  return { nodes: keep(tree, words), keys: isSearched ? keys : [] };
}
