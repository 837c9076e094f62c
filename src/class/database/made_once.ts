import type { Transaction } from './open';

const statements = new WeakMap<object, Map<string, unknown>>();

/**
 * Makes a statement only once for each connection and name. With thousands of records, making statements
 * takes several times as long as running them.
 */
export function madeOnce<Statement>(database: Transaction, name: string, make: () => Statement): Statement {
  // All transactions of a connection have the same session.
  const { session } = database as unknown as { session: object };
  const made = statements.get(session) ?? new Map<string, unknown>();
  statements.set(session, made);
  if (!made.has(name)) made.set(name, make());
  return made.get(name) as Statement;
}
