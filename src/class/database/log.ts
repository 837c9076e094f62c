import { dirname } from 'node:path';
import type { Database } from 'better-sqlite3';
import { roomIn } from '../../common/disk_room';
import { CodedError } from '../../common/errors';
import { say } from '../../common/say';
import { inThread } from './in_thread';

/**
 * Above this number of pages of 4 KB, writers wait until the log has started anew, which takes two visits to
 * the disk. It only starts anew by itself once everything in it has been taken over, and that never happens
 * while somebody writes all the time.
 */
const HOLD_WRITERS_ABOVE = 25_000;
/** Above this number of pages the log is emptied in the main thread, in case the other thread has failed. */
const EMPTY_HERE_ABOVE = 100_000;
/** The number of attempts to empty a log that somebody still reads from, and the pause between them. */
const TRIES = 600;
const TRY_AGAIN_AFTER_MS = 100;

/**
 * Starts the log anew. SQLite itself would keep all writers waiting until the last reader has ended, so this
 * tries again and again instead.
 */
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

/** A page of memory, and far more than the index of a short log takes, both in bytes. */
const MEMORY_PAGE = 4096n;
const ROOM_FOR_INDEX = 1024n * 1024n;

/**
 * Call this before a file with a write-ahead log is first read. The log's index is mapped into memory. On a
 * disk whose blocks are smaller than a page it has holes, and if there is no room to fill them, the system
 * kills the program.
 */
export function requireRoomForIndex(file: string): void {
  const room = roomIn(dirname(file));
  if (room && room.blockSize < MEMORY_PAGE && room.freeBlocks * room.blockSize < ROOM_FOR_INDEX)
    throw new CodedError(say('DISK_FULL'), 'ENOSPC');
}

/**
 * Use this for data that changes many times a second. A commit doesn't wait for the disk, so a power cut may
 * lose the last ones; if only the program is killed, none is lost.
 */
export function useWriteAheadLog(client: Database): void {
  client.pragma('journal_mode = WAL');
  client.pragma('synchronous = NORMAL');
  client.pragma(`wal_autocheckpoint = ${EMPTY_HERE_ABOVE}`);
}

/** The number of pages in the log that haven't been taken over into the file. */
export function pagesInLog(client: Database): number {
  const [state] = client.pragma('wal_checkpoint(NOOP)') as [{ log: number; checkpointed: number }];
  return state.log - state.checkpointed;
}

/** Empties the log, which would otherwise still hold deleted texts. */
const ERASE_LOG = `
  ${BEGIN_ANEW}
  database.pragma('wal_checkpoint(PASSIVE)');
  beginAnew();
`;

/**
 * The most pages of 4 KB that are given back in one step. Writers wait for that; a disk that isn't busy needs
 * 1 ms.
 */
const MOST_GIVEN_BACK_AT_ONCE = 200;
const LONGEST_MS = 2;

/** This can take a minute for a gigabyte. */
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

/**
 * Gives empty places that deleted data has left in the file back to the disk, if the file was made for that.
 */
export const giveRoomBack = (file: string): Promise<void> => inThread(file, GIVE_ROOM_BACK);
