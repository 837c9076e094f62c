import { open } from 'node:fs/promises';
import { agentDatabase } from './database';

/**
 * Waits until all that is stored so far outlasts a power cut. This belongs between writing down what is about
 * to be done and doing it: if it fails, that must not be done.
 */
export async function flushAgentDatabase(): Promise<void> {
  // Only the log is opened: closing a second handle to the database file would drop the locks on it.
  const log = await open(`${agentDatabase().$client.name}-wal`, 'r+');
  try {
    await log.datasync();
  } finally {
    await log.close();
  }
}
