/**
 * Adds to the result of a change whether it can be undone. A file that was replaced or deleted can be brought
 * back only if the change has an id.
 */
export const withWayBack = <Change extends object>(
  change: Change & { overwritten?: unknown; changeId?: unknown },
) => ({
  ...change,
  canBeUndone: change.overwritten === false || change.changeId !== undefined,
});
