import { agentResourceRefKey } from '../../../rules/agent_resources';
import { hostAndPort } from '../../../rules/typed_address';
import type { AgentResourceRef } from '../../../types/agent_resource';
import type { FtpNode } from '../../../types/saved_ftp';
import type { HostGroupNode, HostTree, ListedHost } from '../../../types/saved_host';
import { missingIn, wordsOf } from '../../widgets/lists/text_search';

/** A row in the tree of machines that a task can act on. */
export interface ScopeNode {
  /** For a machine, the key of its reference, by which choices are stored. */
  key: string;
  title: string;
  detail?: string;
  /** Missing for a section or a group. */
  ref?: AgentResourceRef;
  children?: ScopeNode[];
  /** No task can use the machine at the moment. */
  unavailable?: boolean;
  /** The row can't be ticked. */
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
 * The rows that match a search, with the groups that hold them. Words in a group's own name needn't stand in
 * what it holds, unless something in it has all of them: the names of sections are common words. Groups
 * without a machine never show.
 */
export function searchScope(nodes: readonly ScopeNode[], query: string): ScopeNode[] {
  return holding(nodes, wordsOf(query));
}

function holding(nodes: readonly ScopeNode[], words: readonly string[]): ScopeNode[] {
  return nodes.flatMap((node) => {
    const missing = missingIn(`${node.title} ${node.detail ?? ''}`, words);
    if (!node.children) return missing.length === 0 ? node : [];
    const whole = holding(node.children, words);
    const children =
      whole.length > 0 || missing.length === words.length ? whole : holding(node.children, missing);
    return children.length > 0 ? { ...node, children } : [];
  });
}
