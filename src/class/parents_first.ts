import { Refusal } from '../common/errors';
import { say } from '../common/say';

/**
 * Orders records so that each comes after the one it refers to, and otherwise leaves them in their order.
 * References that lead out of the list don't count. A ring of them fails, or is cut where it closes.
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
