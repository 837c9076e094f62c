import { ref } from 'vue';

/** Runs saves one after the other, in the order in which they were asked for. */
export function useSaveQueue() {
  /** Those that run or wait. */
  const count = ref(0);
  let last: Promise<unknown> = Promise.resolve();

  async function save<Result>(run: () => Promise<Result>): Promise<Result> {
    count.value += 1;
    const saved = last.then(run);
    // Who asked for it hears of a failure; the next one runs all the same.
    last = saved.catch(() => undefined);
    try {
      return await saved;
    } finally {
      count.value -= 1;
    }
  }

  return { save, count, whenSaved: () => last };
}
