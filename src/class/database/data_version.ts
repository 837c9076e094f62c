import type { Database } from 'better-sqlite3';
import { say } from '../../common/say';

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

/** Does what the present version stands for, whole or not at all, unless the file has it. */
export function raiseVersion(client: Database, change: () => void): void {
  if (versionOf(client) === DATA_VERSION) return;
  client.transaction(() => {
    change();
    client.pragma(`user_version = ${DATA_VERSION}`);
  })();
}

const versionOf = (client: Database) => Number(client.pragma('user_version', { simple: true }));
