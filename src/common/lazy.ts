/**
 * Makes something at the first call that asks for it, and gives the same one from then on. A domain's
 * instance is made like this: its module loads before start-up has opened the handles that it needs.
 */
export function lazy<T extends object>(make: () => T): () => T {
  let made: T | undefined;
  return () => {
    made ??= make();
    return made;
  };
}
