/**
 * Runs `work` for all items, `atOnce` of them at the same time. After a failure no further item begins. The
 * error is thrown only when the running ones have ended, so that the caller can clean up without anything
 * still being written.
 */
export async function eachAtOnce<T>(
  all: T[] | AsyncGenerator<T>,
  atOnce: number,
  work: (one: T) => Promise<unknown>,
): Promise<void> {
  const waiting = Array.isArray(all) ? all.values() : all;
  const failures: unknown[] = [];
  const workOn = async () => {
    for await (const one of waiting) {
      if (failures.length > 0) return;
      try {
        await work(one);
      } catch (error) {
        failures.push(error);
      }
    }
  };
  await Promise.all(Array.from({ length: atOnce }, workOn));
  if (failures.length > 0) throw failures[0];
}
