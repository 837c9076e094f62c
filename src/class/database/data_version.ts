import type { Database } from 'better-sqlite3';
import { say } from '../../common/say';
import { inThread } from './in_thread';

/**
 * The form of what a database holds, written into its file. It is raised by hand, and only for what an earlier release
 * would misread or spoil, since that one then can't open the file any more. Releases before 19 counted their encrypted
 * columns here, and set it back to 18: what a raise stands for is done once more then, and must be harmless twice.
 */
const DATA_VERSION = 19;

/** Belongs ahead of everything that writes. */
export function requireKnownVersion(client: Database, file: string): void {
  if (versionOf(client) > DATA_VERSION) throw new Error(say('DATA_FROM_LATER_VERSION', { file }));
}

/**
 * Does what the present version stands for, unless the file has it already. Nothing of what stood there before is left
 * in unused places of the file. It belongs behind the first window: a release that has to give way to the one before it
 * has then changed nothing. What breaks it off, such as a full disk, leaves it to the next start.
 */
export async function raiseVersion(client: Database, change: () => void): Promise<void> {
  // Without room on the disk this run works on a copy in memory.
  if (versionOf(client) === DATA_VERSION || client.memory) return;
  client.transaction(change)();
  await inThread(client.name, `database.exec('VACUUM')`);
  client.pragma(`user_version = ${DATA_VERSION}`);
}

const versionOf = (client: Database) => Number(client.pragma('user_version', { simple: true }));
