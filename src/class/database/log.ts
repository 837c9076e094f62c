import { dirname } from 'node:path';
import type { Database } from 'better-sqlite3';
import { roomIn } from '../../common/disk_room';
import { CodedError } from '../../common/errors';
import { say } from '../../common/say';
import { inThread } from './in_thread';

/**
 * In pages of 4 KB. A log starts anew once nothing of it is left to take over, which never happens while somebody
 * writes all the time. Above this length, writers wait until it has: for two visits to the disk.
 */
const HOLD_WRITERS_ABOVE = 25_000;
/** Should the thread fail, the log must not grow for ever. */
const EMPTY_HERE_ABOVE = 100_000;
/** How often a log is tried that somebody still reads from, and the pause in between. */
const TRIES = 600;
const TRY_AGAIN_AFTER_MS = 100;

/** Begins the log anew. SQLite would keep all writers waiting until the last reader has ended, so this one asks again. */
const BEGIN_ANEW = `
  const pause = (ms) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
  const beginAnew = () => {
    database.pragma('busy_timeout = 0');
    for (let tries = 0; tries < ${TRIES} && database.pragma('wal_checkpoint(TRUNCATE)')[0].busy; tries++)
      pause(${TRY_AGAIN_AFTER_MS});
  };
`;
const EMPTY_LOG = `
  ${BEGIN_ANEW}
  const [{ log }] = database.pragma('wal_checkpoint(PASSIVE)');
  if (log > ${HOLD_WRITERS_ABOVE}) beginAnew();
`;

/** In bytes: a page of memory, and many times what the index of a short log takes. */
const MEMORY_PAGE = 4096n;
const ROOM_FOR_INDEX = 1024n * 1024n;

/**
 * Belongs ahead of the first look at a file that has such a log. Its index is mapped into memory, and on a disk whose
 * blocks are smaller than a page that has holes: when there is no room to fill them, the system ends the program.
 */
export function requireRoomForIndex(file: string): void {
  const room = roomIn(dirname(file));
  if (room && room.blockSize < MEMORY_PAGE && room.freeBlocks * room.blockSize < ROOM_FOR_INDEX)
    throw new CodedError(say('DISK_FULL'), 'ENOSPC');
}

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

/** For what was deleted: it stands there until then. */
const ERASE_LOG = `
  ${BEGIN_ANEW}
  database.pragma('wal_checkpoint(PASSIVE)');
  beginAnew();
`;

/** In pages of 4 KB. Writers wait for so many, which takes a disk that isn't busy 1 ms. */
const MOST_GIVEN_BACK_AT_ONCE = 200;
const LONGEST_MS = 2;

/** A gigabyte can take a minute. */
const GIVE_ROOM_BACK = `
  ${BEGIN_ANEW}
  const emptyPages = () => database.pragma('freelist_count', { simple: true });
  let atOnce = 1;
  for (let left = emptyPages(), before = Infinity; left < before; before = left, left = emptyPages()) {
    const start = performance.now();
    database.exec('PRAGMA incremental_vacuum(' + atOnce + ')');
    const isQuick = performance.now() - start < ${LONGEST_MS};
    atOnce = isQuick ? Math.min(2 * atOnce, ${MOST_GIVEN_BACK_AT_ONCE}) : Math.ceil(atOnce / 2);
    pause(1);
  }
  database.pragma('wal_checkpoint(PASSIVE)');
  beginAnew();
`;

export const eraseLog = (file: string): Promise<void> => inThread(file, ERASE_LOG);

export const emptyLog = (file: string): Promise<void> => inThread(file, EMPTY_LOG);

/** What was deleted has left empty places in the file, which go back to the disk where the file is made for that. */
export const giveRoomBack = (file: string): Promise<void> => inThread(file, GIVE_ROOM_BACK);
