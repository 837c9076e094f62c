import { sha256 } from '../../../common/digest';

/** The same text for equal values, whatever the order of their members. */
export function canonicalAgentArguments(value: unknown): string {
  return JSON.stringify(inOrder(value));
}

/**
 * The digest is stored with calls, approvals and grants and compared with them later, so equal arguments must
 * always give the same one.
 */
export function hashAgentArguments(value: unknown): string {
  return sha256(canonicalAgentArguments(value));
}

function inOrder(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(inOrder);
  if (typeof value !== 'object' || value === null) return value;
  const members = new Map(Object.entries(value));
  // Members are defined, not assigned: one named __proto__ would get lost, and two calls would look alike.
  return Object.fromEntries([...members.keys()].sort().map((name) => [name, inOrder(members.get(name))]));
}
