import type { AppDatabase, Transaction } from './open';

/** Every terminal's keys wait for a turn, and for its write to the disk. */
const SHORTEST_TURN_MS = 3;
const LONGEST_TURN_MS = 8;

/**
 * Calls `step`, which writes a little and says whether more is left, in as many transactions as keep nobody waiting. On a
 * slow disk one makes as much as fits into the time that the last one took to be written. Whatever stands between two of
 * them must be right as it is: a person may change anything there, and the program may end. `end` writes what each one
 * has to say of its steps.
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
