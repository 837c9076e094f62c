import { agentResourceRefKey } from '../../../rules/agent_resources';
import { hostAndPort } from '../../../rules/typed_address';
import type { AgentResourceRef } from '../../../types/agent_resource';
import type { FtpNode } from '../../../types/saved_ftp';
import type { HostGroupNode, HostTree, ListedHost } from '../../../types/saved_host';
import { searchFor } from '../../widgets/lists/text_search';
import { treeNodes } from '../../widgets/lists/tree_walk';

/** A line of the tree from which the resources of a task are chosen. */
export interface ScopeNode {
  /** Of a resource that of its reference, which is how choices are kept. */
  key: string;
  title: string;
  detail?: string;
  /** Missing for a group. */
  ref?: AgentResourceRef;
  children?: ScopeNode[];
  /** A task can't be given it now. */
  unavailable?: boolean;
  /** Nor can it be ticked. */
  disabled?: boolean;
  tickable?: boolean;
}

type IsAvailable = (ref: AgentResourceRef) => boolean;

export function hostNodes({ ungroupedTerminals, groups }: HostTree, isAvailable: IsAvailable): ScopeNode[] {
  const hostNode = ({ id, name, user, host, port }: ListedHost) =>
    resourceNode(
      { kind: 'terminal', connectionId: id },
      name,
      `${user}@${hostAndPort(host, port)}`,
      isAvailable,
    );
  const groupNode = ({ id, name, terminals, children }: HostGroupNode): ScopeNode => ({
    key: `terminal-group:${id}`,
    title: name,
    children: [...terminals.map(hostNode), ...children.map(groupNode)],
  });
  return [...ungroupedTerminals.map(hostNode), ...groups.map(groupNode)];
}

export function ftpNodes(nodes: readonly FtpNode[], isAvailable: IsAvailable): ScopeNode[] {
  return nodes.map((node) =>
    node.type === 'group'
      ? { key: `ftp-group:${node.id}`, title: node.name, children: ftpNodes(node.children, isAvailable) }
      : resourceNode(
          { kind: 'ftp', connectionId: node.id },
          node.name,
          node.host && `FTP · ${node.host}`,
          isAvailable,
        ),
  );
}

function resourceNode(
  ref: AgentResourceRef,
  title: string,
  detail: string,
  isAvailable: IsAvailable,
): ScopeNode {
  const unavailable = !isAvailable(ref);
  return { key: agentResourceRefKey(ref), title, detail, ref, unavailable, disabled: unavailable };
}

/**
 * What a search leaves, with the groups that lead there. A group that is found by its own name keeps all it has, unless
 * something in it is found as well: the name of a whole section is a common word. One without anything to choose is
 * never shown.
 */
export function searchScope(nodes: readonly ScopeNode[], query: string): ScopeNode[] {
  const holds = searchFor(query);
  return nodes.flatMap((node) => {
    if (node.children && treeNodes([node]).every(({ ref }) => !ref)) return [];
    const isFound = holds(`${node.title} ${node.detail ?? ''}`);
    const below = searchScope(node.children ?? [], query);
    if (below.length > 0) return { ...node, children: below };
    return isFound ? node : [];
  });
}
