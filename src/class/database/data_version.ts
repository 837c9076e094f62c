import type { Database } from 'better-sqlite3';
import { say } from '../../common/say';
import { inThread } from './in_thread';

/**
 * The version of the data's form, which is written into the database file. Raise it only for a change that an
 * earlier release would misread or damage, since that release then can't open the file any more. Releases
 * before 19 counted their encrypted columns in the same place, and set it back to 18. The change is then made
 * once more, so it must be harmless when made twice.
 */
const DATA_VERSION = 19;

/** Call this before anything is written. */
export function requireKnownVersion(client: Database, file: string): void {
  if (versionOf(client) > DATA_VERSION) throw new Error(say('DATA_FROM_LATER_VERSION', { file }));
}

/**
 * Makes the change that the present version stands for, unless the file has it already. Nothing of the old
 * content is left in unused places of the file. Call this after the first window has opened: if a release has
 * to be taken back before that, it has changed nothing. If this is interrupted, for example by a full disk,
 * the next start does it.
 */
export async function raiseVersion(client: Database, change: () => void): Promise<void> {
  // If the disk is full, this run works on a copy in memory, and leaves the change to a later one.
  if (versionOf(client) === DATA_VERSION || client.memory) return;
  client.transaction(change)();
  await inThread(client.name, `database.exec('VACUUM')`);
  client.pragma(`user_version = ${DATA_VERSION}`);
}

const versionOf = (client: Database) => Number(client.pragma('user_version', { simple: true }));
