import type { AppDatabase, Transaction } from './open';

/**
 * The time that one transaction may take, since the keys of every terminal wait for it, and for its write to
 * the disk.
 */
const SHORTEST_TURN_MS = 3;
const LONGEST_TURN_MS = 8;

/**
 * Calls `step`, which writes a little and says whether more is left, in as many transactions as needed so
 * that nobody has to wait. On a slow disk, a transaction does as much as fits into the time that writing the
 * last one took. Between two transactions the data must be right as it is: a person may change anything, and
 * the program may end. `end` adds to each transaction what has to be written about its steps.
 */
export async function inTransactions(
  database: AppDatabase,
  step: (tx: Transaction) => boolean,
  end: () => void = () => {},
): Promise<void> {
  for (let writeMs = 0, isMore = true; isMore; ) {
    const until = performance.now() + Math.min(Math.max(SHORTEST_TURN_MS, writeMs), LONGEST_TURN_MS);
    let made = until;
    database.transaction((tx) => {
      do isMore = step(tx);
      while (isMore && performance.now() < until);
      end();
      made = performance.now();
    });
    writeMs = performance.now() - made;
    if (isMore) await new Promise((turn) => setImmediate(turn));
  }
}
