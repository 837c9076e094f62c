import { eq } from 'drizzle-orm';
import { Terminal } from '../../entity/terminal';
import { HostRoute } from '../../types/saved_host';
import { queueDeletions } from '../cloud/queue';
import type { Transaction } from '../database/open';

/** For each of these hosts, the hosts that use it as their jump host. */
function usersOfJumpHosts(tx: Transaction, ids: string[]): Map<string, string[]> {
  const users = new Map<string, string[]>(ids.map((id) => [id, []]));
  const reached = tx
    .select({ id: Terminal.id, jumpId: Terminal.jumpId })
    .from(Terminal)
    .where(eq(Terminal.proxyType, HostRoute.jumpHost));
  for (const { id, jumpId } of reached.all()) users.get(jumpId)?.push(id);
  return users;
}

export const usersOfJumpHost = (tx: Transaction, id: string): string[] =>
  usersOfJumpHosts(tx, [id]).get(id) ?? [];

/**
 * Call this before the hosts are deleted: the hosts that used them as jump hosts are part of what is sent.
 */
export function queueHostDeletions(tx: Transaction, ids: string[]): void {
  const users = usersOfJumpHosts(tx, ids);
  const deletedAt = Date.now();
  queueDeletions(tx, 'terminal', ids, (id) => ({ users: users.get(id), deletedAt }));
}
