import { Refusal } from '../common/errors';
import { say } from '../common/say';

/**
 * Sorts records so that each comes after the one it refers to; otherwise their order stays. References to
 * records outside of the list are ignored. If records refer to each other in a ring, this throws, or cuts the
 * ring where it closes.
 */
export function parentsFirst<T>(
  records: T[],
  idOf: (record: T) => unknown,
  parentOf: (record: T) => unknown,
  rings: 'fail' | 'cut rings' = 'fail',
): T[] {
  const byId = new Map(records.map((record) => [idOf(record), record]));
  const ordered = new Set<T>();
  const waiting = new Set<T>();
  const put = (record: T): void => {
    if (ordered.has(record)) return;
    if (waiting.has(record)) {
      if (rings === 'fail') throw new Refusal(say('IMPORT_CIRCULAR'));
      return;
    }
    waiting.add(record);
    const parent = byId.get(parentOf(record) || null);
    if (parent !== undefined) put(parent);
    ordered.add(record);
  };
  for (const record of records) put(record);
  return [...ordered];
}
