/**
 * What a tool tells of a change, with a word on whether it can be taken back. What was replaced or deleted is kept nowhere,
 * unless the change has an id.
 */
export const withWayBack = <Change extends object>(
  change: Change & { overwritten?: unknown; changeId?: unknown },
) => ({
  ...change,
  canBeUndone: change.overwritten === false || change.changeId !== undefined,
});
