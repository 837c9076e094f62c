/**
 * How many rows to give: as many as are asked for, within bounds, or the usual number for 0 and for anything
 * that is no number.
 */
export function boundedCount(asked: unknown, usual: number, most: number): number {
  return Math.min(Math.max(Math.trunc(Number(asked)) || usual, 1), most);
}

/** How many rows to skip before the first one that is given. */
export const countToSkip = (asked: unknown): number => Math.max(Math.trunc(Number(asked)) || 0, 0);
