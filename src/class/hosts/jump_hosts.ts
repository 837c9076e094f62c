import { and, eq } from 'drizzle-orm';
import { Terminal } from '../../entity/terminal';
import { HostRoute } from '../../types/saved_host';
import { addQueue } from '../cloud/queue';
import type { Transaction } from '../database/open';

/** The hosts that are reached through this one. */
export function usersOfJumpHost(tx: Transaction, id: string): string[] {
  const isUser = and(eq(Terminal.proxyType, HostRoute.jumpHost), eq(Terminal.jumpId, id));
  const users = tx.select({ id: Terminal.id }).from(Terminal).where(isUser).all();
  return users.map((host) => host.id);
}

/** To be called before they are deleted: who was reached through them then is part of what the person has decided. */
export function queueHostDeletions(tx: Transaction, ids: string[]): void {
  for (const id of ids) addQueue('terminal', 'delete', { id, users: usersOfJumpHost(tx, id) }, tx);
}
