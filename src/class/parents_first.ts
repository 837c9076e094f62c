import { Refusal } from '../common/errors';
import { say } from '../common/say';

const COUNTING = -1;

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
  const depths = new Map<T, number>();
  const depthOf = (record: T): number => {
    const known = depths.get(record);
    if (known === COUNTING) {
      if (rings === 'fail') throw new Refusal(say('IMPORT_CIRCULAR'));
      return COUNTING;
    }
    if (known !== undefined) return known;
    depths.set(record, COUNTING);
    const parent = byId.get(parentOf(record) || null);
    const depth = parent === undefined ? 0 : depthOf(parent) + 1;
    depths.set(record, depth);
    return depth;
  };
  return records.toSorted((one, other) => depthOf(one) - depthOf(other));
}
