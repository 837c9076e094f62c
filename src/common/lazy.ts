/**
 * Returns a function that makes something at its first call, and gives the same object at each later one.
 * Each domain makes its instance this way, because its module loads before start-up has set the handles that
 * it needs.
 */
export function lazy<T extends object>(make: () => T): () => T {
  let made: T | undefined;
  return () => {
    made ??= make();
    return made;
  };
}
