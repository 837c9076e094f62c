import type { Database } from 'better-sqlite3';
import { inThread } from './in_thread';

/**
 * In pages of 4 KB. A log starts anew once nothing of it is left to take over, which never happens while somebody
 * writes all the time. Above this length, writers wait until it has: for two visits to the disk.
 */
const HOLD_WRITERS_ABOVE = 25_000;
/** Should the thread fail, the log must not grow for ever. */
const EMPTY_HERE_ABOVE = 100_000;
const EMPTY_LOG = `
  const [{ log }] = database.pragma('wal_checkpoint(PASSIVE)');
  if (log > ${HOLD_WRITERS_ABOVE}) database.pragma('wal_checkpoint(TRUNCATE)');
`;

/**
 * For what changes many times a second: a commit waits for no disk, so that a power cut may take the last ones,
 * and a killed program none.
 */
export function useWriteAheadLog(client: Database): void {
  client.pragma('journal_mode = WAL');
  client.pragma('synchronous = NORMAL');
  client.pragma(`wal_autocheckpoint = ${EMPTY_HERE_ABOVE}`);
}

/** How many pages of the log haven't been taken over into the file. */
export function pagesInLog(client: Database): number {
  const [state] = client.pragma('wal_checkpoint(NOOP)') as [{ log: number; checkpointed: number }];
  return state.log - state.checkpointed;
}

/** In pages of 4 KB: it takes some 1 ms, for which a writer may have to wait. */
const GIVEN_BACK_AT_ONCE = 200;
const REST_MS = 1;

/**
 * For what was deleted: it stands there until then. Its room goes back to the disk, little by little, where the file is
 * made for that. Writers wait for no more than what has come meanwhile.
 */
const ERASE_LOG = `
  const pause = new Int32Array(new SharedArrayBuffer(4));
  const emptyPages = () => database.pragma('freelist_count', { simple: true });
  try {
    for (let left = emptyPages(), before = Infinity; left < before; before = left, left = emptyPages()) {
      database.exec('PRAGMA incremental_vacuum(${GIVEN_BACK_AT_ONCE})');
      Atomics.wait(pause, 0, 0, ${REST_MS});
    }
  } finally {
    database.pragma('wal_checkpoint(PASSIVE)');
    database.pragma('wal_checkpoint(TRUNCATE)');
  }
`;

export const eraseLog = (file: string): Promise<void> => inThread(file, ERASE_LOG);

export const emptyLog = (file: string): Promise<void> => inThread(file, EMPTY_LOG);
