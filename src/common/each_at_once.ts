/**
 * Works on all of them, so many at once. After a failure nothing more begins, and what is under way has come to its end
 * before anybody hears of it: whoever tidies up then meets nothing that is still being written.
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
