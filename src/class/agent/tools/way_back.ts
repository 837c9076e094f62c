/**
 * What a tool tells of a change, with a word on whether it can be taken back: what was replaced or deleted is kept
 * nowhere.
 */
export const withWayBack = <Change extends object>(change: Change & { overwritten?: unknown }) => ({
  ...change,
  canBeUndone: change.overwritten === false,
});
