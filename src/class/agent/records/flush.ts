import { open } from 'node:fs/promises';
import { agentDatabase } from './database';

/**
 * Waits until all that is stored so far outlasts a power cut. Belongs between writing down what is about to be done
 * and doing it; where it fails, it must not be done.
 */
export async function flushAgentDatabase(): Promise<void> {
  // Not the database itself: closing that would drop the locks on it.
  const log = await open(`${agentDatabase().$client.name}-wal`, 'r+');
  try {
    await log.datasync();
  } finally {
    await log.close();
  }
}
