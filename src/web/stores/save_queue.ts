import { ref } from 'vue';

/** Runs saves one after the other, in the order in which they were asked for. */
export function useSaveQueue() {
  /** How many saves run or wait. */
  const count = ref(0);
  let last: Promise<unknown> = Promise.resolve();

  async function save<Result>(run: () => Promise<Result>): Promise<Result> {
    count.value += 1;
    const saved = last.then(run);
    // The caller hears of a failure. The next save runs all the same.
    last = saved.catch(() => undefined);
    try {
      return await saved;
    } finally {
      count.value -= 1;
    }
  }

  return { save, count, whenSaved: () => last };
}
